/*
 * Checks how the account's providers are loaded and ordered, how they become a catalog, and what
 * is left of a cloud route once it is held against them. The first table runs the loader against a
 * fake host that answers for the account and for the providers. The other tests pass one shared
 * provider row straight to the functions.
 */
import { expect, it } from 'vitest'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import type { CatalogModel } from '#renderer/foundation/models/records.ts'
import { catalogFromPlatformProviders, modelImageSupport } from './platformCatalog.ts'
import {
  type CloudRoute,
  loadPlatformModelProviders,
  type PlatformModelProvider,
  validatePlatformRoute,
} from './platformProviders.ts'

/**
 * Only `own` and `keyless` are expected in the results: a retired provider and one without models
 * drop out.
 */
const providers = [
  { id: 'keyless', credentialKind: 'api_key', models: ['k1'] },
  { id: 'retired', credentialKind: 'api_key', retired: true, models: ['r1'] },
  { id: 'empty', credentialKind: 'api_key' },
  { id: 'own', credentialKind: 'api_key', modelProviderId: 'own-eu', models: ['o1', 'o2', 'o3'], defaultModel: 'o2' },
]
const withKey = { own: { configured: true } }

// A provider with a key comes before the preferred one. The wished model counts only where the
// provider has it: `o3` replaces `o2` for `own`, but `keyless` falls back to its first, `k1`. When
// the account can't be read, the providers are still listed, without a default.
it.each([
  [{ modelKeys: withKey }, 'own keyless', 'o2'],
  [{ modelKeys: withKey, preferences: { defaultModelProvider: 'keyless' } }, 'own keyless', 'o2'],
  [{ modelKeys: withKey, preferences: { runtime: { defaultModel: 'o3' } } }, 'own keyless', 'o3'],
  [{ preferences: { defaultModelProvider: 'keyless', runtime: { defaultModel: 'o3' } } }, 'keyless own', 'k1'],
  [null, 'keyless own', undefined],
])('orders providers and finds the default for %j', async (user, order, model) => {
  const { host } = createFakeHost(({ path }) =>
    path === '/api/me' ? (user ? ok({ user }) : refusal(500)) : ok({ providers }),
  )
  const { rows, defaultRoute, failed } = await loadPlatformModelProviders(host, 'ada')
  expect([rows.map(({ id }) => id).join(' '), defaultRoute?.model, failed]).toEqual([order, model, user === null])
})

/**
 * `constructor` is also a name that every plain object inherits, so a careless lookup in
 * `modelLabels` would find a function instead of nothing.
 */
const row: PlatformModelProvider = {
  id: 'own',
  models: ['plain', 'seeing', 'twin', 'constructor'],
  reasoningEffortLevels: ['HIGH', 'low', 'auto'],
  modelLabels: { seeing: ' Seer ' },
  modelCapabilities: { plain: { reasoningEffort: 'unsupported', images: false } },
  capabilities: { default: {}, models: { seeing: { imageInput: 'supported', toolUse: 'supported' } } },
}

it('takes what the platform says of a model, then what the Engine does, and guesses nothing', () => {
  const twin = { name: 'Twin', images: true, tools: true, levels: ['max'] } as CatalogModel
  // The row is given twice, and each model must still come out once.
  const catalog = catalogFromPlatformProviders([row, row], null, false, { byKey: new Map([['own own twin', twin]]) })
  const facts = catalog.models.map((model) => [
    model.name,
    model.levels.join(),
    modelImageSupport(catalog, model),
    model.tools,
  ])
  // `twin` takes name, images and tools from the Engine, but its levels from the row and not
  // `max`. For `constructor` nobody says anything: images stay null, tools become false.
  expect(facts).toEqual([
    ['plain', '', false, false],
    ['Seer', 'auto,low,high', true, true],
    ['Twin', 'auto,low,high', true, true],
    ['constructor', 'auto,low,high', null, false],
  ])
})

it.each([
  [{ model: 'seeing', reasoning_effort: 'high' }, 'whole'],
  [{ model: 'seeing', reasoning_effort: 'auto' }, 'without effort'],
  [{ model: 'plain', reasoning_effort: 'high' }, 'without effort'],
  [{ model: 'gone' }, 'nothing'],
  [{ model: 'seeing', model_provider_id: 'elsewhere' }, 'nothing'],
] as const)('leaves of the route %j: %s', (fields, left) => {
  const route: CloudRoute = { model_provider: 'own', ...fields }
  // An effort that doesn't fit, or is `auto`, costs only the effort. An unknown model or another
  // provider id costs the whole route.
  const expected = { whole: route, 'without effort': { model: route.model, model_provider: 'own' }, nothing: null }
  expect(validatePlatformRoute(route, [row])).toEqual(expected[left])
})
