import type { Ref } from 'react'
import type { CatalogModel } from '#renderer/foundation/models/records.ts'
import type {
  AgentView,
  ApprovalView,
  PersonRow,
  ThreadCommands,
  TranscriptEntry,
} from '#renderer/foundation/thread/types.ts'
import type { StopMark } from '#renderer/transcript/cells/kinds.ts'

export interface JumpOptions {
  /** The cell is marked for a moment. */
  highlight?: boolean
  smooth?: boolean
  /** Something inside it is meant: at the last cell too, the view doesn't go to the end. */
  inside?: boolean
}

export interface TranscriptHandle {
  /** Brings its card into the middle, and gives it the focus once it is ready. */
  focusApproval(approvalId: string): void
  /** `skips`: the button that skips it. */
  focusQuestion(anchor: string, skips?: boolean): void
  /** To the bottom, at once. */
  follow(): void
}

/** What a message's button does; null where this message has none. */
export type MessageAction = (() => unknown) | null | undefined

/** Everything but `rows` must stay the very same while a reply streams: maps, sets and functions too. */
export interface TranscriptProps {
  /** After `markAllowedNotRun`. */
  rows: readonly TranscriptEntry[]
  threadId: string | null
  commands: ThreadCommands
  shared: boolean
  /** Who may approve, in words. */
  approvers: string | null
  /** This person may answer approvals and questions. */
  canAnswer: boolean
  mayStop(agent: AgentView): boolean
  /** Of the agent that asks. */
  agentTitle(approval: ApprovalView): string | null
  isMine(row: PersonRow): boolean
  at(entryId: string): string | null
  /** By the last entry of each turn that was stopped. */
  stoppedAfter: ReadonlyMap<string, StopMark>
  /** Entries that aren't shown. */
  hidden: ReadonlySet<string>
  /** The approval that stands above the composer instead. */
  bandApprovalId: string | null
  onFork?: ((entryId: string) => MessageAction) | null | undefined
  onEditMessage?: ((entryId: string) => MessageAction) | null | undefined
  onRewindMessage?: ((entryId: string, text: string) => MessageAction) | null | undefined
  /** These two are offered under the last reply. */
  onRetry?: MessageAction
  onRetryWithModel?: ((model: CatalogModel) => unknown) | null | undefined
  apiRef?: Ref<TranscriptHandle> | undefined
}
