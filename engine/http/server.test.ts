/*
 * Asks a real Engine server over loopback and checks two things: the bytes of a file answer arrive
 * unchanged under their own type, and an address that cannot be parsed is refused without a line
 * in the log. `start` gives each test its own server on a free port and closes it when that test
 * finishes.
 */
import { once } from 'node:events'
import { get, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json, text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import type { Route } from './route.ts'
import { createEngineServer } from './server.ts'

const headers = { authorization: 'Bearer key' }

const file: Route = {
  ...{ method: 'GET', path: '/files/{path...}' },
  // The bytes are the matched path itself, so the answer shows what reached `params`:
  // `/files/a/b%20c.css` comes back as `a/b c.css`.
  handle: ({ params }) => ({ status: 200, file: { type: 'text/css', bytes: Buffer.from(params.path!) } }),
}

async function start() {
  const log: string[] = []
  const server = createEngineServer({
    routes: [file],
    token: 'key',
    closing: new AbortController().signal,
    log: (line) => void log.push(line),
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close().closeAllConnections())
  const { port } = server.address() as AddressInfo
  async function ask(path: string) {
    const [answer] = await once(get({ port, path, headers }), 'response')
    return [(answer as IncomingMessage).statusCode, await json(answer as IncomingMessage)]
  }
  return { ask, log, port }
}

test('a file goes out as it is, whatever lies on the way to it', async () => {
  const { port } = await start()
  const [answer] = await once(get({ port, path: '/files/a/b%20c.css', headers }), 'response')
  expect([answer.headers['content-type'], await text(answer)]).toEqual(['text/css', 'a/b c.css'])
  const [missing] = await once(get({ port, path: '/files', headers }), 'response')
  expect([missing.statusCode, await json(missing)]).toMatchObject([404, { error: { code: 'not_found' } }])
})

test('what is no address is refused, and nothing of it gets into the log', async () => {
  const { ask, log } = await start()
  // Neither can be parsed, `//` because its host is empty, so the 400 comes before token and route
  // are looked at.
  for (const path of ['//', 'http://[']) expect(await ask(path)).toMatchObject([400, {}])
  expect(log).toEqual([])
})
