/*
 * Runs the parser on small pieces of text, and the whole reader against a network that the test
 * plays itself. `follow` starts a read at once and hands out what steers it: the clock, the body,
 * the signal that ends it and the way to answer its request. A test then moves these, waits for
 * `over` and compares the delivered parts.
 */
import { expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { createEventParser, pendingLimit, readEventStream, type StreamPart } from './eventStream.ts'
import { openBody } from './testing/world.ts'

const parse = (...pieces: string[]) => {
  const events: unknown[] = []
  const read = createEventParser(({ event, data, id }) => events.push([event, data, id]))
  for (const piece of pieces) read(piece)
  return events
}

// Name, data and id start afresh after each blank line, so 'two' comes without the id 7. A blank
// line tells an event if data or a name came before it; a note, `retry` or an unknown field
// doesn't count.
test.each<[stream: string, events: unknown[]]>([
  ['data:a\ndata: b\n\n', [['message', 'a\nb', null]]],
  ['data:{"a":1}\n\n', [['message', { a: 1 }, null]]],
  ['data:  two blanks\n\n', [['message', ' two blanks', null]]],
  ['event: ping\n\n', [['ping', '', null]]],
  ['data\n\n', [['message', '', null]]],
  [
    'id: 7\nevent: one\ndata: 1\n\nevent: two\ndata: 2\n\n',
    [
      ['one', 1, '7'],
      ['two', 2, null],
    ],
  ],
  ['id: a\0b\ndata: 1\n\n', [['message', 1, null]]],
  [': note\nretry: 5\nother: x\n\n\n', []],
  ['data: 1\r\rdata: 2\r\n\r\ndata: 3\n\n', [1, 2, 3].map((data) => ['message', data, null])],
  ['data: unfinished\n', []],
])('%j', (stream, events) => {
  expect(parse(stream)).toEqual(events)
  // However it is cut, nothing is lost and nothing comes twice.
  expect(parse(...stream)).toEqual(events)
  // A cut between `\r` and `\n` is among these: the return stays in `pending` until the next piece
  // shows whether a `\n` belongs to it.
  for (let at = 1; at < stream.length; at++) expect(parse(stream.slice(0, at), stream.slice(at))).toEqual(events)
})

test('an event may be as long as the limit, and no longer', () => {
  // Four lines of data count with their ends, as does what has begun.
  const line = `data:${'a'.repeat(pendingLimit / 4 - 1)}\n`
  // With a limit of 8,388,608 each line counts 2,097,152: its value and one for its end, without
  // `data:`. Three make 6,291,456, and the begun line, counted with its `data:`, fills the rest
  // exactly.
  expect(() => parse(line, line, line, 'data:'.padEnd(pendingLimit / 4, 'a'))).not.toThrow()
  expect(() => parse(line, line, line, 'data:'.padEnd(pendingLimit / 4 + 1, 'a'))).toThrow('event too large')
})

function follow() {
  const clock = createTestClock()
  const body = openBody()
  const parts: StreamPart[] = []
  const ended = new AbortController()
  let request: AbortSignal | undefined
  let answer: (given: Response) => void = () => {}
  const over = readEventStream({
    url: new URL('http://127.0.0.1/'),
    headers: {},
    signal: ended.signal,
    deliver: (part) => parts.push(part),
    room: async () => {},
    clock,
    // `readEventStream` calls this before it first waits, so `request` and `answer` are set when
    // `follow` returns.
    fetch: (_, options) =>
      new Promise((done, failed) => {
        request = options!.signal!
        answer = done
        // Once the answer is given, a rejection changes nothing; then the body must fail, or the
        // reader would wait for its next chunk.
        request.addEventListener('abort', () => {
          failed(new Error('aborted'))
          body.fail()
        })
      }),
  })
  return {
    clock,
    body,
    parts,
    ended,
    over,
    request: () => request!,
    answer: (given: object) => answer(given as Response),
  }
}

test('frames come in order, with a character that was cut in two whole again', async () => {
  const { body, parts, over, answer } = follow()
  answer(body.answer)
  const bytes = new TextEncoder().encode('data: "é"\n\nevent: stream.end\ndata: {"retryable":false}\n\ndata: lost')
  // `data: "` takes seven bytes, so the cut falls between the two bytes of `é`.
  body.write(bytes.slice(0, 8))
  body.write(bytes.slice(8))
  body.close()
  await over
  expect(parts).toEqual([
    { kind: 'open' },
    { kind: 'event', frame: { event: 'message', data: 'é', id: null } },
    { kind: 'event', frame: { event: 'stream.end', data: { retryable: false }, id: null } },
    { kind: 'end', retryable: false },
  ])
})

test.each([
  [404, false],
  [429, true],
  [503, true],
])('status %i ends it; worth another try: %s', async (status, retryable) => {
  const { parts, over, answer } = follow()
  answer(new Response('{}', { status }))
  await over
  expect(parts).toEqual([{ kind: 'error', status, retryable }])
})

test('15 s without headers end it, then 90 s without a byte; a note is enough to keep it', async () => {
  const late = follow()
  await late.clock.advance(14_999)
  expect(late.parts).toEqual([])
  await late.clock.advance(1)
  await late.over
  expect(late.parts).toEqual([{ kind: 'end', retryable: true }])

  const { clock, body, parts, over, answer } = follow()
  answer(body.answer)
  // Until the reader has the answer, the 15 s limit still runs, and the first 89 s would break it.
  await clock.advance(0)
  for (let times = 0; times < 3; times++) {
    await clock.advance(89_000)
    body.write(': still here\n')
    await clock.advance(0)
  }
  expect(parts).toEqual([{ kind: 'open' }])
  await clock.advance(90_000)
  await over
  expect(parts).toEqual([{ kind: 'open' }, { kind: 'end', retryable: true }])
  expect(clock.waiting).toBe(0)
})

test('who ended it hears nothing more, whatever happens', async () => {
  const early = follow()
  early.ended.abort()
  expect(early.request().aborted).toBe(true)
  await early.over
  expect(early.parts).toEqual([])

  const { clock, body, parts, ended, over, answer } = follow()
  answer(body.answer)
  body.write('data: 1\n\n')
  // The event must be read before the end comes, or it would be dropped too.
  await clock.advance(0)
  ended.abort()
  await over
  expect(parts.map(({ kind }) => kind)).toEqual(['open', 'event'])
  expect(clock.waiting).toBe(0)
})
