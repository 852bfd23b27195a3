import { afterAll, beforeAll, expect, it } from 'vitest'
import { isEnd } from '#engine/testing/client.ts'
import { createEngines, type TestEngine } from '#engine/testing/engines.ts'

let engines: Awaited<ReturnType<typeof createEngines>>
let engine: TestEngine
beforeAll(async () => {
  engines = await createEngines()
  engine = await engines.start()
})
afterAll(() => engines.end())

const write = (body: object) => engine.ask('POST', '/v1/config', { ...body, persist: true })

async function valuesOf(from: TestEngine) {
  const { body } = await from.ask<{ settings: { key: string; value: string }[] }>('GET', '/v1/settings/schema')
  return Object.fromEntries(body.settings.map(({ key, value }) => [key, value]))
}

it('begins conversations as the person has set it, in every Engine, and leaves those that exist', async () => {
  const other = await engines.start()
  const before = await other.createThread()
  expect((await write({ key: 'permission_posture', value: 'full-access' })).body).toMatchObject({ persisted: true })
  expect(await valuesOf(other)).toMatchObject({ permission_posture: 'full-access', default_mode: 'agent' })

  const said = async (thread: string) => JSON.stringify(await other.run(thread, 'approve build'))
  expect(await said(await other.createThread())).toContain('ran build')
  await other.run(before, 'approve build', 'approval.required')
  await other.run(await other.createThread({ permission_posture: 'ask' }), 'approve build', 'approval.required')

  await write({ key: 'reasoning_effort', value: 'high' })
  const effort = async (thread: string) => (await other.snapshot(thread)).thread.reasoning_effort
  expect([await effort(before), await effort(await other.createThread())]).toEqual([undefined, 'high'])
  await write({ key: 'reasoning_effort', reset_if_value: 'high' })

  await write({ key: 'default_mode', value: 'plan' })
  expect(await said(await other.createThread())).toContain('is not available in Plan mode')

  expect((await write({ key: 'default_mode', reset_if_value: 'agent' })).status).toBe(409)
  expect((await write({ key: 'default_mode', if_unset: 'agent' })).status).toBe(409)
  await write({ key: 'default_mode', reset_if_value: 'plan' })
  await write({ key: 'permission_posture', reset_if_value: 'full-access' })
  expect(await valuesOf(other)).toMatchObject({ permission_posture: 'ask', default_mode: 'agent' })
})

it('is set up once when several Engines are told what to begin with', async () => {
  const all = [engine, await engines.start(), await engines.start()]
  for (let round = 0; round < 8; round++) {
    const tell = (to: TestEngine, at: number) =>
      to.ask('POST', '/v1/config', { key: 'default_mode', if_unset: at ? 'plan' : 'agent', persist: true })
    const said = await Promise.all(all.map(tell))
    expect(said.map(({ status }) => status).sort()).toEqual([200, 409, 409])
    const { body } = said.find(({ status }) => status === 200)!
    expect((await valuesOf(engine)).default_mode).toBe(body.value)
    await write({ key: 'default_mode', reset_if_value: body.value })
  }
})

it('calls the Vuzez by one name in all folders, until that is emptied', async () => {
  const other = await engines.start()
  expect((await write({ key: 'vuzez_name', if_unset: ' Kelp 🐙 ' })).body).toMatchObject({ value: 'Kelp 🐙' })
  expect((await write({ key: 'vuzez_name', if_unset: 'Tide' })).status).toBe(409)
  expect(await valuesOf(other)).toMatchObject({ vuzez_name: 'Kelp 🐙', vuzez_color: '' })
  expect((await write({ key: 'vuzez_name', value: '' })).body).toMatchObject({ persisted: true, value: '' })
  expect((await write({ key: 'vuzez_name', if_unset: 'Tide' })).status).toBe(200)
  await write({ key: 'vuzez_name', value: '' })
})

it.each([
  ['vuzez_name', 'a'.repeat(33)],
  ['vuzez_name', 'one\ntwo'],
  ['vuzez_color', '#12345G'],
  ['permission_posture', 'auto-review'],
  ['default_mode', true],
  ['auto_compact_threshold_percent', '9'],
  ['auto_compact_threshold_percent', '80 '],
  ['../threads', 'ask'],
  ['constructor', 'ask'],
])('refuses to set %s to %s, and says why', async (key, value) => {
  const before = await valuesOf(engine)
  expect((await write({ key, value })).body).toMatchObject({ persisted: false, message: expect.any(String) })
  expect(await valuesOf(engine)).toEqual(before)
})

it('always allows a plain command by its beginning, and says so', async () => {
  const place = { workspace: '/usr/lib' }
  const thread = await engine.createThread(place)
  const asked = (await engine.run(thread, 'approve run node --test a.js', 'approval.required')).at(-1)
  expect(asked?.payload.standing_rule_candidates).toEqual([{ tool: 'exec_shell', command: 'node --test' }])
  const decision = { decision: 'allow', remember: true, remember_scope: 'workspace' }
  await engine.ask('POST', `/v1/approvals/${asked?.payload.approval_id}`, decision)
  await engine.eventsUntil(thread, isEnd, asked?.seq)
  expect((await engine.snapshot(thread)).approval_grants).toMatchObject([{ summary: 'Run node --test *' }])
  const { body } = await engine.ask('GET', `/v1/permissions/rules?thread_id=${thread}`)
  expect(body.rules).toMatchObject([{ command: 'node --test *' }])
  // In another conversation too.
  const next = await engine.createThread(place)
  await engine.run(next, 'approve run node --test b.js')
  expect((await engine.snapshot(next)).items.at(-1)?.detail).toBe('ran run node --test b.js')
  for (const line of ['node --test *', 'node --test b.js; rm b.js', 'node --eval b']) {
    const other = await engine.createThread(place)
    await engine.run(other, `approve run ${line}`, 'approval.required')
  }
})

it('begins only the types of conversation that it lists', async () => {
  expect((await engine.ask('GET', '/v1/modes')).body).toMatchObject({ modes: [{ id: 'standard' }] })
  expect((await engine.ask('POST', '/v1/threads', { agent_preset: 'standard' })).status).toBe(200)
  const refused = await engine.ask('POST', '/v1/threads', { agent_preset: 'creator' })
  expect(refused.body).toMatchObject({ error: { code: 'unknown_mode' } })
})

it.each([
  ['the folder', {}],
  ['the folder of a conversation that works elsewhere', { workspace: '/usr' }],
])('lists what is always allowed in %s, and asks again once that is removed', async (_, place) => {
  const thread = await engine.createThread(place)
  const query = 'workspace' in place ? `?thread_id=${thread}` : ''
  const asked = (await engine.run(thread, 'approve run npm test', 'approval.required')).at(-1)
  expect(asked?.payload.standing_rule_candidates).toMatchObject([{ command: 'npm test', command_exact: true }])
  const decision = { decision: 'allow', remember: true, remember_scope: 'workspace' }
  await engine.ask('POST', `/v1/approvals/${asked?.payload.approval_id}`, decision)
  await engine.eventsUntil(thread, isEnd, asked?.seq)

  const list = async (of = query) =>
    (await engine.ask<{ rules: { removal_token: string }[] }>('GET', `/v1/permissions/rules${of}`)).body.rules
  const rules = await list()
  expect(rules).toMatchObject([{ tool: 'exec_shell', command: 'npm test', action: 'allow' }])
  if (query) expect(await list('')).toEqual([])
  const token = rules[0]?.removal_token
  const remove = () => engine.ask('POST', `/v1/permissions/rules/remove${query}`, { token })
  expect([(await remove()).status, (await remove()).status]).toEqual([200, 404])
  expect(await list()).toEqual([])
  await engine.run(thread, 'approve run npm test', 'approval.required')
})
