/*
 * Checks the command place at two levels. The first tests call the plain functions for providers,
 * counts and network chips with small made-up records. The later ones draw the whole CommandPlace
 * in a browser through `open`, which answers its requests from a table and prepares plugin frames
 * with a given function. That table is read at each request, so a test can change an answer
 * halfway and watch the page follow.
 */
import { expect, it, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { McpServer } from '#core/engine/connectors.ts'
import type { PluginRecord } from '#core/engine/plugins.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import type { PreparedPluginUi } from '#core/plugins/records.ts'
import { provider } from '#renderer/composer/models/testing/engine.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { listedProviders } from './CommandModelsSection.tsx'
import { CommandPlace } from './CommandPlace.tsx'
import { pluginNetworkChip } from './CommandPluginSeat.tsx'
import { thingsRow } from './pluginCounts.ts'

/**
 * The double cast lets the builder's result pass as an EngineProvider, so the compiler won't
 * notice a field that is missing here.
 */
const one = (id: string, name: string, more: Record<string, unknown> = {}) =>
  provider(id, name, more) as unknown as EngineProvider

test('forms of one provider have one row, and whoever is in use without being signed in has one too', () => {
  const providers = [
    one('kimi', 'Kimi'),
    one('kimi-cn', 'Kimi (China)'),
    one('own', 'Own (custom)'),
    one('out', 'Out', { credentialState: 'login_required' }),
    one('away', 'Away', { credentialState: 'login_required' }),
  ]
  // 'kimi-cn' is folded into 'kimi'. 'out' and 'away' both lack a sign-in, but 'out' is the
  // current provider and keeps its row.
  expect(listedProviders({ providers, current: 'out' }).map(({ id }) => id)).toEqual(['kimi', 'own', 'out'])
})

/**
 * By default a plugin that is on and needs no attention. `more` is spread last and replaces whole
 * fields: an `inventory` given there takes the place of the default one and isn't merged with it.
 */
const plugin = (name: string, more: object = {}) =>
  ({
    ...{ id: name, name, active: true, enabled: true, state: 'enabled', trust_status: 'trusted' },
    ...{ compatibility: 'full', diagnostics: [], ui: { seats: ['command.row'] }, content_hash: 'x' },
    ...{ inventory: { network_hosts: [] }, ...more },
  }) as unknown as PluginRecord
/**
 * Enabled and connected unless `more` says otherwise, which counts as ready.
 */
const server = (name: string, more: object = {}) => ({ name, enabled: true, connected: true, ...more }) as McpServer
/**
 * Enough to make a plugin need attention while it still counts as on.
 */
const changed = { trust_status: 'content-changed' }

// Each case gives plugins, connectors and the expected row, null for none. The connector that is
// off has an error too, yet it raises only the total: 3 connectors, 1 ready, 1 not signed in. In
// the last case six things need a look, and 'files' drops out because the five plugins come first.
test.each<[name: string, plugins: PluginRecord[], servers: McpServer[], row: object | null]>([
  ['nothing is installed', [], [], null],
  ['all is well', [plugin('a')], [], { name: '1 plugin · 1 on', meter: null, state: 'ready', line: '' }],
  [
    'a connector waits for a sign-in; one that is off is only counted',
    [plugin('a'), plugin('b', { enabled: false })],
    [server('mail', { auth_required: true }), server('off', { enabled: false, last_error: 'No' }), server('files')],
    {
      ...{ name: '2 plugins · 1 on', meter: '3 connectors · 1 ready · 1 not signed in' },
      ...{ state: 'needs-you', line: 'Take a look at: mail' },
    },
  ],
  [
    'something fails, and five names are enough',
    ['a', 'b', 'c', 'd', 'e'].map((name) => plugin(name, changed)),
    [server('files', { connected: false, last_error: 'No' })],
    {
      ...{ name: '5 plugins · 5 on · 5 need attention', meter: '1 connector · 0 ready · 1 not working' },
      ...{ state: 'blocked', line: 'Take a look at: A, B, C, D, E' },
    },
  ],
])('%s', (_, plugins, servers, row) => {
  expect(thingsRow(plugins, servers)).toEqual(row)
})

test('a plugin tells two of the places that it may reach, and how many more there are', () => {
  const reach = (...network_hosts: string[]) => pluginNetworkChip(plugin('a', { inventory: { network_hosts } }))
  // No hosts give null, a blank one is skipped, and of three real ones two are named and one is
  // counted.
  expect([reach(), reach(' ', 'a.example'), reach('a', 'b', ' ', 'c')]).toEqual([null, 'a.example', 'a, b +1'])
})

/**
 * Shows the page with a fake Engine and a fake plugin host. Only `prepare` differs between tests;
 * the other host functions are stubs that do nothing of note.
 */
function open(answers: Record<string, unknown>, prepare: (plugin: string) => PreparedPluginUi) {
  const world = createWorld()
  world.answer = (line) => {
    // Matched by the start of the line, so a query after the path does no harm. The first fitting
    // key wins, null stands for a refusal with 500, and a path that isn't listed gives undefined.
    const path = Object.keys(answers).find((path) => line.startsWith(`GET ${path}`))
    return path === undefined ? undefined : answers[path] === null ? refusal(500) : ok(answers[path])
  }
  const pluginUi = {
    prepare: async (plugin: string) => prepare(plugin),
    ...{ bind: async () => true, release: async () => {}, readService: async () => null, onRetired: () => () => {} },
  }
  return showInWindow(<CommandPlace />, { world, host: { pluginUi } as never })
}

const rowOf = (name: string) => page.getByRole('listitem').filter({ hasText: name })

it('tells what each provider has cost, and lets one part fail without the others', async () => {
  // Four turns, all priced, unless `more` changes that.
  const spent = (key: string, more: object) => ({
    key,
    name: key,
    turns: 4,
    priced_turns: 4,
    unpriced_turns: 0,
    ...more,
  })
  // Three kinds of usage: 'ant' has a cost with one turn unpriced, 'bee' has turns but no cost,
  // and 'cat' is missing from the buckets. The connectors are refused while the plugins answer
  // with an empty list, so the plugin section alone fails.
  const answers: Record<string, unknown> = {
    '/v1/providers': {
      current_provider_id: 'ant',
      providers: ['ant', 'bee', 'cat'].map((id) => provider(id, id.toUpperCase())),
    },
    '/v1/config': { model: 'ant-2' },
    '/v1/usage': {
      buckets: [spent('ant', { cost_usd: 12.5, unpriced_turns: 1 }), spent('bee', { priced_turns: 0, turns: 2 })],
    },
    '/v1/apps/mcp/servers': null,
    '/v1/apps/plugins': { plugins: [] },
  }
  const { tell } = open(answers, () => ({ kind: 'unavailable', reason: 'unavailable' }))
  await expect.element(rowOf('ANT')).toHaveTextContent(/Default.*ant-2.*\$12\.50 this month1 turn not priced/)
  await expect.element(rowOf('BEE')).toHaveTextContent(/Cost unknown2 turns/)
  await expect.element(rowOf('CAT')).toHaveTextContent(/No replies this month/)
  await expect.element(page.getByText('Couldn’t load your plugins. Try again.')).toBeVisible()

  // What is there stays while the Engine begins anew.
  answers['/v1/providers'] = null
  // The providers would be refused from here on. A row that is still visible after the focus event
  // shows that the earlier answer is kept while reconnecting.
  tell(hostState({}, null, 'reconnecting'))
  dispatchEvent(new Event('focus'))
  await expect.element(rowOf('ANT')).toBeVisible()

  // With the Engine ready again the question is really asked, and now the refusal shows.
  tell(hostState())
  await expect.element(page.getByText('Couldn’t load the providers. Try again.')).toBeVisible()
  answers['/v1/apps/mcp/servers'] = { revision: 'mcp-v1-absent', servers: [] }
  // Both sections offer a retry by now; the last button belongs to the plugins, whose connectors
  // have just been given a good answer.
  await page.getByRole('button', { name: 'Try again' }).last().click()
  await expect.element(page.getByText('No plugins installed yet.')).toBeVisible()
})

it('gives three plugins a row with what they show, and asks one that has failed again with the rest', async () => {
  // 'silent' has nothing to show, so it must give up its place. The others get a mount with an id
  // of their own.
  const prepare = vi.fn((plugin: string): PreparedPluginUi => {
    const base = 'http://127.0.0.1:4000/v1/apps/plugins/a/ui/'
    if (plugin === 'silent') return { kind: 'unavailable', reason: 'unavailable' }
    return { kind: 'ready', mount: { id: `grant-${plugin}`, slot: 'command.row', base, entry: 'a.js' } }
  })
  const plugins = ['silent', 'bird', 'cloud', 'dune', 'elm'].map((name) => plugin(name))
  open({ '/v1/apps/plugins': { plugins }, '/v1/apps/mcp/servers': { revision: 'mcp-v1-absent', servers: [] } }, prepare)
  // Reads the headings inside the labelled list. A network chip would sit in the same h3, so the
  // empty host lists of these plugins keep the text down to the name.
  const names = () =>
    [...document.querySelectorAll('[aria-label="Plugin interface"] h3')].map(({ textContent }) => textContent)
  // Polled, because the answers arrive one after another and 'dune' gets its place only once
  // 'silent' has answered. 'elm' remains outside, as three rows are filled.
  await expect.poll(names).toEqual(['Bird', 'Cloud', 'Dune'])
  expect(document.querySelectorAll('iframe')).toHaveLength(3)
})
