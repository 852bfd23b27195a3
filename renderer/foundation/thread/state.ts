/** Where a conversation begins, and the small rules about it that several reducers share. */
import type { PersonRef } from '#core/records/open.ts'
import { EntryList } from './entryList.ts'
import type { ThreadActivity, ThreadState, ThreadTurn } from './types.ts'

export interface ThreadOptions {
  threadId: string
  conversationId?: string | null
  me?: string | null
  /** It has come about since the page loaded, and nobody has read it: how its turn has ended is news. */
  isUnheard?: boolean
}

export const idle = { spans: [], failed: null }

export const initialThreadState = ({
  threadId,
  conversationId = null,
  me = null,
  isUnheard = false,
}: ThreadOptions): ThreadState => ({
  threadId,
  isUnheard,
  workspace: null,
  conversationId,
  me,
  title: null,
  model: null,
  modelProvider: null,
  modelProviderId: null,
  reasoningEffort: null,
  mode: null,
  executor: null,
  environmentName: null,
  hydrated: false,
  connection: { state: 'loading', reason: null },
  engineSeq: 0,
  goalRevision: 0,
  todoRevision: 0,
  envelopeCursor: null,
  membershipRevision: null,
  entries: new EntryList(),
  turns: new Map(),
  activeTurnId: null,
  stoppingTurnId: null,
  itemAuthors: new Map(),
  approvals: new Map(),
  approvalGrants: new Map(),
  userInputs: new Map(),
  agents: new Map(),
  people: new Map(),
  queue: [],
  activity: [],
  lastOutcome: null,
  pullRequest: null,
  operations: idle,
  ended: null,
  agentUsage: null,
  permissionPosture: null,
  autoApprove: null,
  searchConsentSupported: false,
  autoReviewBlocks: [],
  autoReviewPaused: null,
  autoReviewApproving: new Set(),
  sentSteers: [],
  droppedSteers: [],
  steeredSteers: [],
})

const postures = new Map([
  ['suggest', 'ask'],
  ['on_request', 'ask'],
  ['untrusted', 'ask'],
  ['auto', 'auto_review'],
  ['bypass', 'full_access'],
  ['yolo', 'full_access'],
  ['acceptedits', 'accept_edits'],
  ['edits', 'accept_edits'],
])

/** One word for what Engines and agents call differently. */
export function normalizePosture(word: string | null | undefined, autoApprove?: boolean | null): string | null {
  const plain = (word ?? '').trim().toLowerCase().replaceAll('-', '_')
  return postures.get(plain) ?? (plain || (autoApprove ? 'full_access' : null))
}

/** Maps and sets are copied on a change, and come back as they are without one. */
export const withValue = <Value>(map: ReadonlyMap<string, Value>, key: string, value: Value) =>
  new Map(map).set(key, value)

/** Turns that were made within the change that is under way: nobody else has seen them yet. */
let unseen: WeakSet<object> | null = null

/** For many events at once. Copying thousands of turns with each of them would take most of the time. */
export function asOneChange<Result>(run: () => Result): Result {
  unseen = new WeakSet()
  try {
    return run()
  } finally {
    unseen = null
  }
}

export function withTurn(turns: ReadonlyMap<string, ThreadTurn>, turn: ThreadTurn): ReadonlyMap<string, ThreadTurn> {
  if (unseen?.has(turns)) return (turns as Map<string, ThreadTurn>).set(turn.id, turn)
  const next = withValue(turns, turn.id, turn)
  unseen?.add(next)
  return next
}

export function without<Value>(map: ReadonlyMap<string, Value>, key: string) {
  if (!map.has(key)) return map
  const rest = new Map(map)
  rest.delete(key)
  return rest
}

export function addActivity(state: ThreadState, activity: ThreadActivity): ThreadState {
  if (state.activity.some(({ id }) => id === activity.id)) return state
  return { ...state, activity: [...state.activity, activity].slice(-100) }
}

/** Whoever acts in a shared conversation of one is known without being named. */
export function soloActor({ me, people }: ThreadState): PersonRef | null {
  const person = me === null ? undefined : people.get(me)
  return person && people.size === 1 ? { id: person.id, name: person.name } : null
}
