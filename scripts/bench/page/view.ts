/** Runs in a page: a long conversation from the Engine's answer to what its transcript draws, and one more word of it. */
import { initialThreadState } from '#renderer/foundation/thread/state.ts'
import { reduceThreadAction } from '#renderer/foundation/thread/store.ts'
import { viewableThreadState } from '#renderer/foundation/thread/titles.ts'
import { threadView } from '#renderer/foundation/thread/view.ts'
import { ThreadSnapshot } from '#core/engine/conversation.ts'
import { longThread } from './longThread.ts'

const thread_id = 'thr_bench'

const viewOf = (state: Parameters<typeof threadView>[0]) => threadView(viewableThreadState(state))

function open(answer: string) {
  const body = JSON.parse(answer)
  // The clock starts after `JSON.parse`, so the figure holds the schema's check, the reducer and
  // the view, but not the reading of the text.
  const began = performance.now()
  const snapshot = ThreadSnapshot.parse(body)
  const state = reduceThreadAction(initialThreadState({ threadId: thread_id }), { type: 'hydrate', snapshot, runs: [] })
  const { transcript } = viewOf(state)
  return { state, transcript, took: performance.now() - began }
}

/** Milliseconds of each round. */
export function measure(entries: number, rounds: number) {
  // Kept as text, so that each round parses objects of its own and shares none with the round
  // before.
  const answer = JSON.stringify(longThread(thread_id, entries))
  const opened = Array.from({ length: rounds }, () => open(answer).took)

  // One more opening, whose time is dropped, gives the state that the deltas build on.
  let { state, transcript } = open(answer)
  const item_id = `${thread_id}_${entries - 1}`
  const added = Array.from({ length: rounds * 10 }, (_, n) => {
    // Numbers go on from the snapshot's `latest_seq`: with 800 entries the first delta is 801, and
    // each adds to the last item, `thr_bench_799`.
    const event = { seq: entries + n + 1, event: 'item.delta', thread_id, item_id, payload: { delta: 'and so on ' } }
    const began = performance.now()
    state = reduceThreadAction(state, { type: 'engine', event })
    const next = viewOf(state).transcript
    const took = performance.now() - began
    // Rows are compared by identity, after the clock has stopped. Exactly one may differ, so the
    // reducer and the view must hand back the same objects for untouched rows; no new row at all
    // throws too.
    if (next.filter((row, at) => row !== transcript[at]).length !== 1) throw new Error('More than one row is new.')
    transcript = next
    return took
  })
  return { opened, added }
}

Object.assign(globalThis, { measure })
