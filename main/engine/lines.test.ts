import { request } from 'node:http'
import { expect, onTestFinished, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { lineName } from '#core/routes/line.ts'
import { type Answer, ok } from '#engine/http/route.ts'
import { createEngineServer } from '#engine/http/server.ts'
import { createAsk } from './ask.ts'
import { sendToEngine } from './send.ts'
import { listen } from './testing/listen.ts'

/** An Engine's server with a route that is asked often, and a line open to it. */
async function connect() {
  const clock = createTestClock()
  const closing = new AbortController()
  onTestFinished(() => closing.abort())
  const engine = { requests: 0, answer: (): Answer | Promise<Answer> => ok({}) }
  const server = createEngineServer({
    routes: [
      { method: 'GET', path: '/often', often: true, handle: () => engine.answer() },
      { method: 'GET', path: '/seldom', handle: () => ok({}) },
    ],
    token: 'key',
    closing: closing.signal,
    log: () => {},
  }).on('request', () => engine.requests++)
  const url = new URL('/often', await listen(server))
  const ask = (key = 'key', mostBytes = 1_000_000) =>
    createAsk(sendToEngine, clock)(url, { headers: { authorization: `Bearer ${key}` }, limitMs: 1000, mostBytes })
  async function goesByLine() {
    const before = engine.requests
    await ask()
    return engine.requests === before
  }
  await expect.poll(goesByLine).toBe(true)
  return { engine, url, clock, closing, ask, goesByLine }
}

test('a line tells what is true now, failures too, and serves no other key', async () => {
  const { engine, ask, goesByLine } = await connect()
  const before = engine.requests
  const long = { words: 'Ärger\n🐚'.repeat(30_000) }
  engine.answer = () => ok(long)
  expect((await ask()).body).toEqual(long)
  engine.answer = () => Promise.reject(new Error('broken'))
  expect((await ask()).status).toBe(500)
  expect(engine.requests).toBe(before)
  expect((await ask('other')).status).toBe(401)

  engine.answer = () => ok(long)
  await expect.poll(goesByLine).toBe(true)
  await expect(ask('key', 100)).rejects.toThrow('too large')
  await expect.poll(goesByLine).toBe(true)
})

test('a late answer is never taken for the next one, and who asks meanwhile doesn’t wait', async () => {
  const { engine, clock, ask } = await connect()
  let answerLate: ((answer: Answer) => void) | undefined
  engine.answer = () => new Promise((answer) => (answerLate = answer))
  const late = ask().catch((error: Error) => error.message)
  await expect.poll(() => answerLate).toBeDefined()
  engine.answer = () => ok('meanwhile')
  expect((await ask()).body).toBe('meanwhile')

  await clock.advance(1000)
  expect(await late).toBe('no answer within 1000 ms')
  engine.answer = () => ok('next')
  const next = ask()
  answerLate?.(ok('late'))
  expect((await next).body).toBe('next')
})

test('an Engine that ends hangs up', async () => {
  const { engine, closing, ask } = await connect()
  engine.answer = () => new Promise(() => closing.abort())
  await expect(ask()).rejects.toThrow()
})

test.each([
  ['/often', 'key', 101],
  ['/often', 'other', 400],
  ['/seldom', 'key', 400],
])('who wants a line to %s with “%s” gets %i', async (path, key, status) => {
  const { url } = await connect()
  const headers = { authorization: `Bearer ${key}`, connection: 'upgrade', upgrade: lineName }
  const answer = new Promise((told) => request(new URL(path, url), { headers }, told).on('upgrade', told).end())
  expect(await answer).toHaveProperty('statusCode', status)
})
