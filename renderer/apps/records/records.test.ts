/*
 * Checks the small functions that turn what the Engine says into words and decisions for the
 * person. Tables run error bodies through `responseProblemText` and `networkApprovalHost`, and
 * names through the identifier and connector functions. The last test parses one faulty plugin
 * record and passes it on to the review, settings and unsupported-parts functions. Nothing is
 * shared but the two helpers for refused answers.
 */
import { expect, test } from 'vitest'
import { PluginRecord } from '#core/engine/plugins.ts'
import { networkApprovalHost, responseProblemText, toAppsResult } from './answers.ts'
import { connectorDisplayName, parsePluginServerName } from './connectors.ts'
import { humanizeIdentifier } from './identifier.ts'
import { pluginCanUseSettings, pluginReviewState, unsupportedPartsMessage } from './plugins.ts'

const refused = (body: unknown) => ({ status: 400, body })
/**
 * The refusal stands in the middle of the first line, so it must be found there without a code and
 * without being the whole message.
 */
const approval = "Network access failed: network access to 'example.org' requires explicit approval\nRun it again."

// Each row has the body, how the text begins and the host that can be allowed. An error of null
// falls back to the body's own message, and 300 characters are cut to 280. An approval code
// without a host or message says nothing, as there is no host to name. A denied host is told of
// but can't be allowed.
test.each<[unknown, problem: string | null, host: string | null]>([
  [{ error: { message: ' First.\nSecond.' } }, 'First.', null],
  [{ error: null, message: 'Plain' }, 'Plain', null],
  [{ error: 'x'.repeat(300) }, 'x'.repeat(280), null],
  [{ error: { message: ' ' } }, null, null],
  ['<html>', null, null],
  [{ error: approval }, 'Ridavuz needs your permission to download from example.org', 'example.org'],
  [
    { error: { code: 'network_approval_required', host: 'a.b' } },
    'Ridavuz needs your permission to download from a.b',
    'a.b',
  ],
  [{ error: { code: 'network_approval_required' } }, null, null],
  [{ error: { code: 'network_denied', host: 'a.b' } }, 'Downloads from a.b aren’t allowed here.', null],
])('%j', (body, problem, host) => {
  const text = responseProblemText(refused(body))
  // Only the beginning is compared, as long as the expected text. Where null is expected nothing
  // is cut off, so any text at all would fail.
  expect(text?.slice(0, problem?.length) ?? null).toBe(problem)
  expect(networkApprovalHost(refused(body))).toBe(host)
})

test('without an answer nothing is said of it', () => {
  expect(toAppsResult(null)).toEqual({ ok: false, problem: null, approvalHost: null, refused: false })
})

// A name of separators only leaves no words, so it comes back unchanged.
test.each([
  ['mcp_server.name', 'Mcp server name'],
  ['myTool', 'My tool'],
  ['---', '---'],
])('%s reads as %s', (text, words) => {
  expect(humanizeIdentifier(text)).toBe(words)
})

// A length past the end and a length of 0 both leave one half empty; the name then isn't split and
// is shown whole.
test.each([
  ['plugin-6-github-issues', { plugin: 'github', server: 'issues' }, 'Issues'],
  ['plugin-10-abc', null, 'Plugin 10 abc'],
  ['plugin-0--abc', null, 'Plugin 0 abc'],
])('the server %s', (name, parts, shown) => {
  expect(parsePluginServerName({ name, origin: 'plugin' })).toEqual(parts)
  // The same name from another origin is never split, since people may call their own servers
  // anything.
  expect(parsePluginServerName({ name, origin: 'user' })).toBe(null)
  expect(connectorDisplayName({ name, origin: 'plugin' })).toBe(shown)
})

test('a plugin as the Engine says it, with what is missing or wrong', () => {
  // The wrong platform is dropped, the negative count becomes 0 and the missing `enabled` reads as
  // false, instead of the whole record failing.
  const plugin = PluginRecord.parse({ id: 'user/a', name: 'a', platforms: [1], inventory: { skills: -1, commands: 2 } })
  expect(plugin).toMatchObject({ platforms: [], inventory: { skills: 0, commands: 2 }, enabled: false })
  expect(pluginReviewState(plugin)).toBe('needs_review')
  // An error among the diagnostics outweighs trust.
  expect(
    pluginReviewState({ ...plugin, trust_status: 'trusted', diagnostics: [{ level: 'error', code: '', message: '' }] }),
  ).toBe('not_supported')
  // A plugin that says nothing of host services can use the settings; an empty list means that it
  // can't, and so does having no plugin.
  expect([
    pluginCanUseSettings(plugin),
    pluginCanUseSettings({ host_services: [] }),
    pluginCanUseSettings(null),
  ]).toEqual([true, false, false])
  // Commands are all that this plugin adds, so nothing of it would run.
  expect(unsupportedPartsMessage(['commands'], plugin.inventory).key).toBe('plugins.only_part_wont_run')
  // Both words for connectors fold into one name, and an unknown part keeps its own.
  expect(unsupportedPartsMessage(['mcp', 'mcp_servers', 'lsp']).parts).toBe('Connectors, lsp')
})
