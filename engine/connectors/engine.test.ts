import { once } from 'node:events'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { createEngines } from '#engine/testing/engines.ts'
import { type Service, startService } from './testing/service.ts'

let engines: Awaited<ReturnType<typeof createEngines>>
let service: Service
beforeAll(async () => {
  engines = await createEngines('engine/start/engine.ts')
  service = await startService()
})
afterAll(async () => {
  await engines.end()
  await service.end()
})

it('signs in with a command of its own, of which a running Engine hears', async () => {
  const environment = { HOME: engines.folder, RIDAVUZ_SECRET_BACKEND: 'file' }
  const { ask } = await engines.start(environment)
  const list = async () => (await ask<{ servers: object[] }>('GET', '/v1/apps/mcp/servers')).body.servers
  const crm = { name: 'crm', enabled: true, url: service.url }
  await ask('POST', '/v1/apps/mcp/servers', crm, { 'if-match': '"mcp-v1-absent"' })
  await ask('POST', '/v1/apps/mcp/servers/crm/reconnect', {})
  expect(await list()).toMatchObject([{ name: 'crm', auth_required: true }])

  const login = engines.launch(['mcp', 'login', 'crm'], environment)
  const ended = once(login, 'exit')
  const said = text(login.stdout)
  login.stdout.on('data', (chunk) => {
    const [, link] = /Authorize\s`crm`\sby opening this URL in your browser:\s(\S+)\s/.exec(String(chunk)) ?? []
    if (link) void fetch(link)
  })
  expect([...(await ended), await said]).toEqual([0, null, expect.stringContaining('Authorize `crm`')])
  expect((await ask('POST', '/v1/config/reload', {})).status).toBe(200)
  await expect.poll(list).toMatchObject([{ name: 'crm', auth_required: false, connected: true }])

  const stranger = engines.launch(['mcp', 'login', 'nobody'], environment)
  expect(await once(stranger, 'exit')).toEqual([1, null])
})
