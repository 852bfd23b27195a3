/*
 * Runs the model code against an Engine made of a table of answers, from reading the pages of one
 * list up to the whole catalog, the defaults, the sets for agents and the refreshes. `engineWith`
 * also writes down what was asked, so that several tests can check which requests were spared. Its
 * table can be changed between two calls, which is how a provider comes to fail or recover. The
 * builders `route`, `inventory`, `provider` and `row` give a valid answer, and a case overrides
 * just the part it is about.
 */
import { describe, expect, test } from 'vitest'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { createTestClock } from '#core/clock.ts'
import { loadModelCatalog, loadModelDefaults } from './catalog.ts'
import { catalogProviderName, splitDateSuffix } from './names.ts'
import { agentOrder, aggregatorModelOrder, providerOrder } from './order.ts'
import { fetchModelPages } from './pages.ts'
import { effortLevelsOf, type ModelCatalog } from './records.ts'
import { createModelRefreshes } from './refresh.ts'
import { loadRoutableModelSets } from './routable.ts'
import { isDefaultModelUsable, isModelUsable, isTextModel } from './usable.ts'

type Body = Record<string, unknown>

/** An Engine that answers what its table says: a body, a list of bodies for one after the other, or 404. */
function engineWith(routes: Record<string, Body | Body[] | (() => Promise<Body>)>) {
  // Tests empty this array by its length and go on using it, so it has to stay the same object.
  const asked: string[] = []
  const request = async ({ method, path }: RequestEnvelope): Promise<RequestResult> => {
    asked.push(`${method} ${path}`)
    // The query is cut off before the look-up, so all pages of a list share one entry, and a
    // forced refresh finds the same answer as a plain one.
    const answer = routes[path.split('?')[0]!]
    // An array is used up by `shift`: each request takes the next page, and once none is left the
    // answer is 404.
    const body = typeof answer === 'function' ? await answer() : Array.isArray(answer) ? answer.shift() : answer
    return body ? { status: 200, body } : { status: 404, body: null }
  }
  return { request, asked, routes }
}

/**
 * `more` comes last and replaces whole fields: a `selection` given there has to name both its ids
 * again.
 */
const route = (model: string, more: Body = {}) => ({
  ...{ selection: { route_id: 'r1', binding_id: 'b1' }, model, evidence: 'advertised', readiness: 'ready' },
  ...more,
})
/**
 * Spread into a page, these fields make it part of an inventory instead of a plain list. Each page
 * of one list has to carry them, with the same revision.
 */
const inventory = {
  inventory_revision: '1',
  binding_id: 'b1',
  inventory_status: { state: 'fresh' },
  discovery_supported: true,
}
const models = (...ids: string[]) => ids.map((id) => ({ id }))
/**
 * Rows of an inventory need a route; the plain ones from `models` have none. Mixing the two is
 * what several cases below are about.
 */
const routed = (...ids: string[]) => ids.map((id) => ({ id, route: route(id) }))

describe('A list of models is read whole, or not at all', () => {
  // Turns success and failure alike into a text, the ids or the message of the error, so that one
  // table can hold both. Only a case whose first page names a provider is read strictly.
  const listOf = (...pages: Body[]) =>
    fetchModelPages(
      engineWith({ '/v1/providers/otter/models': pages }),
      { kind: 'otter' },
      { strict: pages[0]?.provider !== undefined },
    )
      .then(({ rows }) => rows.map(({ id }) => id).join(' '))
      .catch((error: Error) => error.message)
  // Every full page has the same 250 ids, m0 to m249. The cursor alone tells them apart.
  const full = (nextCursor?: string) => ({
    models: models(...Array.from({ length: 250 }, (_, n) => `m${n}`)),
    nextCursor,
  })

  // The failures go from coarse to fine: no answer, rows that can't be read, another provider's
  // list, pages that don't come to an end, and inventories that lack their fields or change on the
  // way. Three pages with the cursor '2' stand for a list that goes in circles; 41 full pages
  // would make 10,250 models and are refused for their number.
  test.each<[told: string, pages: Body[]]>([
    ['a b c', [{ models: models('a', 'b'), nextCursor: '2' }, { models: models('c') }]],
    [
      'a b',
      [
        { ...inventory, models: routed('a'), nextCursor: '2' },
        { ...inventory, models: routed('b') },
      ],
    ],
    ['model_catalog_unavailable', []],
    ['model_catalog_invalid', [{ models: [{ id: '' }] }]],
    ['model_catalog_invalid', [{ models: [{ id: 'a', route: {} }] }]],
    ['model_provider_changed', [{ provider: 'seal', models: [] }]],
    ['model_catalog_incomplete', [{ models: [], nextCursor: '2' }]],
    ['model_catalog_incomplete', [1, 2, 3].map(() => ({ models: models('a'), nextCursor: '2' }))],
    ['model_catalog_incomplete', Array.from({ length: 41 }, (_, n) => full(`${n}`))],
    ['model_inventory_incomplete', [{ models: routed('a') }]],
    ['model_inventory_incomplete', [{ ...inventory, models: routed('a'), nextCursor: '2' }, { models: models('b') }]],
    ['model_inventory_changed', [{ ...inventory, models: [...routed('a'), ...models('b')] }]],
    ['model_inventory_changed', [{ ...inventory, inventory_status: undefined, models: [] }]],
    [
      'model_inventory_changed',
      [
        { models: models('a'), nextCursor: '2' },
        { ...inventory, models: routed('b') },
      ],
    ],
    [
      'model_inventory_changed',
      [
        { ...inventory, models: routed('a'), nextCursor: '2' },
        { ...inventory, inventory_revision: '2', models: routed('b') },
      ],
    ],
  ])('%s', async (told, pages) => expect(await listOf(...pages)).toBe(told))

  test('of 10,000 models at most', async () => {
    // 40 pages of 250 reach the limit exactly, and the last has no cursor. As the ids repeat from
    // page to page, the count also shows that reading pages doesn't remove duplicates; the catalog
    // does that later.
    const pages = Array.from({ length: 40 }, (_, n) => full(n < 39 ? `${n}` : undefined))
    expect((await listOf(...pages)).split(' ')).toHaveLength(10_000)
  })
})

/**
 * Usable and with a list, so it lands in the first group unless `more` says otherwise.
 */
const provider = (id: string, more: Body = {}) => ({
  id,
  credentialState: 'configured',
  has_model_catalog: true,
  ...more,
})
const idsOf = ({ models }: ModelCatalog) => models.map(({ id }) => id).join(' ')

describe('The catalog', () => {
  // Of the rows called 'openai', the second repeats the key of the first and is dropped, while the
  // third has a route of its own and is kept. 'seal' lacks a key and can't be given one here;
  // 'openai-codex' is left out although its credential is writable, since it takes no key.
  test('sorts providers by what can be done with them', async () => {
    const engine = engineWith({
      '/v1/providers': {
        current: 'openai',
        providers: [
          provider('openai', { display_name: 'OpenAI (custom)', default_model: '' }),
          provider('openai'),
          provider('openai', { model_provider_id: 'own', display_name: '(Custom)', has_model_catalog: null }),
          provider('old', { display_name: 'Old (Legacy alias)' }),
          provider('otter', { credentialState: 'missing', credentialWritable: true }),
          provider('seal', { credentialState: 'missing' }),
          provider('openai-codex', { credentialState: 'missing', credentialWritable: true }),
        ],
      },
      '/v1/providers/openai/models': { models: models('a') },
    })
    const catalog = await loadModelCatalog(engine)
    const names = [catalog.providers, catalog.unlisted, catalog.missingKey].map((group) =>
      group.map(({ name }) => name),
    )
    // 'OpenAI (custom)' gets the name known for its id. From '(Custom)' nothing is left without
    // the suffix, so the route 'own' has to serve as the name.
    expect(names).toEqual([['OpenAI API'], ['own'], ['otter']])
    // The unlisted provider makes no failure, and models come only from the one that promised a
    // list.
    expect(catalog).toMatchObject({ activeProvider: 'openai openai', failed: false })
    expect(idsOf(catalog)).toBe('a')
    // Nothing changed: no list is read again.
    engine.asked.length = 0
    // `toBe` asks for the very same object, not for an equal one: the list of providers is read to
    // compare revisions, and nothing after it.
    expect(await loadModelCatalog(engine, catalog, true)).toBe(catalog)
    expect(engine.asked).toEqual(['GET /v1/providers'])
  })

  test('keeps what it knew of a list that can’t be read, and says so', async () => {
    const path = '/v1/providers/otter/models'
    const engine = engineWith({
      '/v1/providers': { providers: [provider('otter')] },
      [path]: { ...inventory, models: routed('a', 'b') },
    })
    const whole = await loadModelCatalog(engine)
    expect([idsOf(whole), whole.failed, whole.inventories.get('otter otter')?.status]).toEqual(['a b', false, 'fresh'])
    // No answer at all, and a plain list where there was an inventory, have to end the same way.
    // What remains is the inventory with the status 'failed'; its models are no longer offered.
    for (const answer of [undefined, { models: models('a') }]) {
      Object.assign(engine.routes, { [path]: answer })
      // Starts from `whole` both times, so the second round doesn't build on what the first has
      // left.
      const less = await loadModelCatalog(engine, whole)
      expect([idsOf(less), less.failed, less.inventories.get('otter otter')?.status]).toEqual(['', true, 'failed'])
    }
    await expect(loadModelCatalog(engineWith({}))).rejects.toThrow('provider_catalog_unavailable')
  })

  test('tells of a model what is known, and no more', async () => {
    // Each field tries one rule: the date at the end of the name goes because it matches the day
    // of the update, an input price of 0 is kept, and modalities that can't be read don't shut the
    // model out.
    const facts = {
      name: ' Otter 3 20260131 ',
      upstream_last_updated: '2026-01-31T00:00',
      effective_context: { tokens: 1000, source: 'provider' },
      capabilities: { native_tool_calls: 'supported' },
      pricing: { currency: 'USD', input_per_million: 0 },
      modalities: 7,
    }
    const painter = { id: 'painter', facts: { modalities: { output: ['image'] } } }
    // A size that is only a fallback, and a price without a currency: both have to come out as
    // null.
    const guess = { effective_context: { tokens: 9, source: 'fallback' }, pricing: { input_per_million: 1 } }
    // The efforts are told in mixed case and with an unknown one, and come back as 'low' and
    // 'high', in our order.
    const rows = [painter, { id: 'o3', facts, reasoning_effort_levels: ['HIGH', 'low', 'x'], image_input: 'supported' }]
    const engine = engineWith({
      '/v1/providers': { providers: [provider('otter')] },
      '/v1/providers/otter/models': {
        models: [...rows, { id: 'o3' }, { id: 'plain', facts: guess, image_input: 'no' }, { id: 'x' }],
      },
    })
    const { models, byKey } = await loadModelCatalog(engine)
    // The painter is at position 0 and the second 'o3' at 2; both are left out, yet the others
    // keep the orders 1 and 3. For images, 'no' gives false, while a row that says nothing gives
    // null.
    expect(models).toMatchObject([
      {
        ...{ id: 'o3', name: 'Otter 3', snapshot: '2026-01-31', context: 1000, tools: true, images: true, order: 1 },
        ...{ levels: ['low', 'high'], price: { currency: 'USD', input: 0, output: null } },
      },
      { id: 'plain', name: 'plain', context: null, tools: false, images: false, price: null, order: 3 },
      { id: 'x', images: null },
    ])
    // Key and list lead to the same object. The key is made of the provider's kind, its route,
    // here the kind again, and the id.
    expect(byKey.get('otter otter o3')).toBe(models[0])
  })

  test('begins with the Engine’s own model, if it is there', async () => {
    const config = { model: 'o3', reasoning_effort: 'low' }
    // Kind and route differ here, so the test would notice if one were taken for the other.
    const providers = { current: 'otter', current_provider_id: 'own', providers: [] }
    const defaults = (config: Body) =>
      loadModelDefaults(engineWith({ '/v1/config': config, '/v1/providers': providers }))
    expect(await defaults(config)).toMatchObject({
      model: 'o3',
      effort: 'low',
      activeKind: 'otter',
      activeRoute: 'own',
    })
    expect(await defaults({ ...config, model_available: false })).toMatchObject({ model: null, effort: 'low' })
    // An Engine that refuses every request leads to nulls, not to an error: a new conversation can
    // begin without defaults.
    expect(await loadModelDefaults({ request: () => Promise.reject(new Error('Refused')) })).toMatchObject({
      model: null,
    })
  })
})

// A suffix is taken off only if it is the date of the update, written as 0131, 260131 or 20260131.
// It stays if it names another day, if no date is known, or if nothing would be left of the name.
test.each<[name: string, date: string | null, short: string, snapshot?: string]>([
  ['otter-0131', '2026-01-31', 'otter', '2026-01-31'],
  ['Otter 260131', '2026-01-31', 'Otter', '2026-01-31'],
  ['Otter 20260130', '2026-01-31', 'Otter 20260130'],
  ['0131', '2026-01-31', '0131'],
  ['otter-0131', null, 'otter-0131'],
])('%s of %s is called %s', (name, date, short, snapshot) => {
  expect(splitDateSuffix(name, date)).toEqual({ name: short, ...(snapshot && { snapshot }) })
})

test('Two snapshots of one model keep their dates', async () => {
  const dated = (day: string) => ({
    id: day,
    facts: { name: `Otter ${day}`, upstream_last_updated: `2026-01-${day.slice(2)}` },
  })
  const engine = engineWith({
    '/v1/providers': { providers: [provider('otter')] },
    '/v1/providers/otter/models': { models: [dated('0130'), dated('0131')] },
  })
  expect((await loadModelCatalog(engine)).models.map(({ name }) => name)).toEqual(['Otter 0130', 'Otter 0131'])
})

// The known names go by the id: 'otter' may call itself 'OpenAI' and keeps that as it is. The
// suffix '(custom)' goes in any case of letters, and the id steps in when nothing remains.
test.each([
  [{ id: 'gemini', display_name: 'Google Gemini' }, 'Gemini API'],
  [{ id: 'openai-codex', display_name: 'OpenAI Codex (ChatGPT)' }, 'ChatGPT subscription'],
  [{ id: 'otter', display_name: 'OpenAI' }, 'OpenAI'],
  [{ id: 'otter', display_name: ' (CUSTOM) ' }, 'otter'],
])('%j is called %s', (provider, name) => expect(catalogProviderName(provider)).toBe(name))

test('A model can be used unless something speaks against it', () => {
  const usable = (more: Body) => isModelUsable({ route: route('a', more) as never })
  // A saved check that failed for the network says little about the model, so it stays usable
  // here. Agents are stricter: the same readiness keeps a model out of their sets below.
  const failed = { saved_last_check_failed: { category: 'network', message: 'No' } }
  expect([{}, { readiness: failed }, { readiness: 'locked' }, { evidence: 'absent' }].map(usable)).toEqual([
    true,
    true,
    false,
    false,
  ])
  // Models from a plain list have no route; only being marked as unavailable counts against them.
  expect([isModelUsable({}), isModelUsable({ unavailable: true })]).toEqual([true, false])
  expect(isDefaultModelUsable({ id: 'a', provider: { defaultModel: 'a' } } as never)).toBe(true)
  // Unknown modalities count as text, and 'TEXT' is read like 'text'. A model that only puts out
  // images is none.
  expect([null, { input: [], output: ['TEXT'] }, { output: ['image'] }].map(isTextModel)).toEqual([true, true, false])
})

describe('Agents run on models that', () => {
  // Fulfils every condition for agents, so a case that changes one field shows what that field
  // does.
  const row = (id: string, more: Body = {}) => ({
    id,
    type: 'chat',
    capabilities: { tools: { supported: true } },
    route: route(id),
    ...more,
  })
  const setsOf = async (list: Body, more: Body = {}) => {
    const providers = {
      current: 'otter',
      providers: [provider('otter'), provider('seal', { model_provider_id: 's' })],
      ...more,
    }
    // `list` comes after `inventory`, so a case can replace the status. Each page names the
    // provider and the route it belongs to.
    const page = (kind: string, id = kind) => ({ provider: kind, model_provider_id: id, ...inventory, ...list })
    const engine = engineWith({
      '/v1/providers': providers,
      '/v1/providers/otter/models': page('otter'),
      '/v1/providers/seal/models': page('seal', 's'),
    })
    const sets = await loadRoutableModelSets(engine, null, { all: 'providers' in more })
    return sets.map(({ routeId, ids }) => `${routeId}: ${ids.join(' ')}`)
  }

  test('talk, call tools and can be reached', async () => {
    const failed = { saved_last_check_failed: { category: 'network', message: 'No' } }
    const text = { input: ['text'], output: ['text'] }
    // 'good' is there twice and must come out once. 'untyped' gets in by its text modalities,
    // while 'unclear' has neither those nor a type. For 'mute' the row's own word on tools
    // outweighs the facts, and for 'unasked' not knowing isn't enough. 'failed' and 'rumour' fall
    // out by the readiness and the evidence of their routes.
    const rows = [
      row('good'),
      row('good'),
      row('untyped', { type: undefined, facts: { modalities: text } }),
      row('unclear', { type: undefined }),
      row('mute', {
        capabilities: { tools: { supported: false } },
        facts: { capabilities: { native_tool_calls: 'supported' } },
      }),
      row('unasked', { capabilities: null }),
      row('failed', { route: route('failed', { readiness: failed }) }),
      row('rumour', { route: route('rumour', { evidence: 'metadata_only' }) }),
    ]
    expect(await setsOf({ models: rows })).toEqual(['otter: good untyped'])
  })

  test('their provider has just listed, for one binding', async () => {
    // Differs from 'a' in its binding only. The provider then gives no set at all, not even one
    // with 'a'.
    const other = row('b', { route: route('b', { selection: { route_id: 'r1', binding_id: 'b2' } }) })
    expect(await setsOf({ models: [row('a'), other] })).toEqual([])
    // Old lists may do for showing models, but not for sending agents to them.
    expect(await setsOf({ models: [row('a')], inventory_status: { state: 'stale' } })).toEqual([])
    expect(
      await setsOf(
        { models: [row('a')] },
        { providers: [provider('otter'), provider('seal', { model_provider_id: 's' })] },
      ),
    ).toEqual(['otter: a', 's: a'])
    // The second provider now has the route id 'otter', by which the first one goes already.
    // Neither is listed then, although the first one's own answer is the same as above.
    expect(
      await setsOf(
        { models: [row('a')] },
        { providers: [provider('otter'), provider('seal', { model_provider_id: 'otter' })] },
      ),
    ).toEqual([])
  })
})

describe('Lists are refreshed', () => {
  const path = (kind: string) => `/v1/providers/${kind}/models/refresh`
  // Just the fields a refresh needs; the cast stands in for the rest of a provider.
  const of = (kind: string) => ({ key: `${kind} ${kind}`, kind, routeId: null }) as never
  const updated = { outcome: 'updated' }

  test('at most every 15 minutes, but for those that failed', async () => {
    const clock = createTestClock()
    const { refreshProviderModels } = createModelRefreshes(clock)
    const engine = engineWith({ [path('a')]: updated, [path('b')]: { outcome: 'failed' } })
    const refresh = async (force = false) => {
      engine.asked.length = 0
      const { attempted, failed } = await refreshProviderModels(engine, [of('a'), of('b')], force)
      // Cuts the method and the start of the path off: 'POST /v1/providers/' has 19 characters,
      // which leaves 'a/models/refresh'.
      return [attempted, failed.map(({ kind }) => kind).join(), engine.asked.map((asked) => asked.slice(19)).join(' ')]
    }
    // Both are asked the first time. After that 'a' has to wait, while 'b' is asked again on each
    // call because it failed. Force reaches 'a' within its time and adds the query there; 'b'
    // would have been asked anyway and goes without.
    expect(await refresh()).toEqual([true, 'b', 'a/models/refresh b/models/refresh'])
    expect(await refresh()).toEqual([true, 'b', 'b/models/refresh'])
    expect(await refresh(true)).toEqual([true, 'b', 'a/models/refresh?force_catalog=true b/models/refresh'])
    Object.assign(engine.routes, { [path('b')]: updated })
    // This call still asks 'b', which now succeeds. Only the next one finds nothing to do and says
    // so with `attempted: false`.
    await refresh()
    expect(await refresh()).toEqual([false, '', ''])
    // One millisecond more than 15 minutes, on the test clock, so nothing really waits.
    await clock.advance(900_001)
    expect(await refresh()).toEqual([true, '', 'a/models/refresh b/models/refresh'])
  })

  test('no further once the configuration changed', async () => {
    const { refreshProviderModels, resetModelRefreshes } = createModelRefreshes(createTestClock())
    const engine = engineWith({
      // The reset comes while the answer for 'a' is still under way, which is the moment the test
      // is about.
      [path('a')]: async () => {
        resetModelRefreshes()
        return updated
      },
      [path('b')]: updated,
    })
    const refresh = () => refreshProviderModels(engine, [of('a'), of('b')])
    expect(await refresh()).toEqual({ attempted: true, failed: [] })
    // The providers are asked one after the other, so the reset comes in time to spare 'b' its
    // request.
    expect(engine.asked).toHaveLength(1)
    // What was refreshed meanwhile doesn't count.
    expect(await refresh()).toMatchObject({ attempted: true })
  })
})

test('Known names come first, in our order', () => {
  // 'gemini' and 'Google' share a place, in any case of letters. Unknown names get the number
  // after all known ones, here 16 for providers and 10 for agents.
  expect([providerOrder('gemini'), providerOrder('Google'), providerOrder('otter')]).toEqual([1, 1, 16])
  expect([agentOrder('CODEX'), agentOrder('otter')]).toEqual([0, 10])
  // The maker in front of the slash counts only with a provider that passes on the models of
  // others. For 'openai' itself the same id is placed like an unknown one.
  expect([aggregatorModelOrder('openrouter', 'OpenAI/GPT-5'), aggregatorModelOrder('openai', 'openai/gpt-5')]).toEqual([
    1, 15,
  ])
  // 'none' is no level to choose and is dropped; the rest is put in our order, whatever order it
  // was told in.
  expect(effortLevelsOf(['Max', 'none', 'auto'])).toEqual(['auto', 'max'])
})
