/** What kinds of cells there are, and what is in them. */
import type {
  AgentMessageRow,
  ApprovalRow,
  ApprovalView,
  DispatchRow,
  NoticeRow,
  PersonRow,
  QuestionAsk,
  ReasoningRow,
  ReplyRow,
  ToolRow,
} from '#renderer/foundation/thread/types.ts'
import type { ProviderTroubleKind, RetryLine } from './statusLines.ts'

export type TranscriptCell =
  | { kind: 'person'; id: string; row: PersonRow }
  | { kind: 'reply'; id: string; row: ReplyRow; thought: ReasoningRow | null }
  | { kind: 'thinking'; id: string; row: ReasoningRow }
  | ToolsCell
  | WorkCell
  | { kind: 'approval'; id: string; row: ApprovalRow }
  | { kind: 'dispatch'; id: string; row: DispatchRow }
  | { kind: 'agent_message'; id: string; row: AgentMessageRow }
  | { kind: 'notice'; id: string; row: NoticeRow }
  | RetryCell
  | { kind: 'provider'; id: string; trouble: ProviderTroubleKind; detail: string }
  | { kind: 'agents_left'; id: string; count: number }
  | { kind: 'question'; id: string; anchor: string; ask: QuestionAsk; at: string | null }
  | ({ kind: 'stopped'; id: string } & StopMark)
  | { kind: 'day'; id: string; text: string }

export type CellOf<Kind extends TranscriptCell['kind']> = Extract<TranscriptCell, { kind: Kind }>

export interface ToolsCell {
  kind: 'tools'
  id: string
  /** At least one. */
  rows: readonly ToolRow[]
  routine: boolean
  /** By the id of the row that was asked about. */
  decisions?: ReadonlyMap<string, ApprovalView>
}

/** Stands for the steps of a finished turn. */
export interface WorkCell {
  kind: 'work'
  id: string
  turnId: string
  durationMs: number | null
  steps: number
  blocked: number
  failed: number
  open: boolean
  /** Of the steps, one a line. */
  labels: string
}

export interface RetryCell {
  kind: 'retry'
  id: string
  gaveUp: boolean
  lines: readonly string[]
  latest: RetryLine
  /** When `latest` was said. */
  at: string | null
}

export interface StopMark {
  /** As a clock shows it. */
  time: string
  /** This person stopped the turn. */
  mine: boolean
}

/** What each kind of cell is to whoever reads along. */
interface Traits {
  /** Somebody's own words, between which the arrow keys go. */
  said?: true
  /** The first of a day stands below a line that names it. */
  dated?: true
  /** It counts as news to who reads further up. */
  news?: true
}

export const TRAITS: Record<TranscriptCell['kind'], Traits> = {
  person: { said: true, dated: true, news: true },
  reply: { said: true, dated: true, news: true },
  agent_message: { said: true, dated: true, news: true },
  notice: { dated: true },
  approval: { news: true },
  question: { news: true },
  thinking: {},
  tools: {},
  work: {},
  dispatch: {},
  retry: {},
  provider: {},
  agents_left: {},
  stopped: {},
  day: {},
}
