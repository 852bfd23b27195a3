/*
 * Checks three parts behind a plugin's frame without rendering one: how often its height may
 * change, how its messages are read, and how its errors are told. The limiter gets a test clock,
 * which the test advances by hand.
 */
import { expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { createHeightLimiter } from './heights.ts'
import { readFrameMessage } from './messages.ts'
import { frameProblem } from './problems.ts'

test('a frame that grows all the time moves the page twenty times in five seconds, and ends at its last height', async () => {
  const clock = createTestClock()
  const heights: number[] = []
  const { push } = createHeightLimiter((height) => heights.push(height), clock)
  // Height 20 is applied 190 ms after the first. Height 21 comes at 200 ms and starts a wait of
  // 4801 ms, in which 22 to 25 only replace it.
  for (let at = 1; at <= 25; at++) {
    push(at)
    await clock.advance(10)
  }
  expect(heights).toHaveLength(20)
  await clock.advance(4000)
  expect(heights).toHaveLength(20)
  await clock.advance(1000)
  expect([heights.length, heights.at(-1)]).toEqual([21, 25])
})

const action = (fields: object) => ({ type: 'ridavuz:plugin-action', ...fields })

// The level 'debug' falls back to 'info' and keeps the message, while a blank title loses it. A
// header that is too long still leaves a readable id, so the request is marked unfit and can be
// answered.
test.each<[unknown, unknown]>([
  [
    action({ kind: 'notify', level: 'debug', title: ` ${'a'.repeat(300)}` }),
    action({ kind: 'notify', level: 'info', title: 'a'.repeat(200) }),
  ],
  [action({ kind: 'notify', title: ' ' }), null],
  [action({ kind: 'settings-save', value: JSON.parse('{"__proto__": {"a": 1}}') }), null],
  [action({ kind: 'command', command: 'a'.repeat(129) }), null],
  [action({ kind: 'other' }), null],
  [{ type: 'ridavuz:plugin-height', height: Number.NaN }, null],
  [
    { type: 'ridavuz:plugin-route-request', id: '1', path: 'a', method: 'GET', headers: { 'x-a': 'a'.repeat(4097) } },
    { type: 'unfit-request', id: '1' },
  ],
  [{ type: 'ridavuz:plugin-ready', slot: 'toString' }, null],
  ['ridavuz:plugin-ready', null],
])('message %#', (message, read) => expect(readFrameMessage(message)).toEqual(read))

// Words that match no known error, as in the last row, are kept from the person: `detail` stays
// undefined.
test.each([
  ['the plugin entry failed to load', 'unavailable', 'the plugin entry failed to load'],
  ['ctx.jobs is not available in this plugin host', 'not_converted', /^A requested plugin context property/],
  ['the plugin requested the unavailable module x', 'not_converted', 'The plugin requested an unavailable module.'],
  ['Please call 555-0100', 'unavailable', undefined],
])('%s', (message, reason, detail) => {
  const problem = frameProblem(message)
  expect(problem.reason).toBe(reason)
  if (detail) expect(problem.detail).toMatch(detail)
  else expect(problem.detail).toBe(detail)
})
