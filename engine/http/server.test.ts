import { once } from 'node:events'
import { get, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { createEngineServer } from './server.ts'

async function start() {
  const log: string[] = []
  const server = createEngineServer({
    routes: [],
    token: 'key',
    closing: new AbortController().signal,
    log: (line) => void log.push(line),
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close().closeAllConnections())
  const { port } = server.address() as AddressInfo
  async function ask(path: string) {
    const [answer] = await once(get({ port, path, headers: { authorization: 'Bearer key' } }), 'response')
    return [(answer as IncomingMessage).statusCode, await json(answer as IncomingMessage)]
  }
  return { ask, log }
}

test('only the missing interface of a plugin is answered without a refusal', async () => {
  const { ask } = await start()
  expect(await ask('/v1/apps/plugins/notes/ui?slot=panel')).toEqual([404, {}])
  expect(await ask('/v1/apps/plugins/notes')).toEqual([404, { error: expect.objectContaining({ code: 'not_found' }) }])
})

test('what is no address is refused, and nothing of it gets into the log', async () => {
  const { ask, log } = await start()
  for (const path of ['//', 'http://[']) expect(await ask(path)).toMatchObject([400, {}])
  expect(log).toEqual([])
})
