/*
 * Checks the rules behind the plugin pages without rendering anything: permission lines, shortened
 * hashes, version support, settings drafts and the index list. Most tests are tables of input and
 * expected output. Records are built by the schemas' own parse, so a case names only the fields it
 * is about and the rest are filled in.
 */
import { expect, test } from 'vitest'
import { PluginDetail, PluginIndexItem } from '#core/engine/plugins.ts'
import { pluginLine } from '#renderer/apps/records/plugins.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { settingsToSave, storedValues } from './features/draft.ts'
import { indexRows, isRowFound } from './index/items.ts'
import { networkAllowSupported } from './review/NetworkAllowDialog.tsx'
import { shortContentHash } from './review/ContentHashPin.tsx'
import { permissionsOf, reviewNeedsNoAccess } from './review/permissions.ts'

/**
 * Gives a parsed review. The id, name and token are there to satisfy the schema; permissionsOf
 * needs the parsed form, since it reads lists such as capabilities without checking that they
 * exist.
 */
const reviewOf = (fields: object) =>
  PluginDetail.parse({ id: 'a', name: 'a', review: { token: 't', ...fields } }).review

const server = { name: 's', command: 'mcp-serve', args: ['--port', '3'], env_keys: ['API_KEY', 'TOKEN'] }
/**
 * A service name that has no texts of its own, so these cases go through the general wording.
 */
const maps = { service: 'maps', offered: true }
// The third case is a remote server without a url: only its key is listed. In the last one
// "offered" is left out, which counts as not offered, and the party that withholds it goes
// unmentioned.
test.each([
  [{ mcp_servers: [server] }, ['… mcp-serve --port 3', '… API_KEY, TOKEN']],
  [{ mcp_servers: [{ name: 's', kind: 'remote', url: 'https://a.b' }] }, ['… https://a.b']],
  [{ mcp_servers: [{ name: 's', kind: 'remote', env_keys: ['A'] }] }, ['… A']],
  [{ commands: ['a', 'b'], skills: [{ name: 'c' }] }, ['… /a /b', '… c']],
  [{ host_services: { token: 's', lines: [maps] } }, ['maps: use this part of Ridavuz.']],
  [
    { host_services: { token: 's', lines: [{ service: 'maps', withheld_by: [{ id: 'b', name: 'B' }] }] } },
    ['maps: this version of Ridavuz doesn’t offer this to plugins. Turning the plugin on gives it no access.'],
  ],
])('a plugin with %j may', (fields, lines) => {
  // Rows with a code are compared by that code behind an ellipsis, so those expectations don't
  // depend on the translated sentence. Rows without one are compared by their text.
  expect(permissionsOf(reviewOf(fields)).map(({ text, code }) => (code ? `… ${code}` : text))).toEqual(lines)
})

// Commands and skills are only words and need no access, while a single hook does. A host service
// counts only when it is offered: the last two cases differ in nothing else.
test.each([
  [{ commands: ['a'], skills: [{ name: 'b' }] }, true],
  [{ hooks: ['stop: rm'] }, false],
  [{ host_services: { token: 's', lines: [maps] } }, false],
  [{ host_services: { token: 's', lines: [{ service: 'maps' }] } }, true],
])('%j needs no access: %s', (fields, needsNone) => expect(reviewNeedsNoAccess(reviewOf(fields))).toBe(needsNone))

// The 64 digits of the first hash shrink to the first and last eight. The second has 16 and stays
// whole; its prefix is put in small letters.
test.each([
  [`sha256:${'12345678'.repeat(8)}`, 'sha256: 12345678…12345678'],
  ['SHA256:0123456789abcdef', 'sha256: 0123456789abcdef'],
])('%s is shown as %s', (hash, shown) => expect(shortContentHash(hash)).toBe(shown))

// A leading "v" doesn't matter, and an unknown version, null, counts as able. A word such as "dev"
// doesn't.
test.each([
  ['v0.10.5', true],
  ['0.11.0', true],
  ['1.0.0', true],
  [null, true],
  ['0.10.4', false],
  ['dev', false],
])('an Engine %s can be told of a host: %s', (version, can) => expect(networkAllowSupported(version)).toBe(can))

const field = { key: 'size', label: '', kind: 'number', default: 3, options: null } as const
// An empty field drops the key, so nothing is stored for it. Text that isn't a number gives null
// for the whole draft, not just for that field.
test.each([
  ['1.50', { size: 1.5 }],
  [' 5 ', { size: 5 }],
  ['', {}],
  ['1e', null],
])('a number typed as "%s" is saved as %j', (typed, saved) => {
  // "other" has no field and must pass through unchanged, still as text. An empty object is
  // truthy, so the third case expects just "other", while null stays null.
  expect(settingsToSave({ size: typed, other: '7' }, [field])).toEqual(saved && { ...saved, other: '7' })
})

// The default of 3 fills in only for a missing key. A stored null is a value of its own and is
// kept.
test('what isn’t stored is as usual', () => {
  expect(storedValues({ other: 1 }, [field])).toEqual({ other: 1, size: 3 })
  expect(storedValues({ size: null }, [field])).toEqual({ size: null })
})

// Seven items give five rows: "c" is hidden, and "plugin:user/gone" has no matching plugin in the
// list. Git keeps to "yours" although its index item needs a sign-in, while the connector in the
// same state moves to "needs_you".
test('the list shows what is there, under whom it concerns', () => {
  const item = (id: string, fields: object) => PluginIndexItem.parse({ id, name: id, kind: 'skill', ...fields })
  const plugin = PluginDetail.parse({ id: 'user/git', name: 'git', trust_status: 'trusted', review: { token: 't' } })
  const items = [
    item('a', { state: 'needs_sign_in', kind: 'connector' }),
    item('b', { source: 'cloud', state: 'paused' }),
    item('c', { source: 'built_in', tier: 'hidden' }),
    item('git:notes', { source: 'plugin', plugin: 'user/git', description: 'GitHub tools' }),
    item('tool_call_before', { source: 'project', kind: 'hook' }),
    item('plugin:user/gone', { kind: 'plugin' }),
    item('plugin:user/git', { kind: 'plugin', state: 'needs_sign_in', labels: ['tool'] }),
  ]
  const rows = indexRows(items, [plugin])
  expect(rows.map(({ name, group, from }) => [name, group, from])).toEqual([
    ['Git', 'yours', null],
    ['A', 'needs_you', null],
    ['B', 'yours', null],
    ['Notes', 'yours', 'Git'],
    ['Tool call before', 'project', null],
  ])
  // The tuple takes the filter first and the search text second, in the order isRowFound expects
  // them after the row.
  const found = (...how: [Parameters<typeof isRowFound>[1], string]) =>
    rows.filter((row) => isRowFound(row, ...how)).map(({ name }) => name)
  // The filter goes by kind or label, not by name: Git is found through its label, and the hook
  // called "Tool call before" isn't. The search ignores case and spacing, so "git  hub" finds
  // "GitHub tools".
  expect(found('tool', '')).toEqual(['Git'])
  expect(found('all', 'git  hub')).toEqual(['Notes'])
  expect(found('connector', '')).toEqual(['A'])
})

// Both skills have the same name and description, so only the source can make the difference. The
// plugins below are told apart by origin in the same way.
test('only what comes with the program has its words from the catalog', () => {
  const skill = (source: string) =>
    PluginIndexItem.parse({ id: source, name: 'skill-creator', kind: 'skill', source, description: 'Mine' })
  const lines = indexRows([skill('built_in'), skill('user')], []).map(({ line }) => line)
  expect(lines).toEqual([translate('skills.own.skill-creator.line'), 'Mine'])
  const plugin = (origin: string) => pluginLine({ origin, name: 'tables', description: 'Theirs' })
  expect(['ridavuz', 'elsewhere'].map(plugin)).toEqual([translate('plugins.own.tables.line'), 'Theirs'])
})
