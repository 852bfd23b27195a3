import type { ReactNode } from 'react'
import type { AgentState } from '#renderer/foundation/thread/types.ts'

/** A session as a row shows it, with those that it has started. */
export interface SessionSummary {
  id: string
  title: string
  state: 'needs-you' | 'blocked' | 'ready' | 'running' | 'resting' | 'asleep'
  /** Of an agent, whose words say more. */
  agent?: { state: AgentState; word: string }
  detail: string | null
  cloud?: boolean
  started?: readonly SessionSummary[]
}

export interface SuggestedTask {
  id: string
  title: string
  description: string
  /** The issue or branch that it is about. */
  reference?: string
  /** Who has proposed it. */
  suggestedBy?: string
  icon?: ReactNode
}
