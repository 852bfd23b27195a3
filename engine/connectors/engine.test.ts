import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest'
import { createEngines } from '#engine/testing/engines.ts'
import { type Service, startService } from './testing/service.ts'
import { toolProgram } from './testing/world.ts'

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

it('ends what a server has started far away from itself, when the Engine ends', async () => {
  // Not where the Engine works: there it would run in the sandbox.
  const home = mkdtempSync(join(tmpdir(), 'ridavuz-home-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  const { ask, stop } = await engines.start({ HOME: home, RIDAVUZ_SECRET_BACKEND: 'file' })
  const noted = join(home, 'away')
  const line = `setsid sleep 600 & echo $! > ${noted}; exec "$0" "$@"`
  const { revision } = (await ask<{ revision: string }>('GET', '/v1/apps/mcp/servers')).body
  const driver = { name: 'driver', enabled: true, command: 'sh', args: ['-c', line, process.execPath, toolProgram] }
  await ask('POST', '/v1/apps/mcp/servers', driver, { 'if-match': `"${revision}"` })
  await ask('POST', '/v1/apps/mcp/servers/driver/reconnect', {})
  const away = readFileSync(noted, 'utf8').trim()
  const runs = () => {
    try {
      return readFileSync(`/proc/${away}/cmdline`, 'utf8')
    } catch {
      return ''
    }
  }
  expect(runs()).toContain('sleep')
  await stop()
  await expect.poll(runs, { timeout: 10_000 }).toBe('')
})
