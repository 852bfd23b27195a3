/*
 * Checks how terminal output is cut, joined, held up and replayed, with a test clock in place of
 * real time. start() records what the flow sends and each change of hold, so a test reads both in
 * order. The numbers sit right at the limits in flow.ts, and changing one there means working them
 * out again here.
 */
import { expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { createFlow } from './flow.ts'

function start() {
  const sent: string[] = []
  const log: string[] = []
  const clock = createTestClock()
  const flow = createFlow({
    clock,
    send: (text) => void sent.push(text),
    hold: (held) => void log.push(held ? 'held' : 'free'),
  })
  return { flow, clock, sent, log, lengths: () => sent.map(({ length }) => length) }
}

test('output travels in pieces, and what comes in small bits is joined', async () => {
  const { flow, clock, sent, lengths } = start()
  flow.attach()
  flow.take('x'.repeat(100_000))
  // Three full pieces make 98,304, which leaves 1,696 of the 100,000.
  expect(lengths()).toEqual([32_768, 32_768, 32_768, 1696])
  flow.take('a')
  flow.take('b')
  // A batch waits 6 ms from its first bit, so nothing goes out at 5.
  await clock.advance(5)
  expect(sent).toHaveLength(4)
  await clock.advance(1)
  expect(sent.at(-1)).toBe('ab')
  // The emoji takes two units, 32,769 in all. A cut at 32,768 would split it, so the first piece
  // ends one unit early.
  flow.take(`${'x'.repeat(32_767)}😀`)
  expect(sent.slice(-2)).toEqual(['x'.repeat(32_767), '😀'])
})

test('a page that falls behind holds the program up until it has caught up', () => {
  const { flow, log } = start()
  flow.attach()
  // Exactly the limit, and only more than that holds the program.
  flow.take('x'.repeat(524_288))
  expect(log).toEqual([])
  flow.take('x'.repeat(32_768))
  expect(log).toEqual(['held'])
  // Of 557,056 units this leaves 131,073, one too many to let go.
  flow.acknowledge(425_983)
  expect(log).toEqual(['held'])
  flow.acknowledge(1)
  expect(log).toEqual(['held', 'free'])
})

test('nobody who looks away holds it up: the oldest output goes, and a replay begins with a whole line', () => {
  const { flow, log } = start()
  for (let line = 0; line < 100_000; line++) flow.take(`line ${line}\n`)
  expect(log).toEqual([])
  const { replay, trimmed } = flow.attach()
  expect(trimmed).toBe(true)
  expect(replay.length).toBeGreaterThan(524_288 - 20)
  expect(replay).toMatch(/^line \d+\n/)
  expect(replay).toMatch(/\nline 99999\n$/)
})

test('a page that attaches while output waits gets it once', async () => {
  const { flow, clock, sent } = start()
  flow.attach()
  flow.take('once')
  // Attaching empties the queue, since the replay already holds that text.
  expect(flow.attach()).toEqual({ replay: 'once', trimmed: false })
  await clock.advance(100)
  expect(sent).toEqual([])
})

test('a page that is gone without a word lets a program go on that waited for it', () => {
  const { flow, log } = start()
  flow.attach()
  flow.take('x'.repeat(600_000))
  flow.detach()
  expect(log).toEqual(['held', 'free'])
})
