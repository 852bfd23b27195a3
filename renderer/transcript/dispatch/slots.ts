/** What an agent's card shows of things that others bring. Until they do, the card keeps to what it knows itself. */
import type { ReactElement } from 'react'
import { componentSlot, slot } from '#renderer/foundation/slots.ts'
import type {
  AgentMessageRow,
  AgentView,
  ChangesSummary,
  CommandOutcome,
  PullRequestView,
  ThreadCommands,
} from '#renderer/foundation/thread/types.ts'

export const AgentExecutionFacts = componentSlot<{ agent: AgentView }>()
export const AgentSteps = componentSlot<{ steps: AgentView['steps']; live: boolean }>()
export const ChangedFilesList = componentSlot<{ changed: ChangesSummary }>()

export const AgentDetailSheet = componentSlot<{
  agent: AgentView
  said: readonly AgentMessageRow[]
  startedBy: string | null
  commands: ThreadCommands
  open: boolean
  onOpenChange(open: boolean): void
  trigger?: ReactElement
}>()

/** The entries of the card's menu. */
export const AgentResultMenu = componentSlot<{
  agent: AgentView
  canStop: boolean
  onStop(): void
  onReview(): void
  onOpenPr(): void
  onCopied(): void
}>()

export const PullRequestLabel = componentSlot<{
  pr: PullRequestView | null
  fallback: { url: string; text: string }
  onOpen(): void
}>()

export interface AgentResult {
  agent: AgentView
  /** Its result is the changes of the whole folder, since it told none of its own. */
  workspace: boolean
  startedBy: string | null
  openReview: (() => void) | null
}

/** A hook. */
export const useAgentResult = slot(
  (agent: AgentView): AgentResult => ({ agent, workspace: false, startedBy: null, openReview: null }),
)

/** A hook: whether the review has lines to show, of this agent or, without a key, of the whole conversation. */
export const useHasPatches = slot((_agentKey: string | null): boolean => false)

/** One stop for an agent, from wherever it is asked for. The hook says whether one is under way. */
export const stopAgentRunOnce = slot(
  (commands: Pick<ThreadCommands, 'stopRun'>, key: string): Promise<CommandOutcome> => commands.stopRun(key),
)
export const useAgentStopPending = slot((_key: string): boolean => false)
