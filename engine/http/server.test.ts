import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { createEngineServer } from './server.ts'

test('only the missing interface of a plugin is answered without a refusal', async () => {
  const server = createEngineServer({ routes: [], token: 'key', closing: new AbortController().signal, log: () => {} })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close().closeAllConnections())
  const ask = async (path: string) => {
    const { port } = server.address() as AddressInfo
    const answer = await fetch(`http://127.0.0.1:${port}${path}`, { headers: { authorization: 'Bearer key' } })
    return [answer.status, await answer.json()]
  }
  expect(await ask('/v1/apps/plugins/notes/ui?slot=panel')).toEqual([404, {}])
  expect(await ask('/v1/apps/plugins/notes')).toEqual([404, { error: expect.objectContaining({ code: 'not_found' }) }])
})
