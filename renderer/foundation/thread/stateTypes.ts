/** What a page knows of a conversation, and all that changes it. */
import type { AgentDispatch, AgentRun, AgentUsage, LimitKind } from '#core/engine/agentRuns.ts'
import type { AutoReviewBlock, AutoReviewGrant } from '#core/engine/autoReview.ts'
import type { ApprovalGrant, EngineTurn, StandingRuleCandidate, ThreadSnapshot } from '#core/engine/conversation.ts'
import type { EngineEvent } from '#renderer/foundation/wire/events.ts'
import type { PersonRef } from '#core/records/open.ts'
import type {
  ConversationCursor,
  PlatformEvent,
  PublishedPull,
  QueuedMessage,
  ThreadMember,
} from '#renderer/foundation/wire/platform.ts'
import type { EntryList } from './entryList.ts'

export interface ThreadState {
  threadId: string
  /** The thread's folder. */
  workspace: string | null
  /** Of a shared conversation, which the platform holds; null for a thread of this computer. */
  conversationId: string | null
  /** The signed-in person's id in a shared conversation. */
  me: string | null
  title: string | null
  /** These four are null where the Engine's own settings hold. */
  model: string | null
  /** The kind of the model's provider, and its very entry. */
  modelProvider: string | null
  modelProviderId: string | null
  reasoningEffort: string | null
  mode: string | null
  /** Who does the work, as the Engine names them; `parseExecutor` reads it. */
  executor: unknown
  /** The cloud environment that runs the thread. */
  environmentName: string | null
  /** The conversation has been read whole at least once. */
  hydrated: boolean
  connection: ThreadConnection
  /** The last Engine event whose effect is in here. */
  engineSeq: number
  /** Each rises whenever goal or to-do list may have changed: read them anew then. */
  goalRevision: number
  todoRevision: number
  envelopeCursor: ConversationCursor | null
  membershipRevision: number | null

  /** The transcript. `entries.all` is the array, `entries.get(id)` one of them. */
  entries: EntryList
  turns: ReadonlyMap<string, ThreadTurn>
  activeTurnId: string | null
  /** The active turn, once somebody asked it to stop. */
  stoppingTurnId: string | null
  /** By item: who wrote a message that came while a turn ran. Null is an answer too: nobody knows. */
  itemAuthors: ReadonlyMap<string, PersonRef | null>

  approvals: ReadonlyMap<string, ThreadApproval>
  approvalGrants: ReadonlyMap<string, ApprovalGrant>
  userInputs: ReadonlyMap<string, ThreadUserInput>
  /** In the order in which they were first seen. */
  agents: ReadonlyMap<string, ThreadAgent>
  /** In the order in which they joined. */
  people: ReadonlyMap<string, ThreadMember>
  /** Messages that wait behind the running turn of a shared conversation. */
  queue: readonly QueuedMessage[]
  activity: readonly ThreadActivity[]
  /** The agent whose end is the latest news of the thread. */
  lastOutcome: { agentKey: string; at: string | null; seq: number } | null
  /** Published for the thread itself, not for one of its agents. */
  pullRequest: (PublishedPull & { title: string | null }) | null
  operations: TurnOperations
  ended: TurnEnd | null
  /** Until it is first read: an end that is found then is news. */
  isUnheard: boolean
  agentUsage: AgentUsageSummary | null
  permissionPosture: string | null
  autoApprove: boolean | null
  /** The Engine can ask before another company carries out a search. */
  searchConsentSupported: boolean

  autoReviewBlocks: readonly AutoReviewBlock[]
  autoReviewPaused: { reason: string; posture: string } | null
  /** Receipt ids and call digests of the blocks that are being let through. */
  autoReviewApproving: ReadonlySet<string>

  sentSteers: readonly SentSteer[]
  /** What the Engine said of a steer before the answer to its request was here. */
  droppedSteers: readonly SteerEcho[]
  steeredSteers: readonly SteerEcho[]
}

export interface ThreadConnection {
  state: 'loading' | 'live' | 'reconnecting' | 'offline' | 'blocked'
  reason: string | null
}

export interface ThreadTurn extends TurnTiming {
  id: string
  /** The Engine's word: 'queued', 'in_progress', 'completed', 'failed', 'interrupted' … */
  status: string
  author: PersonRef | null
  /** The message that began the turn. */
  initialItemId?: string
  /** As the Engine sent them. */
  artifacts?: readonly unknown[]
  latestCallOutput?: { seq: number; tokens: number }
  /** The turn as the Engine last told it, with its model and all it used. */
  told?: EngineTurn
}

export interface TurnTiming {
  startedAt: string | null
  endedAt: string | null
  durationMs: number | null
  firstTokenMs: number | null
  requestMs: number | null
  costUsd: number | null
  reasoningTokens: number | null
  cacheWriteTokens: number | null
}

export interface ThreadApproval {
  id: string
  turnId: string | null
  toolName: string
  toolCallId: string | null
  approvalKind: string | null
  summary: string | null
  description: string | null
  intent: string | null
  input: unknown
  agentId: string | null
  askedAt: string | null
  state: 'waiting' | 'allowed' | 'denied' | 'timed_out' | 'closed'
  remember: boolean
  rememberScope: 'workspace' | 'thread' | null
  standingRuleCandidates: readonly StandingRuleCandidate[]
  /** Nobody was asked. */
  auto: boolean
  decidedBy: PersonRef | null
  decidedAt: string | null
  /** This page's answer, on its way. */
  sending: 'allow' | 'deny' | null
  /** The Engine has taken it; what comes of it is still to come. */
  sent: boolean
  /** This page's answer wasn't taken: somebody else had answered, or there was nothing left to answer. */
  refused: boolean
  refusedBy: PersonRef | null
  outcome: string | null
}

export interface ThreadAgent {
  /** The agent's id; "start:" and an operation key while this page starts it and the Engine hasn't named it. */
  key: string
  agentId: string | null
  runId: string | null
  operationKey: string | null
  name: string | null
  title: string | null
  profileId: string | null
  fleetRole: string | null
  model: string | null
  dispatch: AgentDispatch | null
  requester: PersonRef | null
  originTurnId: string | null
  parentRunId: string | null
  /** The id of the agent that was at the same part before it. */
  follows: string | null
  spawnDepth: number | null
  spawned: boolean
  workerStatus: string | null
  step: number | null
  totalSteps: number | null
  steps: readonly { n: number; label: string | null; at: string | null }[]
  startedAt: string | null
  endedAt: string | null
  lastAt: string | null
  completed: AgentCompletion | null
  stopping: boolean
  stoppingBy: PersonRef | null
  /** Approvals and questions of this agent that wait for the person. */
  waiting: readonly string[]
  /** Items whose events have been applied. */
  seen: readonly string[]
  execution?: RuntimeAccess & { local: boolean; environment: string | null }
}

export interface AgentCompletion {
  limitKind: LimitKind | null
  workerStatus: string | null
  continuable: boolean | null
  usage: AgentUsage | null
  stoppedBy: PersonRef | null
  reason: string | null
  fix: { label: string; where: string | null } | null
  setupLog: { title: string | null; text: string } | null
  /** The Engine said so; otherwise it was read off the list of runs. */
  confirmed: boolean
}

/** A set of questions that the agent asked. */
export interface ThreadUserInput {
  id: string
  /** Empty when unknown. */
  turnId: string
  /** Null where the conversation itself asks. */
  agentId: string | null
  questions: readonly UserQuestion[]
  /** Rises when the same set is asked again. */
  seq: number
  /** Why an answer didn't reach the agent. */
  problem: string | null
  closed: 'answered' | 'canceled' | null
  at: string | null
  closedAt: string | null
}

export interface ThreadActivity {
  id: string
  kind: 'started' | 'step' | 'allowed' | 'denied' | 'ready' | 'stopped' | 'blocked'
  at: string | null
  agentKey: string | null
  actor: PersonRef | null
  label: string | null
  remember: boolean
}

/** How the last turn ended. Null after one that was stopped. */
export interface TurnEnd {
  turn: string
  at: string | null
  failed: boolean
  reason: string | null
  seq: number
}

export interface TurnOperations {
  /** `at` in milliseconds since the epoch. */
  spans: readonly { id: string; kind: string; at: number }[]
  /** The last one that failed. */
  failed: { id: string; kind: string } | null
}

export interface AgentUsageSummary {
  tokens: number | null
  context: { used: number | null; size: number | null } | null
  /** The agent counted, not the Engine. */
  reported: boolean
}

/** Words for the running turn that this page sent. */
export interface SentSteer {
  /** The operation key. */
  key: string
  turnId: string
  itemId: string | null
  text: string
  /** They came too late; the composer takes them back. */
  dropped: boolean
}

export interface SteerEcho {
  itemId: string | null
  turnId: string | null
  input: string
}

export type ToolCategory = 'search' | 'browse' | 'read' | 'explore' | 'write' | 'run' | 'screen' | 'other'

export type Access = 'none' | 'read' | 'policy'

/** Where an agent works, and what it may do there as far as its profile settles it. */
export interface RuntimeAccess {
  workspace: string | null
  access: { commands?: Access; files?: Access; browser?: Access; desktop?: Access }
}

export interface QuestionOption {
  /** As sent; answers name it. */
  label: string
  /** What the person reads. */
  text: string
  description: string | null
  recommended: boolean
}

export interface UserQuestion {
  id: string
  header: string | null
  text: string
  detail: string | null
  /** The answer that approves the plan, when this reviews one. */
  approve: string | null
  options: readonly QuestionOption[]
  multi: boolean
  /** The person may write an answer of their own. */
  other: boolean
}

/** Everything that changes a thread's state. */
export type ThreadAction =
  | HydrateAction
  | { type: 'engine'; event: EngineEvent }
  | {
      type: 'platform'
      event: PlatformEvent
      actor: PersonRef | null
      membershipRevision: number
      cursor: ConversationCursor
    }
  | { type: 'connection'; state: ThreadConnection['state']; reason?: string | null }
  | { type: 'search_consent'; supported: boolean }
  | { type: 'auto_review.blocks'; blocks: readonly AutoReviewBlock[] }
  | { type: 'auto_review.approving'; target: string }
  | { type: 'auto_review.approve_done'; target: string; grant?: AutoReviewGrant; alreadyApproved?: boolean }
  | { type: 'approval.sending'; approvalId: string; decision: 'allow' | 'deny' }
  | { type: 'approval.sent'; approvalId: string }
  | { type: 'approval.refused'; approvalId: string; by?: PersonRef | null }
  | { type: 'approval.over'; approvalId: string }
  | { type: 'approval.unsent'; approvalId: string }
  | { type: 'steer.sent'; key: string; turnId: string; itemId: string | null; text: string }
  | { type: 'steer.returned'; keys: readonly string[] }
  | { type: 'agent.starting'; operationKey: string; name: string; title?: string | null }
  | { type: 'agent.started'; operationKey: string; agentId: string }
  | { type: 'agent.start_failed'; operationKey: string }
  | { type: 'agent.stopping'; key: string }
  | { type: 'agent.run'; run: AgentRun }

/** The whole conversation, read anew. A field that is missing keeps what the state has. */
export interface HydrateAction {
  type: 'hydrate'
  snapshot: ThreadSnapshot
  /** Those of this thread; none for a shared one. */
  runs: readonly AgentRun[]
  autoReviewBlocks?: readonly AutoReviewBlock[] | null
  people?: readonly ThreadMember[]
  membershipRevision?: number
  environmentName?: string | null
  title?: string | null
  cursor?: ConversationCursor | null
  queue?: readonly QueuedMessage[]
}

export interface ThreadStore {
  getState(): ThreadState
  /** Hears each new state, and the one before it. Answers the function that ends it. */
  subscribe(listener: (state: ThreadState, previous: ThreadState) => void): () => void
  /** Several are one change. Tells nobody when they changed nothing. */
  dispatch(...actions: ThreadAction[]): void
}
