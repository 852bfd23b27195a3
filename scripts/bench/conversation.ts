/** What a page's model of a conversation costs: following a long one, a word of a reply, and reading it whole. */
import { initialThreadState } from '#renderer/foundation/thread/state.ts'
import { reduceThreadAction } from '#renderer/foundation/thread/store.ts'
import type { ThreadState } from '#renderer/foundation/thread/types.ts'
import { ThreadSnapshot } from '#core/engine/conversation.ts'
import type { EngineEvent } from '#renderer/foundation/wire/events.ts'
import { type Figure, median } from './figure.ts'

/**
 * The page's reducer runs right here, with no browser or Engine, on conversations that are made
 * up. `follow` feeds it events one by one, `read` gives it a whole snapshot, and `often` times
 * either and takes the median. A piece of a reply is timed after a short and after a long
 * conversation, so that their ratio tells whether its cost grows with the length.
 */
const thread_id = 'thr_bench'
const at = '2026-01-01T00:00:00Z'
const fresh = () => initialThreadState({ threadId: thread_id })

export async function measureConversation(): Promise<Figure[]> {
  const events = longConversation(100_000)
  const short = deltaCost(100)
  const long = deltaCost(10_000)
  return [
    {
      what: '100,000 events of a long conversation',
      value: often(5, () => follow(fresh(), events)),
      most: 1000,
      unit: 'ms',
    },
    { what: 'a word of a reply, after 10,000 entries', value: long * 1000, most: null, unit: 'µs' },
    { what: '… compared to one after 100 entries', value: long / short, most: 2, unit: '' },
    { what: 'reading 10,000 entries whole', value: readWhole(10_000), most: 150, unit: 'ms' },
  ]
}

/**
 * Each state is the start for the next event. Callers that time this repeatedly pass the same
 * first state again, so the rounds are alike only as long as the reducer leaves the state it is
 * given unchanged.
 */
const follow = (state: ThreadState, events: readonly EngineEvent[]) =>
  events.reduce((state, event) => reduceThreadAction(state, { type: 'engine', event }), state)

/** The usual time of `rounds`, in milliseconds. */
const often = (rounds: number, run: () => unknown) =>
  median(
    Array.from({ length: rounds }, () => {
      const began = performance.now()
      run()
      return performance.now() - began
    }),
  )

/** Turn after turn as an agent works: a few words, some calls, a few words more. Some 9,000 entries in all. */
function longConversation(count: number): EngineEvent[] {
  const events: EngineEvent[] = []
  // A turn makes 199 events and 17 entries: two events to begin, four rounds of 49, and one to
  // end. For 100,000 events that takes 503 turns, or 100,097 events.
  for (let turn = 0; events.length < count; turn++) {
    const turn_id = `turn_${turn}`
    let items = 0
    // The sequence number comes from the length of the list, so it starts at 1 and has no gaps.
    const tell = (event: string, payload: object, item_id?: string) =>
      events.push({ seq: events.length + 1, event, thread_id, turn_id, item_id, timestamp: at, payload })
    const item = (how: string, kind: string, more = {}) => {
      const id = `item_${turn}_${items}`
      const status = how === 'started' ? 'in_progress' : 'completed'
      tell(`item.${how}`, { item: { id, turn_id, kind, status, summary: '', started_at: at, ...more } }, id)
      // Counting on only at completion gives the start and the end of an item the same id, by
      // which they are one entry.
      if (how === 'completed') items++
      return id
    }
    const record = { id: turn_id, thread_id, status: 'in_progress', started_at: at }
    tell('turn.started', { turn: record })
    item('completed', 'user_message', { detail: 'Go on with it.' })
    for (let round = 0; round < 4; round++) {
      const reply = item('started', 'agent_message')
      for (let piece = 0; piece < 40; piece++) tell('item.delta', { delta: 'and so on ' }, reply)
      item('completed', 'agent_message')
      for (let call = 0; call < 3; call++) {
        // Made before the item starts, so that both of its events carry the same `tool_use_id`.
        const metadata = {
          tool_name: 'exec_shell',
          tool_use_id: `call_${turn}_${items}`,
          tool_input: '{"command":"ls"}',
        }
        item('started', 'command_execution', { metadata })
        item('completed', 'command_execution', { metadata, detail: 'a\nb\nc' })
      }
      tell('turn.usage', { usage: { output_tokens: 50 } })
    }
    tell('turn.completed', { turn: { ...record, status: 'completed', ended_at: at } })
  }
  // Cuts off the 97 surplus events, so the last turn of the 100,000 stays open.
  return events.slice(0, count)
}

/**
 * Eight entries share a turn: 0 to 7 are in `turn_0`, and 8 begins `turn_1`. Odd ones are replies
 * and even ones calls, so an even number of entries ends with a reply.
 */
const answerOf = (entries: number) => ({
  thread: { id: thread_id },
  latest_seq: entries,
  items: Array.from({ length: entries }, (_, n) => ({
    id: `item_${n}`,
    turn_id: `turn_${n >> 3}`,
    kind: n % 2 ? 'agent_message' : 'tool_call',
    status: 'completed',
    detail: 'Some words that say what was done, and why. '.repeat(10),
    metadata: { tool_name: 'read_file', tool_input: '{"path":"a.ts"}' },
    started_at: at,
  })),
})

const read = (answer: unknown) =>
  reduceThreadAction(fresh(), { type: 'hydrate', snapshot: ThreadSnapshot.parse(answer), runs: [] })

/** Milliseconds for one piece of a reply that follows so many entries. */
function deltaCost(entries: number) {
  const state = read(answerOf(entries))
  // Aimed at the last entry, which is a reply for both 100 and 10,000 entries.
  const event = { event: 'item.delta', thread_id, item_id: `item_${entries - 1}`, payload: { delta: 'so ' } }
  // The numbers go on from the snapshot's `latest_seq`: after 100 entries the first is 101.
  const events = Array.from({ length: 20_000 }, (_, n) => ({ ...event, seq: entries + n + 1 }))
  // One piece is too quick to time alone, so 20,000 are timed together: 40 ms for them are 0.002
  // ms, or 2 µs, for one.
  return often(15, () => follow(state, events)) / events.length
}

function readWhole(entries: number) {
  // Made into text outside the timing. Parsing that text, checking it against the schema and
  // building the state are all timed.
  const answer = JSON.stringify(answerOf(entries))
  return often(9, () => read(JSON.parse(answer)))
}
