import { once } from 'node:events'
import { type IncomingMessage, request } from 'node:http'
import { expect, it, onTestFinished } from 'vitest'
import { engineLines } from '#core/engine/table.ts'
import { engineRoutes } from '#core/routes/engine.ts'
import { createEngines, token } from '#engine/testing/engines.ts'

/** Pages ask for these already, and are quiet about having no answer. */
const unbuilt = [
  'POST /v1/threads/{id}/commands',
  'POST /v1/threads/{id}/members',
  'GET /v1/agents/external/quota',
  'POST /v1/threads/{id}/vive-dizevi/approve',
  'POST /v1/providers/{kind}/connect',
  'GET /v1/providers/{kind}/connect/{attempt}',
  'DELETE /v1/providers/{kind}/connect/{attempt}',
  'GET /v1/sessions/summary',
]

it('answers all that pages ask for, but for what is known to be missing', async () => {
  const engines = await createEngines('engine/start/engine.ts')
  onTestFinished(engines.end)
  const engine = await engines.start()
  const headers = { authorization: `Bearer ${token}`, 'content-length': 1 }
  /** What has a route is refused for its broken body, before anything happens. */
  async function isAnswered(method: string, path: string) {
    const asked = request(new URL(path.replaceAll(/\{\w+\}/g, 'x'), engine.url), { method, headers }).end('{')
    const [answer] = (await once(asked, 'response')) as [IncomingMessage]
    answer.resume()
    return answer.statusCode !== 404
  }
  const missing: string[] = []
  for (const line of Object.keys(engineLines)) {
    const [method, path] = line.split(' ') as [string, string]
    if (!(await isAnswered(method, path))) missing.push(line)
  }
  expect(missing).toEqual(unbuilt)
  const built: string[] = []
  for (const [path, methods] of Object.entries(engineRoutes)) {
    for (const method of methods.split(' ')) if (await isAnswered(method, path)) built.push(`${method} ${path}`)
  }
  // The host alone asks for it.
  expect(built).toEqual(['GET /v1/apps/plugins/{id}/ui'])
})
