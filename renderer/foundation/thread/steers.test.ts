/*
 * Drives a thread through steer answers, Engine events and snapshots, and checks where the words
 * of each steer end. A steer leaves `sentSteers` once the turn has read it or it has become the
 * next message; one that came too late stays there as `dropped` until `steer.returned`. The first
 * two tests run the answer and the event in both orders, which must end alike.
 */
import { expect, test } from 'vitest'
import { ann, createStory, itemOf } from './testing/story.ts'

/**
 * Without an item id `steerMatches` falls back to the turn and the trimmed text, so tests that
 * pass null exercise that path.
 */
const sent = (key: string, itemId: string | null, text = 'Faster') =>
  ({ type: 'steer.sent', key, turnId: 'turn_1', itemId, text }) as const
const message = { kind: 'user_message', status: 'completed', detail: 'Faster' }

/** The answer to the request, and the Engine's own word, in either order. */
const orders = ['answer first', 'event first'] as const

test.each(orders)('Words that the turn has read, or that are the next message, are done with: %s', (order) => {
  for (const [name, reason] of [['turn.steered'], ['turn.steer_dropped', 'said_again']] as const) {
    const story = createStory()
    story.start()
    const answer = () => story.act(sent('k1', 'i1'))
    const event = () => story.tell(name, { input: 'Faster', reason }, { item_id: 'i1' })
    for (const step of order === 'answer first' ? [answer, event] : [event, answer]) step()
    // Event first, the echo waits in `steeredSteers` until the answer uses it up. An echo left
    // behind could settle a later steer with the same words by mistake.
    expect(story.state).toMatchObject({ sentSteers: [], steeredSteers: [], droppedSteers: [] })
  }
})

test.each(orders)('Words that came too late go back to the composer: %s', (order) => {
  const story = createStory()
  story.start()
  story.item('i1', message, 'completed')
  const answer = () => story.act(sent('k1', null))
  const event = () =>
    story.tell('turn.steer_dropped', { input: ' Faster ', item: itemOf('i1', { ...message, status: 'canceled' }) })
  for (const step of order === 'answer first' ? [answer, event] : [event, answer]) step()
  expect(story.state).toMatchObject({ sentSteers: [{ itemId: 'i1', dropped: true }], droppedSteers: [] })
  expect(story.ids).toBe('')
  // The key depends on the order. Answer first, the steer keeps 'k1'; event first, `takeUpDropped`
  // has made one whose key is the item id 'i1', and the answer adds no second.
  const keys = story.state.sentSteers.map(({ key }) => key)
  story.act({ type: 'steer.returned', keys })
  const returned = story.state
  expect(returned.sentSteers).toEqual([])
  // None of the keys is left, so the reducer must answer the same object.
  expect(story.act({ type: 'steer.returned', keys })).toBe(returned)
})

test('Words that were dropped come back through any page on this computer, and elsewhere only through their own', () => {
  const late = (id: string, turn_id: string) => itemOf(id, { ...message, turn_id, status: 'canceled' })
  const turns = ['turn_1', 'turn_2'].map((id) => ({ id, thread_id: 'thr_1', status: 'interrupted' }))
  for (const [options, back] of [
    [{}, ['i2', 'i3']],
    [{ conversationId: 'c1', me: 'ann' }, []],
  ] as const) {
    const story = createStory(options)
    // What was dropped before the last turn has been seen to.
    for (const _ of ['read', 'read again'])
      story.hydrate({ turns, items: [late('i1', 'turn_1'), late('i2', 'turn_2')] })
    story.tell('turn.steer_dropped', { input: 'Faster' }, { item_id: 'i3' })
    // In the thread of this computer 'i2' appears once although the snapshot was read twice. In
    // the shared one nothing comes back, as this page sent none of these words.
    expect(story.state.sentSteers.map(({ itemId, dropped }) => dropped && itemId)).toEqual(back)
  }
})

test('Of two equal steers one event settles one', () => {
  const story = createStory()
  story.start()
  for (const key of ['k1', 'k2']) story.act(sent(key, null))
  story.tell('turn.steered', { input: 'Faster' }, { item_id: 'i1' })
  // `removeSentSteer` takes the first open match, so 'k1' goes and 'k2' waits for an event of its
  // own.
  expect(story.state.sentSteers.map(({ key }) => key)).toEqual(['k2'])
})

test('A snapshot tells of late words too', () => {
  const story = createStory()
  story.act(sent('k1', 'i1'))
  story.hydrate({ items: [itemOf('i1', { ...message, status: 'canceled' })] })
  expect(story.state.sentSteers).toMatchObject([{ dropped: true }])
})

test('Only so many steers are remembered, but none that the composer still has to take back', () => {
  const story = createStory()
  story.start()
  story.act(sent('late', 'i0'))
  story.tell('turn.steer_dropped', {}, { item_id: 'i0' })
  for (let n = 0; n < 25; n++) story.act(sent(`k${n}`, `i${n + 1}`))
  // Twenty open steers may stay. When 'k20' comes there are 21, so 'k0' goes; after 'k24' the
  // first left is 'k5'. 'late' is dropped and doesn't count.
  expect(story.state.sentSteers.map(({ key }) => key)).toEqual([
    'late',
    ...Array.from({ length: 20 }, (_, n) => `k${n + 5}`),
  ])
})

test('Who steered a shared conversation is named on the message, also when nobody knows who', () => {
  const story = createStory({ conversationId: 'c1', me: 'ann' })
  story.start({ author: ann })
  story.item('first', message, 'completed')
  for (const [id, author] of [
    ['named', { id: 'ben', name: 'Ben' }],
    ['nameless', null],
  ] as const) {
    story.item(id, message, 'completed')
    story.tell('turn.steered', { author }, { item_id: id })
    // The item is told again after its author is known, which must not wipe the name.
    story.item(id, message, 'completed')
  }
  story.item('later', message, 'completed')
  const authors = story.state.entries.all.map((entry) => entry.kind === 'person' && (entry.author?.name ?? null))
  expect(authors).toEqual(['Ann', 'Ben', null, null])
})
