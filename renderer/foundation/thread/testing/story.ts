/** For tests: one conversation, told event by event. */
import { read } from '#core/records/open.ts'
import { ThreadSnapshot } from '#core/engine/conversation.ts'
import { EngineEvent } from '#renderer/foundation/wire/events.ts'
import { PlatformEvent } from '#renderer/foundation/wire/platform.ts'
import { initialThreadState, type ThreadOptions } from '#renderer/foundation/thread/state.ts'
import { reduceThreadAction } from '#renderer/foundation/thread/store.ts'
import type { HydrateAction, ThreadAction, ThreadState } from '#renderer/foundation/thread/types.ts'

type Fields = Record<string, unknown>

export const ann = { id: 'ann', name: 'Ann' }
export const ben = { id: 'ben', name: 'Ben' }

/** The time of event `seq`. */
export const timeOf = (seq: number) => new Date(Date.UTC(2026, 0, 1, 0, 0, seq)).toISOString()

/**
 * The fields come last, so a test can replace any default, the turn included.
 */
export const itemOf = (id: string, fields: Fields = {}) => ({
  id,
  turn_id: 'turn_1',
  kind: 'tool_call',
  status: 'in_progress',
  summary: '',
  ...fields,
})

/**
 * Holds the one current state. Each telling builds an action, puts it through the real reducer,
 * and returns the state that came of it, so a test can compare states before and after.
 */
export function createStory(options: Partial<ThreadOptions> = {}) {
  let state: ThreadState = initialThreadState({ threadId: 'thr_1', ...options })
  const act = (action: ThreadAction) => (state = reduceThreadAction(state, action))
  const story = {
    // A getter, since `state` is replaced with each action. Who takes it out of the story keeps
    // the state of that moment.
    get state() {
      return state
    },
    act,
    /** An event of the Engine, in turn_1 unless `more` says otherwise. */
    tell(event: string, payload: unknown = {}, more: Fields = {}) {
      // Counts on from what the state has taken in, so events follow without gaps. A test that
      // wants a gap or a repeat gives its own `seq` in `more`, which is spread last; the timestamp
      // keeps the counted number.
      const seq = state.engineSeq + 1
      const envelope = { seq, event, thread_id: 'thr_1', turn_id: 'turn_1', timestamp: timeOf(seq), payload, ...more }
      return act({ type: 'engine', event: read(EngineEvent, envelope)! })
    },
    start: (fields: Fields = {}) =>
      story.tell('turn.started', { turn: { id: 'turn_1', thread_id: 'thr_1', status: 'in_progress', ...fields } }),
    // `fields` changes the turn in the payload only; the envelope still says turn_1.
    end: (status: string, fields: Fields = {}) =>
      story.tell('turn.completed', { turn: { id: 'turn_1', thread_id: 'thr_1', status, ...fields } }),
    item: (id: string, fields: Fields = {}, how = 'started') =>
      story.tell(`item.${how}`, { item: itemOf(id, fields) }, { item_id: id }),
    /** An event of the platform. */
    share(event: string, payload: Fields, actor: { id: string; name: string } | null = null) {
      // The platform's events have a count of their own, apart from the Engine's `seq`. It begins
      // at 1 when there is no cursor yet.
      const cursor = Number(state.envelopeCursor ?? 0) + 1
      const known = read(PlatformEvent, { event, timestamp: timeOf(cursor), payload })!
      return act({ type: 'platform', event: known, actor, membershipRevision: 1, cursor })
    },
    /** Reads the conversation whole, as it stands at the last event. */
    hydrate(snapshot: Fields = {}, more: Partial<HydrateAction> = {}) {
      // Without a `latest_seq` of its own, the snapshot claims to be exactly as new as the state.
      const whole = { thread: { id: 'thr_1' }, latest_seq: state.engineSeq, ...snapshot }
      return act({ type: 'hydrate', snapshot: read(ThreadSnapshot, whole)!, runs: [], ...more })
    },
    /** The transcript, an id each. */
    get ids() {
      return state.entries.all.map(({ id }) => id).join(' ')
    },
    // Undefined both for an entry that isn't there and for one without a text.
    text(id: string) {
      const entry = state.entries.get(id)
      return entry && 'text' in entry ? entry.text : undefined
    },
  }
  return story
}
