/** Helpers with names and tasks of their own, beside the Vuzez itself. */

export interface VuzezIdentity {
  id: string
  name: string
  purpose: string
  color: string
  /** What it is told before all work. */
  instructions?: string | undefined
  model?: string | null | undefined
  providerId?: string | null | undefined
  /** An agent from outside that does its work. */
  externalAgentId?: string | null | undefined
  permissionPosture?: string | null | undefined
  /** Of those that it sends out itself. */
  childPosture?: string | null | undefined
  /** The conversation in which it is at home; on this computer and in the account it can have one each. */
  homeThreadId?: string | null | undefined
  engineHomeThreadId?: string | null | undefined
  accountHomeConversationId?: string | null | undefined
  /** Its other self in the account. */
  accountAgentId?: string | null | undefined
  folderPath?: string | null | undefined
  revision?: string | number | null | undefined
}

export interface CrewRegistry {
  version: 1
  ossels: readonly VuzezIdentity[]
  /** Who does which work, by the key of the work. */
  assignments: Readonly<Record<string, string>>
  mainChildPosture?: string | undefined
}

/** Names the work of one agent in one conversation. */
export const vuzezAssignmentKey = (scope: string, subject: string): string => JSON.stringify([scope, subject])

export const emptyCrew: CrewRegistry = { version: 1, ossels: [], assignments: {} }
