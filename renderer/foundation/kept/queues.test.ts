/*
 * Runs the queue operations on small stores and compares the results as short strings. `queueOf`
 * turns such a string into a state and its `show` turns the state back, so a table row needs only
 * the queue before, one step and the queue after. The stores are made directly rather than by
 * `queueStore`, so nothing is written to disk. The last two tests cover what `queueCodec` stores
 * and what it refuses to read.
 */
import { expect, it } from 'vitest'
import { createStore } from 'zustand/vanilla'
import {
  dequeue,
  enqueue,
  hold,
  move,
  pause,
  putBack,
  type QueueItem,
  type QueueState,
  queueCodec,
  requeueDroppedSteers,
  resume,
  stash,
} from './queues.ts'

/**
 * The prefix also makes the key long enough: `queueCodec` refuses ids under 8 characters.
 */
const item = (text: string, more: Partial<QueueItem> = {}): QueueItem => ({
  id: `vl-queue-${text}`,
  text,
  images: [],
  ...more,
})

/** "A B|" is a paused queue; what waits for an answer has a "?". */
function queueOf(words: string) {
  // Splitting an empty text gives one empty word; without the filter, '' would be a queue of one
  // message.
  const items = words.replace('|', '').split(' ').filter(Boolean)
  const store = createStore<QueueState>(() => ({
    items: items.map((word) => item(word.replace('?', ''), word.endsWith('?') ? { afterAnswer: true } : {})),
    paused: words.endsWith('|'),
  }))
  const show = () => {
    const { items, paused } = store.getState()
    return items.map(({ text, afterAnswer }) => text + (afterAnswer ? '?' : '')).join(' ') + (paused ? '|' : '')
  }
  return { store, show }
}

type Step = (store: ReturnType<typeof queueOf>['store']) => unknown
const id = (text: string) => item(text).id

// Labels read on from one row to the next. For 'C? A' plus 'D?', the first item not waiting for an
// answer is at 1, so D goes in there: 'C? D? A'. With 'C?' alone there is none, and D goes last.
it.each<[string, string, Step, string]>([
  ['A B', 'a new message goes last', (q) => enqueue(q, item('C')), 'A B C'],
  [
    'A B',
    'what waits for an answer goes before the others',
    (q) => enqueue(q, item('C', { afterAnswer: true })),
    'C? A B',
  ],
  ['C? A', 'and behind its like', (q) => enqueue(q, item('D', { afterAnswer: true })), 'C? D? A'],
  ['C?', 'or at the end', (q) => enqueue(q, item('D', { afterAnswer: true })), 'C? D?'],
  ['A B', 'a message that is there already changes nothing', (q) => enqueue(q, item('A')), 'A B'],
  ['A B|', 'taking one out leaves the pause', (q) => dequeue(q, id('A')), 'B|'],
  ['A|', 'taking the last one out ends it', (q) => dequeue(q, id('A')), ''],
  ['A', 'what isn’t there can’t be taken out', (q) => dequeue(q, 'x'), 'A'],
  ['', 'what was taken out goes back as far as it can', (q) => putBack(q, item('A'), 5), 'A'],
  ['A C', 'and to its place', (q) => putBack(q, item('B'), 1), 'A B C'],
  ['A B', 'but not twice', (q) => putBack(q, item('B'), 0), 'A B'],
  ['A B', 'a held message stops the queue', (q) => hold(q, id('B')), 'A B|'],
  ['A', 'one that isn’t there doesn’t', (q) => hold(q, 'x'), 'A'],
  ['A|', 'it goes on when told', resume, 'A'],
  ['A B|', 'everything can be taken out', stash, ''],
  ['A B C', 'down', (q) => move(q, id('A'), 1), 'B A C'],
  ['A B C', 'up', (q) => move(q, id('C'), -1), 'A C B'],
  ['A B', 'not out of the list', (q) => move(q, id('A'), -1), 'A B'],
  ['A', 'what waits now waits for the person', pause, 'A|'],
  ['', 'and what is yet to come doesn’t', pause, ''],
  ['A', 'guidance that came too late waits', (q) => requeueDroppedSteers(q, [item('B'), item('C')]), 'A B C|'],
  [
    'A',
    'and never comes back once more',
    (q) => {
      // The first B is added and taken out, but its id stays in `returned`, so the second B is
      // ignored. C is new and is added, which gives 'A C|'.
      for (const words of ['B', 'B', 'C']) {
        requeueDroppedSteers(q, [item(words)])
        dequeue(q, id('B'))
      }
    },
    'A C|',
  ],
])('%s: %s', (before, _, step, after) => {
  const { store, show } = queueOf(before)
  step(store)
  expect(show()).toBe(after)
})

it('notes on a message are never kept', () => {
  const { store } = queueOf('A B')
  // A function can't be stored. `hold` puts it on the item in memory, and `encode` copies only the
  // known fields, leaving out the pause too.
  const retry = () => {}
  hold(store, id('A'), { retry })
  expect(store.getState().items[0]).toEqual({ ...item('A'), retry })
  expect(queueCodec.encode(store.getState())).toEqual({ items: [item('A'), item('B')] })
})

// In order: nothing queued or returned, an id of 5 characters, no `images`, an `afterAnswer` that
// is neither true nor absent, and no object at all.
it.each([
  [{ items: [] }],
  [{ items: [{ id: 'short', text: '', images: [] }] }],
  [{ items: [{ id: id('A'), text: 'A' }] }],
  [{ items: [{ ...item('A'), afterAnswer: false }] }],
  [null],
])('%j is no queue', (value) => expect(queueCodec.parse(value)).toBeNull())
