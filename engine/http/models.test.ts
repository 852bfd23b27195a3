import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest'
import { createEngines, type TestEngine } from '#engine/testing/engines.ts'
import { startModelList } from '#engine/testing/modelList.ts'

let engines: Awaited<ReturnType<typeof createEngines>>
let one: TestEngine
let two: TestEngine
beforeAll(async () => {
  engines = await createEngines()
  ;[one, two] = await Promise.all([engines.start(), engines.start()])
})
afterAll(() => engines.end())

const setUp = (text: string) => writeFileSync(join(engines.folder, 'config.toml'), text)

async function service(given: Parameters<typeof startModelList>[0] = {}) {
  const list = await startModelList(given)
  onTestFinished(list.end)
  return list
}

interface Listed {
  id: string
  credentialState: string
  default_model?: string
  has_model_catalog: boolean
  lastCheck?: object
}
const providers = async (engine: TestEngine) =>
  (await engine.ask<{ current?: string; providers: Listed[] }>('GET', '/v1/providers')).body
const entry = async (engine: TestEngine, id: string) => (await providers(engine)).providers.find((one) => one.id === id)
const models = async (engine: TestEngine, id: string, query = '') =>
  (await engine.ask<{ models: { id: string }[]; nextCursor?: string }>('GET', `/v1/providers/${id}/models${query}`))
    .body

it('has nobody who thinks until somebody is chosen or named', async () => {
  setUp('')
  expect((await providers(one)).current).toBeUndefined()
  expect((await one.ask('GET', '/v1/config')).body).toMatchObject({ model_available: false })
  expect(await entry(one, 'echo')).toMatchObject({ credentialState: 'no_auth', has_model_catalog: false })
  const thread = await one.createThread()
  expect((await one.run(thread, 'say hello')).at(-1)?.payload).toMatchObject({
    turn: { status: 'failed', error: expect.stringContaining('No model is connected yet') },
  })

  await one.ask('POST', '/v1/providers/echo/switch', {})
  expect((await two.ask('GET', '/v1/config')).body).toMatchObject({ provider: 'echo', model: 'echo-1' })
  expect(await entry(two, 'echo')).toMatchObject({ has_model_catalog: true })
  expect(JSON.stringify(await two.run(thread, 'say hello'))).toContain('hello')

  // Whoever then writes another name into the settings file means it.
  setUp('provider = "openai"\nmodel = "big"')
  expect((await two.ask('GET', '/v1/config')).body).toMatchObject({ provider: 'openai', model_available: false })
})

it('takes a key only once its provider does, and all Engines have it at once', async () => {
  const { address, now, heard } = await service({ key: 'right-key-of-mine' })
  setUp(`[providers.mine]\nname = "Mine"\naddress = "${address}"\nneeds_key = true`)
  const key = (method: string, path: string, body?: object) =>
    one.ask<{ error?: { code: string } }>(method, `/v1/providers/mine/key${path}`, body)

  expect(await entry(two, 'mine')).toMatchObject({ credentialState: 'missing' })
  for (const path of ['/check', '']) {
    const refused = await key(path ? 'POST' : 'PUT', path, { key: 'wrong-key-of-mine', scope: 'durable' })
    expect([refused.status, JSON.stringify(refused.body)]).toEqual([422, expect.not.stringContaining('wrong-key')])
  }
  expect(await entry(two, 'mine')).toMatchObject({ credentialState: 'missing' })

  expect((await key('POST', '/check', { key: ' right-key-of-mine ' })).status).toBe(200)
  const asked = heard.length
  expect((await key('PUT', '', { key: 'right-key-of-mine', scope: 'durable' })).status).toBe(200)
  expect(await entry(two, 'mine')).toMatchObject({ credentialState: 'configured', credentialSource: 'secret_store' })
  expect((await models(two, 'mine')).models.map(({ id }) => id)).toEqual(['small', 'large'])
  // What was asked once is known to all.
  expect(heard).toHaveLength(asked)

  expect((await two.ask('POST', '/v1/providers/mine/switch', { model: 'missing' })).status).toBe(422)
  expect((await two.ask('POST', '/v1/providers/mine/switch', { model: 'large' })).status).toBe(200)
  expect((await one.ask('GET', '/v1/config')).body).toMatchObject({
    provider: 'mine',
    model: 'large',
    model_available: true,
  })

  now.models = ['small', 'huge']
  await one.ask('POST', '/v1/providers/mine/models/refresh')
  expect((await models(two, 'mine')).models.map(({ id }) => id)).toEqual(['small', 'huge'])

  expect((await key('DELETE', '')).status).toBe(200)
  expect(await entry(two, 'mine')).toMatchObject({ credentialState: 'missing' })
})

it('gives a key to no address but the one that it was saved for', async () => {
  const [mine, other] = [await service({ key: 'a-key-for-mine' }), await service()]
  setUp(`[providers.openai]\naddress = "${mine.address}"`)
  await one.ask('PUT', '/v1/providers/openai/key', { key: 'a-key-for-mine', scope: 'durable' })
  expect(await entry(one, 'openai')).toMatchObject({ credentialState: 'configured' })

  setUp(`[providers.openai]\naddress = "${other.address}"`)
  expect(await entry(one, 'openai')).toMatchObject({ credentialState: 'missing' })
  expect(await models(one, 'openai')).toMatchObject({ models: [] })
  await one.ask('POST', '/v1/providers/openai/models/refresh')
  expect(other.heard).toEqual([])
})

it('finds a server of the person’s own while it runs', async () => {
  const server = await startModelList({ models: ['local'] })
  setUp(`[providers.here]\naddress = "${server.address}"`)
  const refresh = async () => (await one.ask('POST', '/v1/providers/here/models/refresh')).body
  expect(await refresh()).toMatchObject({ model_count: 1 })
  const there = await entry(two, 'here')
  expect(there).toMatchObject({ credentialState: 'local', has_model_catalog: true })
  // Else pages take it for locked, and nobody could pick it.
  expect(there).not.toMatchObject({ credentialWritable: false })
  server.end()
  expect(await refresh()).toMatchObject({ outcome: 'failed', error: expect.any(String) })
  expect(await entry(two, 'here')).toMatchObject({ has_model_catalog: false })
})

it('lets a conversation keep the model that it began with', async () => {
  const { address } = await service()
  setUp(`provider = "here"\nmodel = "small"\n[providers.here]\naddress = "${address}"`)
  const talk = async (thread: string) => {
    await one.run(thread, 'say hello')
    return (await two.snapshot(thread)).thread
  }
  const old = await one.createThread()
  expect(await talk(old)).toMatchObject({ model: 'small', model_provider: 'here' })
  await two.ask('POST', '/v1/providers/here/switch', { model: 'large' })
  expect(await talk(old)).toMatchObject({ model: 'small' })
  expect(await talk(await one.createThread())).toMatchObject({ model: 'large' })
})

it('lists many models in pages, and finds one among them', async () => {
  const { address } = await service({ models: Array.from({ length: 300 }, (_, n) => `model-${n}`) })
  setUp(`[providers.many]\naddress = "${address}"`)
  const first = await models(one, 'many', '?limit=250')
  const rest = await models(one, 'many', `?limit=250&cursor=${first.nextCursor}`)
  expect([first.models.length, rest.models.length, rest.nextCursor]).toEqual([250, 50, undefined])
  // Whoever names the way to a model must be able to begin a conversation by it: else pages refuse to.
  const { body } = await one.ask<{ capabilities: object }>('GET', '/v1/runtime/info')
  expect('route' in first.models[0]!).toBe('exact_route_thread_create' in body.capabilities)
  expect((await models(one, 'many', '?filter=MODEL-299')).models).toMatchObject([
    { id: 'model-299', reasoning_effort: 'unsupported', facts: { pricing: { input_per_million: 0 } } },
  ])
})

it('lets the person choose a provider’s models for workers, once at a time and for that very provider', async () => {
  const [mine, other] = [await service(), await service()]
  setUp(`[providers.pooled]\naddress = "${mine.address}"`)
  const way = '/v1/providers/pooled/worker-model-pool'
  const bindingNow = async () => {
    const { body } = await one.ask<{ binding_id: string; models: { route: { selection: { binding_id: string } } }[] }>(
      ...(['GET', '/v1/providers/pooled/models?model_provider_id=pooled'] as const),
    )
    expect(body).toMatchObject({ inventory_status: { state: 'fresh' }, model_provider_id: 'pooled' })
    expect(body.models.map(({ route }) => route.selection.binding_id)).toEqual([body.binding_id, body.binding_id])
    return body.binding_id
  }
  const binding_id = await bindingNow()
  const choose = async (engine: TestEngine, models: string[], expected_revision: number, binding = binding_id) => {
    const mode = models.length ? 'selected' : 'none'
    const given = { mode, models, expected_revision, binding_id: binding }
    const { status, body } = await engine.ask<{ error?: { code: string } }>('PUT', way, given)
    return body.error?.code ?? status
  }
  expect((await one.ask('GET', way)).body).toBeNull()
  expect(await choose(one, ['small'], 0)).toBe(200)
  expect(await choose(two, [], 0)).toBe('worker_pool_revision_conflict')
  expect(await choose(two, ['gone'], 1)).toBe('provider_inventory_changed')
  const chosen = { mode: 'selected', models: ['small'], revision: 1 }
  expect((await two.ask('GET', way)).body).toEqual({ ...chosen, needs_reselection: false })

  setUp(`[providers.pooled]\naddress = "${other.address}"`)
  expect((await two.ask('GET', way)).body).toEqual({ ...chosen, needs_reselection: true })
  expect(await choose(one, ['large'], 1)).toBe('provider_binding_changed')
  expect(await choose(one, ['large'], 1, await bindingNow())).toBe(200)
})
