/*
 * Drives the router with a clock that is moved by hand and with streams whose ids are given out
 * when a test wants. `start` keeps one list of what was heard, as lines such as 'a open' or 'a 1',
 * so the order across streams can be compared too. Mostly a test opens a stream, delivers frames
 * while its id is still awaited, then answers or refuses it and looks at the list.
 */
import { expect, test } from 'vitest'
import type { StreamFrame } from '#core/records/streams.ts'
import { frameRouter } from './frameRouter.ts'

const frame = (subscription: string, kind: StreamFrame['kind'] = 'event', id = ''): StreamFrame =>
  kind === 'event' ? { subscription, kind, frame: { event: 'message', data: 0, id } } : { subscription, kind }

function start() {
  let now = 0
  const router = frameRouter({ elapsed: () => now })
  const heard: string[] = []
  const hear = ({ subscription, kind, frame }: StreamFrame) => heard.push(`${subscription} ${frame?.id || kind}`)
  /** Opens a stream whose name comes when `answer` is called. */
  function open() {
    let answer: (id: string) => void = () => {}
    let refuse: (error: Error) => void = () => {}
    const id = new Promise<string>((done, failed) => {
      answer = done
      refuse = failed
    })
    return { opened: router.open(() => id, hear), answer, refuse }
  }
  return { router, heard, open, pass: (ms: number) => void (now += ms) }
}

test('frames that come before their stream has a name are heard first, in order', async () => {
  const { router, heard, open } = start()
  const [one, two] = [open(), open()]
  router.deliver(frame('a', 'open'))
  router.deliver(frame('b', 'event', '1'))
  router.deliver(frame('a', 'event', '1'))
  two.answer('b')
  const close = await two.opened
  expect(heard).toEqual(['b 1'])
  // While the other one has no name yet, its frames wait on.
  one.answer('a')
  await one.opened
  router.deliver(frame('a', 'event', '2'))
  expect(heard).toEqual(['b 1', 'a open', 'a 1', 'a 2'])

  expect([close(), close()]).toEqual([true, false])
  router.deliver(frame('b', 'event', '2'))
  // Nothing is being opened any more, so a frame for an unknown name isn't even held.
  router.deliver(frame('nobody'))
  expect(heard).toHaveLength(4)
})

test('a stream that ended before it had a name is over, and nobody has to end it', async () => {
  const { router, heard, open } = start()
  const { opened, answer } = open()
  // An error ends a stream as an end does, so the name is closed at once and the listener isn't
  // registered, though it still hears both frames.
  for (const kind of ['open', 'error'] as const) router.deliver(frame('a', kind))
  answer('a')
  const close = await opened
  expect(heard).toEqual(['a open', 'a error'])
  expect(close()).toBe(false)

  const later = open()
  later.answer('b')
  const end = await later.opened
  router.deliver(frame('b', 'end'))
  router.deliver(frame('b'))
  expect([heard.at(-1), end()]).toEqual(['b end', false])
})

test('a refused stream leaves nothing behind', async () => {
  const { router, heard, open } = start()
  const { opened, refuse } = open()
  router.deliver(frame('a'))
  // With the last opening over, the held frames are cleared, or the next stream named 'a' would
  // begin with one that isn't its own.
  refuse(new Error('Refused'))
  await expect(opened).rejects.toThrow('Refused')
  const { opened: again, answer } = open()
  answer('a')
  await again
  expect(heard).toEqual([])
})

test('what waits has its limits: 256 frames a stream, 64 streams, 15 s', async () => {
  const { router, heard, open, pass } = start()
  const names = Array.from({ length: 65 }, (_, at) => `s${at}`)
  const streams = names.map(open)
  const keepOpen = open()
  for (let at = 1; at <= 300; at++) router.deliver(frame('s0', 'event', `${at}`))
  // s0 to s63 take the 64 places, so the frame of s64 finds none.
  for (const name of names.slice(1)) router.deliver(frame(name))
  for (const [at, { opened, answer }] of streams.entries()) {
    answer(names[at]!)
    await opened
  }
  expect(heard.filter((line) => line.startsWith('s0 '))).toHaveLength(256)
  expect(heard[255]).toBe('s0 256')
  expect([heard.includes('s63 event'), heard.includes('s64 event')]).toEqual([true, false])

  const [old, young] = [open(), open()]
  router.deliver(frame('old'))
  pass(1)
  router.deliver(frame('young'))
  pass(15_000)
  // Age is looked at when another frame is to be held. 'old' has waited 15,001 ms and goes;
  // 'young' has waited 15,000, which isn't more than the limit, and stays.
  router.deliver(frame('other'))
  old.answer('old')
  young.answer('young')
  await Promise.all([old.opened, young.opened])
  expect(heard.slice(-1)).toEqual(['young event'])
  keepOpen.answer('last')
})

test('the last 256 streams that ended are known, so that their late frames reach nobody', async () => {
  const { router, heard, open } = start()
  const ids = Array.from({ length: 257 }, (_, at) => `s${at}`)
  for (const id of ids) {
    const { opened, answer } = open()
    answer(id)
    await opened
    router.deliver(frame(id, 'end'))
  }
  heard.length = 0
  const waits = open()
  // 257 streams ended and 256 names are kept, so s0 is forgotten while s1 is still known. The
  // frame of s1 is dropped at once; that of s0 is held, and cleared when the waiting stream has
  // opened.
  for (const id of ['s0', 's1']) router.deliver(frame(id))
  waits.answer('s1')
  await waits.opened
  expect(heard).toEqual([])
  const again = open()
  router.deliver(frame('s0'))
  again.answer('s0')
  await again.opened
  expect(heard).toEqual(['s0 event'])
})
