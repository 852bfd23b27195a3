/*
 * Holds the plugin rules for addresses, settings, slots and records to tables of accepted and
 * refused input. The address tables share `root`: files resolve below its `ui/`, routes beside
 * that below `route/`. The resolvers answer null for a refusal, which lets one column hold either
 * the expected address or null.
 */
import { expect, test } from 'vitest'
import { isPluginSettings } from './messages.ts'
import { PluginId, PluginUiDescriptor } from './records.ts'
import { hostSlotOfBmhSlot, isBmhSlotName, isPluginSlot, PLUGIN_SLOTS } from './slots.ts'
import {
  parsePluginUiBase,
  pluginHostUrl,
  resolvePluginEntryUrl,
  resolvePluginModuleUrl,
  resolvePluginRouteUrl,
} from './urls.ts'

const root = 'http://127.0.0.1:4000/v1/apps/plugins/user%2Fa'
const base = `${root}/ui/`

// A bare `?` leaves the parsed query empty, so only the test of the whole `href` catches it. The
// case with `..` is refused because parsing turns its path into `/v1/apps/threads/ui/`, outside
// the required prefix.
test.each([
  [base, true],
  ['http://localhost:1/v1/apps/plugins/a/ui/', true],
  ['http://[::1]:1/v1/apps/plugins/a/ui/', true],
  ['https://127.0.0.1:4000/v1/apps/plugins/a/ui/', false],
  ['http://127.0.0.1/v1/apps/plugins/a/ui/', false],
  ['http://127.0.0.1.example.org:1/v1/apps/plugins/a/ui/', false],
  ['http://me:pw@127.0.0.1:1/v1/apps/plugins/a/ui/', false],
  ['http://127.0.0.1:1/v1/apps/plugins/a/ui/?', false],
  ['http://127.0.0.1:1/v1/apps/plugins/a/ui/#x', false],
  ['http://127.0.0.1:1/v1/apps/plugins/a/ui', false],
  ['http://127.0.0.1:1/v1/apps/plugins/../threads/ui/', false],
  ['/v1/apps/plugins/a/ui/', false],
])('base %s: %s', (text, fits) => {
  expect(parsePluginUiBase(text) !== null).toBe(fits)
})

/** What leads elsewhere, or can be written in a second way. */
const refused = (...paths: string[]) => paths.map((path): [string, null] => [path, null])

// The last path is one character over the limit of 512.
test.each<[string, string | null]>([
  ['index.html', `${base}index.html`],
  ['a/b-1.js', `${base}a/b-1.js`],
  ...refused('', '/a', '../a', 'a/../../b', './a', 'a//b', 'a/', 'a?b', 'a#b', 'a%2e', 'a b', 'a\\b', 'data:x'),
  ...refused('a'.repeat(513)),
])('file %j: %s', (entry, url) => {
  expect(resolvePluginEntryUrl(base, entry)?.href ?? null).toBe(url)
})

// Only the part before `?` must have plain segments, so `../x` may stand in a query. URL parsing
// drops tabs: `.\t./.\t./x` passes the segment check, becomes `../../x`, and is refused only
// because the result lies outside the route base.
test.each<[string, string | null]>([
  ['items?page=2#top', `${root}/route/items?page=2`],
  ['/items?to=../x&u=//h', `${root}/route/items?to=../x&u=//h`],
  ['items#top?x', `${root}/route/items`],
  ...refused('', '/', '?a', '../ui/x', 'a/%2e%2E/b', 'a%2Fb', 'a//b', 'a\\b', 'a\nb', 'a\0', '.\t./.\t./x'),
  ...refused('//host/x', ' //host/x', 'https:x', 'h\tttps:x'),
])('route %j: %s', (path, url) => {
  expect(resolvePluginRouteUrl(base, path)?.href ?? null).toBe(url)
})

// `../` is fine as long as the result stays below the base: from `lib/main.js` it reaches
// `look.css`, from `main.js` it would leave.
test.each([
  ['lib/main.js', './part.js', 'lib/part.js'],
  ['lib/main.js', '../look.css', 'look.css'],
  ['main.js', '../part.js', null],
  ['lib/main.js', 'part.js', null],
  ['lib/main.js', './a/%2e%2e/b.js', null],
  ['lib/main.js', './/b.js', null],
])('from %s, %s is %s', (entry, specifier, relative) => {
  expect(resolvePluginModuleUrl(base, entry, specifier)?.relative ?? null).toBe(relative)
})

// `JSON.parse` makes `__proto__` an own key, where a literal would set the prototype. The long
// text has 32,770 characters but 65,540 bytes, over the limit of 65,536.
test.each<[unknown, boolean]>([
  [{ note: 'a', list: [1] }, true],
  [JSON.parse('{"__proto__": 1}'), false],
  [{ 'a\tb': 1 }, false],
  [{ text: 'é'.repeat(32_770) }, false],
  [Object.fromEntries(Array.from({ length: 129 }, (_, at) => [at, 0])), false],
  [[], false],
])('settings %#', (value, fits) => expect(isPluginSettings(value)).toBe(fits))

test('the page that holds a frame is the same for host and page', () => {
  const mount = { base, entry: 'a b.html' }
  const expected = `plugin-host.html?base=${encodeURIComponent(base)}&entry=a+b.html`
  expect(pluginHostUrl(mount, 'app://ridavuz/index.html?x=1#/c/1')).toBe(`app://ridavuz/${expected}`)
})

test('slots and their names in the harness', () => {
  expect(PLUGIN_SLOTS).toHaveLength(6)
  expect(hostSlotOfBmhSlot('main')).toBe('workpane.panel')
  // Both sides use this name; it is already ours.
  expect(hostSlotOfBmhSlot('conversation.chat.node')).toBe(undefined)
  // `toString` is inherited by every plain object, so the slot check has to ask for own keys.
  expect([isPluginSlot('toString'), isPluginSlot(1), isBmhSlotName('-a'), isBmhSlotName('a'.repeat(129))]).toEqual(
    Array(4).fill(false),
  )
})

test('what the Engine says of an interface', () => {
  const given = { slot: 'command.row', base, entry: 'i.html', revision: '"r1"', size: 3 }
  // `size` isn't in the schema and must survive parsing.
  expect(PluginUiDescriptor.parse(given)).toEqual(given)
  expect(PluginUiDescriptor.safeParse({ ...given, revision: 'r1' }).success).toBe(false)
  expect(PluginUiDescriptor.omit({ revision: true }).safeParse({ ...given, revision: 0 }).success).toBe(true)
  expect(PluginId.safeParse(`builtin/${'0a'.repeat(6)}/my.plugin`).success).toBe(true)
  expect(PluginId.safeParse(`builtin/${'0a'.repeat(6)}/../x`).success).toBe(false)
})
