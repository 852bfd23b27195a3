/*
 * Drives the loading, naming and switching of features against fake hosts that answer by the
 * request line, and the settings form by plain calls. Where titles matter, the loaded catalog goes
 * through catalogInWords first, because loading leaves them as they came. The requests that a host
 * has recorded show which way was taken, and which was not.
 */
import { expect, test } from 'vitest'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { catalogInWords } from './entries.ts'
import { loadPluginCatalog, setCatalogEntryEnabled } from './requests.ts'
import { catalogSettingsFields } from './settingsFields.ts'

/**
 * There is no label, so the expected titles come from the key: 'flag_a' becomes 'Flag a'.
 */
const flag = (key: string) => ({ key, stage: 'experimental', editable: true })

test('an Engine without a catalog shows its flags', async () => {
  const features = [...'abcdefgh'].map((letter) => flag(`flag_${letter}`))
  const { host } = createFakeHost((_, line) => {
    if (line.includes('catalog')) return refusal(404)
    return ok(
      line.includes('features') ? { features: [flag('badge_skill'), ...features] } : { subagents_enabled: true },
    )
  })
  const catalog = catalogInWords((await loadPluginCatalog(host))!)
  expect(catalog.builtin).toMatchObject([{ id: 'subagents', enabled: true }])
  expect(catalog.experimental.map(({ title }) => title).join()).toBe('Flag a,Flag b,Flag c,Flag d,Flag e,Flag f')
  // Nine flags come in, 'badge_skill' is dropped, and the first six of the remaining eight fill
  // the page, which leaves two.
  expect(catalog.more).toHaveLength(2)
})

test('a catalog that can’t be read is not replaced by flags', async () => {
  const fake = createFakeHost(() => refusal(500))
  expect(await loadPluginCatalog(fake.host)).toBe(null)
  // A single request means that neither the flags nor the config was asked for after the 500.
  expect(fake.sent).toHaveLength(1)
})

test('entries without words of their own get some', async () => {
  // Three entries give two titles: the second is left out for its package, though its id alone
  // would pass.
  const entries = [
    { id: ' COT_Translation ' },
    { id: 'x', bmh_package: '@bmh/plugin-badge-skill-bundle' },
    { id: 'myTool' },
  ]
  const { host } = createFakeHost(() => ok({ catalog: { builtin: entries } }))
  const titles = catalogInWords((await loadPluginCatalog(host))!).builtin.map(({ title }) => title)
  expect(titles).toEqual(['Machine translation of reasoning', 'My tool'])
})

test.each([
  ['subagents', 'fallback', ['POST /v1/config']],
  ['other', 'fallback', ['POST /v1/features/other']],
  ['other', 'catalog', ['POST /v1/apps/plugins/catalog/other/enable', 'POST /v1/features/other']],
] as const)('%s of a %s is switched where it is known', async (id, source, lines) => {
  // This host records the switching and knows no catalog; the one below only supplies the entry.
  const fake = createFakeHost((_, line) =>
    line.includes('catalog') ? refusal(404) : ok({ persisted: true, requires_reload: false }),
  )
  const { host } = createFakeHost(() => ok({ builtin: [{ id }] }))
  const entry = (await loadPluginCatalog(host))!.builtin[0]!
  expect(await setCatalogEntryEnabled(fake.host, entry, true, source)).toMatchObject({ ok: true })
  expect(fake.sent.map(({ method, path }) => `${method} ${path}`)).toEqual(lines)
  expect(await setCatalogEntryEnabled(fake.host, { ...entry, available: false }, true)).toMatchObject({
    problem: 'Not available yet',
  })
})

// An integer stays a number even with choices, and the choice 1 is dropped for not being text.
// Without a type, text choices make a select.
test.each([
  [null, []],
  [{ fields: [{ key: 'a', kind: 'odd' }, {}] }, [{ key: 'a', kind: 'string', label: '' }]],
  [
    { properties: { maxSize: { type: 'integer', enum: [1] }, no: 1 } },
    [{ key: 'maxSize', label: 'Max size', kind: 'number', options: [] }],
  ],
  [
    { properties: { a: { title: 'A', enum: ['x'] } } },
    [{ label: 'A', kind: 'select', options: [{ value: 'x', label: 'x' }] }],
  ],
])('the form of %j', (schema, fields) => {
  expect(catalogSettingsFields(schema)).toMatchObject(fields)
})
