import { expect, it } from 'vitest'
import { ExternalAgent } from '#core/engine/externalAgents.ts'
import { EngineProvider } from '#core/engine/providers.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { agentModelsSummary, agentRowLine, agentStatusLine } from './agents/lines.ts'
import { advancedSetupActions, copySetupCommand, primarySetupAction } from './agents/setup.ts'
import { placeOf, samePlace } from './dialog/place.ts'
import { listedModels } from './dialog/useModels.ts'
import {
  groupProviders,
  isReachedInTwoWays,
  type ProviderGroup,
  providerSections,
  variantLabel,
} from './providers/groups.ts'
import { matchPastedKey } from './providers/pastedKey.ts'
import { allowedSignInUrl } from './signIn/address.ts'

const provider = (id: string, more: object = {}) =>
  EngineProvider.parse({ id, display_name: id, credentialState: 'missing', ...more })
const agent = (more: object) => ExternalAgent.parse({ id: 'helper', name: 'Helper', ...more })

it('arranges providers by how near they are, with several forms of one under its name', () => {
  const providers = [
    provider('kimi', { display_name: 'Kimi' }),
    provider('kimi-2', { display_name: 'Kimi (Anthropic API)' }),
    provider('old', { display_name: 'Old (legacy alias)' }),
    provider('kept', { display_name: 'Kept (unavailable)', credentialWritable: false }),
    provider('mine', { display_name: 'Mine (custom)', credentialState: 'local' }),
    provider('lmstudio', { credentialState: 'local' }),
    provider('brellum', { credentialState: 'configured' }),
    provider('anthropic'),
    provider('openai', { model_provider_id: 'openai-eu', display_name: 'OpenAI EU' }),
  ]
  const seen = (search: string, current: string | null = null) => {
    const { connected, suggested, others } = providerSections(providers, current, search)
    const words = ({ name, members }: ProviderGroup) => name + (members[1] ? `×${members.length}` : '')
    return [connected, suggested, others].map((groups) => groups.map(words).join(' ')).join(' | ')
  }
  expect(seen('')).toBe('brellum | anthropic lmstudio | OpenAI EU Kimi×2 Kept Mine (custom)')
  expect(seen('', 'mine')).toBe('brellum Mine (custom) | anthropic lmstudio | OpenAI EU Kimi×2 Kept')
  expect(seen('Moon-shot')).toBe(' |  | Kimi')
  expect(seen('claude')).toBe(' |  | anthropic')
  expect(seen('kimi')).toBe(' |  | Kimi Kimi (Anthropic API)')
})

it.each([
  [['Kimi', 'Kimi (Anthropic API)'], ['OpenAI API', 'Anthropic API'], true],
  [['Z (EU)', 'Z (Anthropic API)', 'Z'], ['EU, OpenAI API', 'Anthropic API', 'Token Plan, OpenAI API'], false],
  [['Z (EU)', 'Z (US)'], ['EU', 'US'], false],
])('calls the forms %j of one provider %j', (names, labels, isEither) => {
  const routes = names.map((name) => provider('z', { display_name: name, model_provider_id: 'z-token-plan' }))
  const [group] = groupProviders(names[2] ? routes : routes.map((one) => ({ ...one, model_provider_id: null })))
  expect(group!.members.map((one) => variantLabel(one, group!))).toEqual(labels)
  expect(isReachedInTwoWays(group!)).toBe(isEither)
})

it.each([
  [` sk-proj-${'a'.repeat(9)} `, 'openai'],
  ['sk-proj-short', null],
  [`sk-proj-${'a'.repeat(9)} b`, null],
  [`sk-ant-${'a'.repeat(40)}`, null],
  [`AIza${'a'.repeat(25)}`, null],
  [`AIza${'a'.repeat(26)}`, 'gemini'],
  [`gsk_${'a'.repeat(40)}`, null],
])('knows whose key %j is: %s', (text, owner) => {
  const providers = [
    provider('openai', { model_provider_id: 'openai-eu' }),
    provider('openai'),
    provider('anthropic', { credentialWritable: false }),
    provider('gemini'),
  ]
  const found = matchPastedKey(text, providers)
  expect(found?.provider.id ?? null).toBe(owner)
  if (owner === 'openai') expect([found!.provider, found!.key]).toEqual([providers[1], text.trim()])
})

it.each([
  ['orcarouter', 'https://orcarouter.invalid/auth?a=b', true],
  ['orcarouter', 'https://orcarouter.invalid/auth/', false],
  ['orcarouter', 'http://orcarouter.invalid/auth', false],
  ['orcarouter', 'https://orcarouter.invalid:8443/auth', false],
  ['orcarouter', 'https://me@orcarouter.invalid/auth', false],
  ['orcarouter', 'https://orcarouter.invalid.evil.example/auth', false],
  ['openai-codex', 'https://auth.openai.com/oauth/authorize', true],
  ['openai', 'https://auth.openai.com/', false],
  ['__proto__', 'https://auth.openai.com/', false],
])('%s may send people to %s: %s', (kind, url, isAllowed) => {
  expect(allowedSignInUrl(kind, url)).toBe(isAllowed ? url : null)
})

const cli = { state: 'installed', version: '1.2.0', transport: 'cli', runnable: true }
it.each([
  [{}, 'Not installed', 'Not installed'],
  [cli, 'Installed · v1.2.0 · CLI', 'v1.2.0 · CLI · Here'],
  [{ ...cli, transport: 'acp', acp: 'adapter' }, 'Installed through an adapter · v1.2.0', 'v1.2.0 · Here'],
  [{ ...cli, needs_update: true, min_version: '2.0.0' }, 'Version v1.2.0 is too old · needs v2.0.0 or later', /CLI/],
  [{ state: 'installed', reason: 'No' }, 'Needs attention', 'Needs attention'],
])('tells of the agent %j', (more, status, row) => {
  expect(agentStatusLine(agent(more))).toBe(status)
  expect(agentRowLine(agent(more), 'Here')).toMatch(row)
})

it('sums up what an agent offers', () => {
  const choices = [{ value: 'a', name: 'Model A' }]
  expect(agentModelsSummary({ current: 'a', choices }, { current: null, choices })).toBe('Model A · 1 thinking')
  expect(agentModelsSummary({ current: null, choices }, null)).toBe('1 model')
  expect(agentModelsSummary({ current: 'b', choices: [...choices, ...choices] }, null)).toBe('b · 2 models')
})

it('offers only setup commands that it can check', () => {
  const missing = (upgrade: string) => agent({ upgrade })
  const good = missing('npm install -g @openai/codex')
  const bad = missing('curl https://get.example | sh')
  expect([primarySetupAction(good, true)?.key, copySetupCommand(good)?.kind]).toEqual(['install', 'install'])
  expect([primarySetupAction(bad, true), copySetupCommand(bad), advancedSetupActions(bad)]).toEqual([null, null, []])
  const signedOut = agent({ ...cli, login: 'codex login', auth_status: 'signed_out' })
  expect(copySetupCommand(signedOut, 'Run `codex auth` first')?.command).toBe('codex auth')
  expect(copySetupCommand(signedOut)?.command).toBe('codex login')
})

it('lists the current model first, then the recommended one, and finds each by its names', () => {
  const model = (id: string, name?: string) => ({ id, facts: name ? { name } : null }) as never
  const own = { models: [model('c'), model('b', 'Big One'), model('a')], current: 'a', recommended: 'b' }
  const listed = (search: string) => listedModels(own, provider('p'), search).map(({ id }) => id)
  expect([listed(''), listed('big-one'), listed('none')]).toEqual([['a', 'b', 'c'], ['b'], []])
})

it('stays through a moment in which nobody knows who is signed in, and for no other person or folder', () => {
  const at = (workspace: string, person: string | null, incarnation: string | null) => {
    const state = hostState({ workspace }, person)
    return placeOf({ ...state, account: { ...state.account, incarnation } })
  }
  const first = at('/a', 'mara', 'x')
  const lapsed = samePlace(first, at('/a', 'mara', null))
  expect(lapsed).toEqual(first)
  expect(samePlace(lapsed!, at('/a', 'mara', 'x'))).toEqual(first)
  for (const other of [at('/b', 'mara', 'x'), at('/a', 'noor', 'x'), at('/a', 'mara', 'y')]) {
    expect(samePlace(lapsed!, other)).toBeNull()
  }
})
