/** What screens draw of a conversation. All texts are translated, but for what people and agents wrote. */
import type { ProposedRoutine } from '#core/engine/automations.ts'
import type { AgentUsage, FileChange } from '#core/engine/agentRuns.ts'
import type { RuntimeImage } from '#renderer/foundation/wire/images.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import type { PersonRef } from '#core/records/open.ts'
import type { MemberRole, QueuedMessage } from '#renderer/foundation/wire/platform.ts'
import type { NoticeEntry, Refusal, WebResearch } from './entryTypes.ts'
import type { ThreadAgent, ThreadApproval, ThreadConnection, ThreadState, UserQuestion } from './stateTypes.ts'

/** One step of the agent in one line. */
export interface Receipt {
  label: string
  /** The whole command as the tool got it. */
  command?: string
  /** How it ended, short. */
  outcome: string | null
  /** The label is the command itself. */
  monospace: boolean
  tone: 'failed' | 'neutral' | 'working'
  /** Output or error. */
  detail: string | null
  /** How much of the detail shows while it is folded. */
  preview: { mode: 'head' | 'tail'; lines: number } | { mode: 'full' }
}

export interface ExecState {
  state: 'done' | 'blocked' | 'stopped' | 'failed' | 'running' | 'queued'
  exitCode: number | null
}

/** What the person has chosen and typed for one question. */
export interface AnswerDraft {
  /** Labels of options. */
  choices: readonly string[]
  other: string | null
  skipped: boolean
}

/** A set of questions as the transcript shows it. */
export interface QuestionAsk {
  /** Where the answers go; null when nothing can be answered. */
  inputId: string | null
  questions: readonly UserQuestion[]
  state: 'waiting' | 'answered' | 'not_answered'
  /** What was answered, by the ids of the questions; null until the Engine has told it. */
  answers: ReadonlyMap<string, AnswerDraft> | null
  /** The name of who has answered; null where it was the person themselves. */
  answeredBy: string | null
  /** Another number means that the same set was asked again. */
  round: number
  /** Why the last answer didn't reach the agent. */
  problem: string | null
}

/** The first question, short enough for a notification. */
export interface QuestionGist {
  inputId: string
  header: string | null
  text: string
  options: readonly string[]
  /** How many questions the set has. */
  count: number
}

export interface PendingQuestion {
  questionId: string
  /** Null where the conversation itself asks. */
  agentId: string | null
  since: string | null
  gist: QuestionGist | null
}

export interface ThreadView {
  connection: {
    state: ThreadConnection['state']
    /** Only while reconnecting or offline. */
    word: string | null
    reason: string | null
  }
  vuzez: VuzezState
  stats: ThreadStats | null
  needsYou: NeedsYou | null
  outcome: ThreadOutcome | null
  row: RowState
  agents: readonly AgentView[]
  /** Those that wait for an answer. */
  approvals: readonly ApprovalView[]
  people: readonly PersonView[]
  overview: ThreadOverview
  queue: { count: number; text: string | null; items: readonly QueuedMessage[] }
  pullRequest: PullRequestView | null
  autoReview: {
    blocks: readonly AutoReviewBlockView[]
    paused: ThreadState['autoReviewPaused']
    isOwner: boolean
  }
  transcript: readonly TranscriptEntry[]
}

/** From the most to the least urgent it is: needs_you, blocked, ready, running, stopping, stopped, the rest. */
export type VuzezStateName =
  'reconnecting' | 'offline' | 'blocked' | 'needs_you' | 'ready' | 'stopped' | 'running' | 'stopping' | 'resting'
export type VuzezAct = 'still' | 'hmm' | 'needs' | 'done' | 'rest' | 'group' | 'busy'
export type VuzezMark = 'danger' | 'lantern' | 'ready' | 'live'

export interface VuzezState {
  state: VuzezStateName
  act: VuzezAct
  mark: VuzezMark | null
  caption: string
  /** What this gives way to once it has been shown. */
  settles: { act: VuzezAct; caption: string } | null
  signal: TurnSignal
}

export interface TurnSignal {
  /** The work under way: 'thinking', 'responding', 'delegating', or the kind of the latest operation. */
  kind: string | null
  spans: readonly { kind: string; sinceMs: number }[]
  failed: { id: string; kind: string } | null
  /** Names work that has ended, so that it is celebrated once. */
  turn: string | null
}

/** The status line. */
export interface ThreadStats {
  state: VuzezStateName
  mark: VuzezMark | null
  text: string
}

export interface NeedsYou {
  /** "approve a command", "answer …" */
  what: string
  text: string
  approvalId: string | null
  agentKey: string | null
  questionId: string | null
  /** Milliseconds since the epoch. */
  since: number | null
  question?: QuestionGist
}

export interface ThreadOutcome {
  kind: 'ready' | 'failed'
  /** The same ending always has the same. */
  token: string
  reason: string | null
  at: number | null
  seq: number
}

export interface RowState {
  state: VuzezStateName
  mark: VuzezMark | null
  word: string
}

export interface PersonView {
  id: string
  name: string
  initials: string
  role: MemberRole
  roleWord: string
  you: boolean
}

export interface ThreadOverview {
  /** The sections to open first. */
  lead: readonly ('agents' | 'approvals')[]
  sections: {
    agents: { count: number; items: readonly AgentView[] }
    approvals: { count: number; items: readonly ApprovalView[]; approvers: string | null }
    environment: { name: string } | null
    people: { count: number; items: readonly PersonView[] } | null
    activity: { count: number; items: readonly { id: string; text: string; time: string }[] }
    changes: { count: number; paths: readonly string[]; files: readonly ChangedFile[] } | null
    git: { branch: string } | null
  }
}

export interface ChangedFile {
  path: string
  added?: number | null
  removed?: number | null
  patch?: string | null
}

export type TranscriptEntry =
  PersonRow | ReplyRow | ReasoningRow | ToolRow | QuestionRow | ApprovalRow | DispatchRow | AgentMessageRow | NoticeRow

export interface PersonRow {
  kind: 'person'
  id: string
  /** It came from an agent of another conversation, who is the author. */
  isFromPeer?: true
  text: string
  images: readonly RuntimeImage[]
  author: PersonRef | null
  name: string | null
  you: boolean
  time: string
  blocks?: WebResearch
}

export interface ReplyRow {
  kind: 'reply'
  id: string
  text: string
  streaming: boolean
  time: string
  blocks?: WebResearch
}

export interface ReasoningRow {
  kind: 'reasoning'
  id: string
  text: string
  streaming: boolean
  label: string
  startedAt: string | null
  /** It begins folded. */
  hidden: true
}

export interface ToolRow {
  kind: 'tool'
  id: string
  item: EngineItem
  receipt: Receipt
  ask?: QuestionAsk
  card?: McpResultCard
  blocks?: WebResearch
  autoReviewBlock?: AutoReviewBlockView
}

export interface QuestionRow {
  kind: 'question'
  id: string
  inputId: string
  ask: QuestionAsk
  at: string | null
}

export interface ApprovalRow {
  kind: 'approval'
  id: string
  approval: ApprovalView
}

export interface DispatchRow {
  kind: 'dispatch'
  id: string
  agent: AgentView
}

export interface AgentMessageRow {
  kind: 'agent_message'
  id: string
  agent: AgentView
  text: string
  time: string
}

export interface NoticeRow {
  kind: 'notice'
  id: string
  tone: NoticeEntry['tone']
  text: string
  time: string
  refusal?: Refusal
}

export type ApprovalCategory = 'command' | 'file' | 'web' | 'agent' | 'routine' | 'app' | 'other'

export interface ApprovalView {
  id: string
  state: ThreadApproval['state']
  category: ApprovalCategory
  heading: string
  effect: string
  /** "approve a command" */
  needs: string
  summary: string | null
  command: string | null
  /** Several files stand in one text, joined with ", ". */
  path: string | null
  diff: string | null
  /** What the call was given, where neither command, path nor diff shows it. */
  input?: Record<string, unknown>
  /** What would run by itself from then on. */
  routine?: ProposedRoutine
  outsideWorkspace: boolean
  workspaceName: string | null
  /** The person can allow it for good in this repository. */
  canSaveRule: boolean
  rulePreview: string | null
  /** Why they can't. */
  ruleBlock: 'subagent' | 'command' | 'file' | 'kind' | null
  rememberScope: ThreadApproval['rememberScope']
  intent: string | null
  /** How it was decided. */
  status: string | null
  approvers: string | null
  sending: boolean
  options: readonly ('allow' | 'allow_conversation' | 'deny')[]
  agentKey: string | null
  toolCallId: string | null
  answerable: boolean
  /** Only where another company would carry out a search. */
  searchConsent?: SearchConsent
}

export interface SearchConsent {
  /** A provider's id, or 'any'. */
  selected: string
  /** 'any' comes first. */
  providers: readonly SearchProvider[]
}

export interface SearchProvider {
  id: string
  label: string
  /** It needs no key. */
  keyless: boolean
}

/** A call that the automatic reviewer stopped. */
export interface AutoReviewBlockView {
  receiptId: string
  callDigest: string
  toolId: string
  toolName: string
  actionSummary: string
  rule: string | null
  reason: string
  gate: string
  verdict: string
  approved: boolean
  approvable: boolean
  /** It is being let through. */
  approving: boolean
  canApprove: boolean
  /** What names it when it is let through. */
  target: string
}

export type AgentState =
  'starting' | 'running' | 'needs_you' | 'ready' | 'blocked' | 'stopping' | 'stopped' | 'can_continue' | 'unconfirmed'

export interface AgentView {
  execution: ThreadAgent['execution']
  key: string
  agentId: string | null
  runId: string | null
  parentRunId: string | null
  /** The id of the agent that was at the same part before it. */
  follows: string | null
  spawnDepth: number
  /** The profile or the specialist that it works as. */
  profileId: string | null
  fleetRole: string | null
  title: string
  model: string | null
  heading: string
  cloud: boolean
  state: AgentState
  word: string
  mark: VuzezMark | null
  reason: string | null
  caption: string
  startedFrom: string | null
  step: number | null
  stepText: string | null
  steps: readonly { text: string; state: 'running' | 'done'; durationMs: number | null }[]
  /** Milliseconds since the epoch. */
  startedAt: number | null
  endedAt: number | null
  usage: AgentUsage | null
  usageText: string | null
  canStop: boolean
  environment: string | null
  branch: string | null
  issue: { title: string | null; url: string | null } | null
  pr: PullRequestView | null
  changes: readonly FileChange[]
  /** Only once it is ready. */
  result: {
    changed: ChangesSummary | null
    passed: null
    pr: { title: string | null; url: string } | null
    primary: { action: 'review_changes'; label: string } | null
  } | null
  fix: { label: string; where: string | null } | null
  setupLog: { label: string; title: string; text: string } | null
  stoppedBy: string | null
  started: boolean
  waiting: readonly string[]
}

/** A pull request that a conversation or one of its agents published. */
export interface PullRequestView {
  repo: string | null
  number: number | null
  title: string | null
  url: string | null
  state: 'draft' | 'open' | null
  headSha: string | null
}

export interface ChangesSummary {
  files: readonly FileChange[]
  count: number
  added: number | null
  removed: number | null
  text: string
}

/** The answer of a tool that another program offers, as a small card instead of raw JSON. */
export type McpResultCard = { server: string; tool: string } & (
  | { kind: 'record'; title: string; status: string | null; fields: readonly McpCardCell[]; link: McpCardLink | null }
  | {
      kind: 'list'
      title: string | null
      columns: readonly { key: string; label: string }[]
      rows: readonly { cells: readonly McpCardCell[]; link: McpCardLink | null }[]
      /** All there are; the card shows the first. */
      total: number
    }
)

export interface McpCardCell {
  key: string
  label: string
  value: McpCardValue
}

export interface McpCardLink {
  url: string
  host: string
}

export type McpCardValue =
  | { kind: 'text'; text: string }
  | { kind: 'number'; value: number }
  | { kind: 'flag'; value: boolean }
  | { kind: 'count'; count: number }
