/** What the home page shows and calls of features above it. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { ComposerResult, PreparedDraft } from '#renderer/foundation/kept/draft.ts'
import { componentSlot, slot } from '#renderer/foundation/slots.ts'
import type { ModelFields, ThreadCommands } from '#renderer/foundation/thread/types.ts'

export const CompanionHero = componentSlot<{ name: string; size: number }>()

// Worktrees --------------------------------------------------------------------------------------------------------------

/** Chooses between the main checkout of the folder's repository and its worktrees. */
export const CheckoutMenu = componentSlot<{ folder: string; branch: string }>()
export const openNewWorkspaceDialog = slot(() => {})

// The cloud --------------------------------------------------------------------------------------------------------------

export interface HomeProject {
  id: string
  name: string
  /** "owner/name" */
  defaultRepo?: string | null
  defaultBranch?: string | null
}

/** Where a conversation that begins now would run. */
export interface StartPlace {
  /** "this-mac", or "cloud:" and the id of an environment. */
  place: string | null
  /** Null too where the place names one that is gone. */
  environment: { id: string; name: string } | null
  branch: string | null
  /** There are cloud places to choose. */
  places: boolean
}

const here: StartPlace = { place: 'this-mac', environment: null, branch: null, places: false }

/** These two are hooks. */
export const useStartPlace = slot((_project?: HomeProject): StartPlace => here)
export const useCloudLaunchClosed = slot(() => false)
export const WherePicker = componentSlot<{ size: 'chip'; project?: HomeProject | undefined }>()

export interface CloudModel {
  route: ModelFields
  effort: string | null
  /** Makes sure that the conversation's computer has a key for the route. Answers why it hasn't, or null. */
  keyProblem(commands: ThreadCommands): Promise<string | null>
  /** Called once the draft belongs to the conversation. */
  arrived(): void
}

export interface CloudStart {
  api: HostApi
  start: StartPlace
  project: HomeProject | undefined
  draft: PreparedDraft
  /** Where the draft lies. */
  scope: string
  /** To be asked before every step that creates something. */
  isSameAccount(): Promise<boolean>
  /** Opens the conversation that was made, hands the draft over and sends it. */
  sendInto(threadId: string, model: CloudModel): Promise<ComposerResult>
}

/** Makes a conversation in a cloud environment and starts its computer. */
export const startInCloud = slot(
  async (_start: CloudStart): Promise<ComposerResult> => ({ kind: 'error', message: null }),
)

/** The message was sent here after all: whatever was begun for it in the cloud goes, as far as it is empty. */
export const dropCloudStart = slot(
  async (_api: HostApi, _person: string, _project: HomeProject | undefined): Promise<void> => {},
)
