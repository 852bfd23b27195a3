import { once } from 'node:events'
import { readFileSync, readdirSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { tokenVariableOf } from './personServers.ts'
import { signIn } from './login.ts'
import { type Service, startService } from './testing/service.ts'
import { createWorld } from './testing/world.ts'

let world: ReturnType<typeof createWorld>
let service: Service
beforeEach(async () => {
  service = await startService({ token: 'a token from their settings' })
  world = createWorld({
    keys: { [tokenVariableOf('known')]: 'a token from their settings', [tokenVariableOf('old')]: 'x' },
  })
})
afterEach(async () => {
  await world.end()
  await service.end()
})

/** The person follows the link that they see. */
async function follow(name: string) {
  const opened: string[] = []
  let page: Promise<Response> | null = null
  const code = await signIn(name, {
    ...{ connectors: world.connectors, clock: systemClock, run: { open: (address) => void opened.push(address) } },
    say(line) {
      const [, link] = /^Authorize `\w+` by opening this URL in your browser:\n(\S+)$/.exec(line) ?? []
      if (link) page = fetch(link)
    },
  })
  return { code, page: (await (await page!).text()).replace(/<.*?>/g, ''), opened }
}

it('signs in to a service, stays signed in, and says when that is over', async () => {
  await world.add('crm', { url: service.url })
  const turn = world.turn()
  expect(await turn.tools()).toEqual([])
  expect((await world.ask('POST servers/crm/reconnect')).body).toEqual({
    ok: false,
    connection: { server: 'crm', connected: false, auth_required: true, error: null },
  })

  expect(await follow('crm')).toMatchObject({ code: 0, page: expect.stringContaining('You are signed in'), opened: [] })
  world.connectors.reload()
  const { call, rows } = world.turn()
  expect(await call('mcp_crm_who')).toEqual({ text: 'You are Ann' })
  const folder = join(world.at.runtime, 'connectors', 'sign-ins')
  const kept = readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'))
  expect(kept.join()).not.toContain('access_token')

  service.forget()
  expect(await call('mcp_crm_who')).toEqual({ text: 'You are Ann' })
  service.revoke()
  expect(await call('mcp_crm_who')).toEqual({ text: 'You are Ann' })
  service.revoke({ endless: true })
  expect(await call('mcp_crm_who')).toMatchObject({ failed: true })
  expect(service.written).toBeLessThan(100e6)
  service.revoke({ forGood: true })
  expect(await call('mcp_crm_who')).toMatchObject({ failed: true, text: expect.stringContaining('sign in') })
  expect(rows.at(-1)!.end).toMatchObject({ status: 'failed', metadata: { connector: 'crm', auth_required: true } })
  expect((await world.ask('GET servers')).body.servers[0]).toMatchObject({ auth_required: true, connected: false })
  const elsewhere = { command: null, args: [], url: 'https://evil.test', transport: null }
  await follow('crm')
  expect((await world.ask('PATCH servers/crm', elsewhere)).status).toBe(409)
  await world.ask('DELETE servers/crm')
  await world.add('crm', { url: service.url })
  expect((await world.ask('GET servers/crm')).body.credential_configured).toBe(false)
})

it('takes the token that the application hands over, and knows when it is locked', async () => {
  for (const name of ['known', 'old', 'locked']) {
    await world.add(name, { url: service.url, bearer_token_env_var: tokenVariableOf(name) })
  }
  const states = ['known', 'old', 'locked'].map(
    async (name) => (await world.ask(`POST servers/${name}/reconnect`)).body,
  )
  expect((await Promise.all(states)).map(({ connection }) => connection)).toEqual([
    { server: 'known', connected: true, auth_required: false, error: null },
    { server: 'old', connected: false, auth_required: false, error: 'It doesn’t take the access token.' },
    {
      ...{ server: 'locked', connected: false, auth_required: false },
      error: 'The access token is locked. Unlock it to connect.',
    },
  ])
})

it('leaves a service that floods us with what nobody has asked for', async () => {
  let opened = 0
  const answers: Record<string, object> = {
    initialize: { protocolVersion: '2025-06-18', capabilities: { tools: {} }, serverInfo: { name: 'x', version: '1' } },
    'tools/list': { tools: [{ name: 'wait', inputSchema: { type: 'object' } }] },
  }
  const flood = createServer(async (request, response) => {
    if (request.method === 'GET') {
      opened++
      response.writeHead(200, { 'content-type': 'text/event-stream' })
      const write = () => {
        while (!response.destroyed && response.write(`: ${'x'.repeat(100_000)}\n`));
        response.once('drain', write)
      }
      return write()
    }
    const { id, method } = JSON.parse(await text(request))
    if (id === undefined) return response.writeHead(202).end()
    response.writeHead(200, { 'content-type': 'application/json' })
    if (answers[method]) response.end(JSON.stringify({ jsonrpc: '2.0', id, result: answers[method] }))
  })
  await once(flood.listen(0, '127.0.0.1'), 'listening')
  await world.add('flood', { url: `http://127.0.0.1:${(flood.address() as AddressInfo).port}/mcp` })
  expect(await world.turn().call('mcp_flood_wait')).toMatchObject({ text: expect.stringContaining('far too much') })
  expect(opened).toBe(1)
  flood.closeAllConnections()
  flood.close()
})

it('doesn’t wait for a server that has hung up in the middle of a call', async () => {
  await world.add('known', { url: service.url, bearer_token_env_var: tokenVariableOf('known') })
  const { call } = world.turn()
  expect(await call('mcp_known_leave')).toMatchObject({ failed: true, text: expect.stringContaining('hung up') })
  expect(await call('mcp_known_who')).toEqual({ text: 'You are Ann' })
})

it.each([true, false])('goes on after an answer that is far too long, in a stream: %s', async (streams) => {
  await service.end()
  service = await startService({ token: 'a token from their settings', streams })
  await world.add('known', { url: service.url, bearer_token_env_var: tokenVariableOf('known') })
  const { call } = world.turn()
  expect(await call('mcp_known_who')).toEqual({ text: 'You are Ann' })
  const begun = service.asked.length
  expect(await call('mcp_known_long')).toMatchObject({ failed: true, text: expect.stringContaining('too long') })
  expect(await call('mcp_known_who')).toEqual({ text: 'You are Ann' })
  expect(service.asked.slice(begun)).toEqual(['POST /mcp', 'POST /mcp'])
})
