/*
 * Sends real requests to small servers on this computer and looks at what `exchange` makes of each
 * outcome. `heedProxy` changes the carrier of the whole process, so a test placed after the last
 * one would feel it too.
 */
import { createServer } from 'node:http'
import { connect } from 'node:net'
import { expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { listen } from '#main/engine/testing/listen.ts'
import { exchange, noAnswer, notSent } from './exchange.ts'
import { createPatience, heedProxy } from './network.ts'

/** It stands still: however long the network takes, no limit but Node's own ends a request. */
const clock = createTestClock()

const ask = (url: URL, given: typeof fetch = fetch) =>
  exchange(
    { url, method: 'GET', headers: {}, fetch: given, endsAt: clock.elapsed() + 10_000 },
    { clock, failed: () => {} },
  )

test('only what surely left nobody is called not sent', async () => {
  const broken = await listen(createServer((request) => void request.socket.destroy()))
  expect(await ask(broken)).toBe(noAnswer)

  // The server did get this request: `redirect: 'error'` makes `fetch` fail at the 307, which says
  // nothing about what was done.
  const elsewhere = await listen(createServer((_, response) => void response.writeHead(307, { location: '/' }).end()))
  expect(await ask(elsewhere)).toBe(noAnswer)

  const gone = createServer()
  const nobody = await listen(gone)
  // The port must be free again before it is asked, so that connecting itself fails.
  await new Promise((closed) => gone.close(closed))
  expect(await ask(nobody)).toBe(notSent)
  expect(await ask(new URL('http://no-such-host.invalid/'))).toBe(notSent)
})

test("Node's own patience with a request is ours to set", async () => {
  const silent = await listen(createServer(() => {}))
  const patient = createPatience(100)(fetch)
  // `createPatience` has its dispatcher only after a first request of its own; waiting for a later
  // one gives it time.
  await fetch('data:,')
  // Without a limit of our own it would be 300 s, far longer than a test may take.
  expect(await ask(silent, patient)).toBe(noAnswer)
})

test('behind a proxy all goes through it, with any patience, except back to this computer', async () => {
  const asked: string[] = []
  const target = await listen(createServer((request, response) => void response.end(request.headers.host)))
  const proxy = createServer().on('connect', (request, socket) => {
    asked.push(request.url!)
    socket.write('HTTP/1.1 200 OK\r\n\r\n')
    // Whatever address was asked for, the tunnel leads to `target`, which answers with the Host
    // header. So even `outside.invalid` gets an answer.
    socket.pipe(connect(Number(target.port), '127.0.0.1')).pipe(socket)
  })
  const { host } = await listen(proxy)
  await heedProxy({ HTTP_PROXY: host, HTTPS_PROXY: 'nonsense://' })
  const patient = createPatience()(fetch)
  await fetch('data:,')
  for (const get of [fetch, patient]) {
    for (const url of [new URL('http://outside.invalid/'), target]) {
      expect(await ask(url, get)).toEqual({ status: 200, body: url.host })
    }
  }
  // One for `fetch` and one for `patient`; the requests to `target` went directly.
  expect(asked).toEqual(['outside.invalid:80', 'outside.invalid:80'])
})
