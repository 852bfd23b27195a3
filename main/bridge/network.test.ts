import { createServer, type Server } from 'node:http'
import { expect, onTestFinished, test } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { exchange, noAnswer, notSent } from './exchange.ts'
import { createPatience } from './network.ts'

async function listen(server: Server) {
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return new URL(`http://127.0.0.1:${(server.address() as { port: number }).port}/`)
}

const ask = (url: URL, given: typeof fetch = fetch) =>
  exchange(
    { url, method: 'GET', headers: {}, fetch: given, endsAt: Date.now() + 10_000 },
    { clock: systemClock, failed: () => {} },
  )

test('only what surely left nobody is called not sent', async () => {
  const broken = await listen(createServer((request) => void request.socket.destroy()))
  expect(await ask(broken)).toBe(noAnswer)

  const elsewhere = await listen(createServer((_, response) => void response.writeHead(307, { location: '/' }).end()))
  expect(await ask(elsewhere)).toBe(noAnswer)

  const gone = createServer()
  const nobody = await listen(gone)
  await new Promise((closed) => gone.close(closed))
  expect(await ask(nobody)).toBe(notSent)
  expect(await ask(new URL('http://no-such-host.invalid/'))).toBe(notSent)
})

test("Node's own patience with a request is ours to set", async () => {
  const silent = await listen(createServer(() => {}))
  const patient = createPatience(100)(fetch)
  await fetch('data:,')
  const began = Date.now()
  // Without a limit of our own it would be 300 s.
  expect(await ask(silent, patient)).toBe(noAnswer)
  expect(Date.now() - began).toBeLessThan(5_000)
})
