/*
 * Drives createVuzezSettings against an in-memory Engine whose values a test can read, change or
 * take away. Stores made in one test share the same prefs, so a second store or a direct writePref
 * plays another window. These stores need follow called by hand, since only the module's own page
 * store is wired to pref changes. The last tests check how the slash command's argument is parsed.
 */
import { beforeEach, expect, test } from 'vitest'
import { createFakeHost, lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { parseVuzezSlash } from './commands.ts'
import { cleanVuzezName, createVuzezSettings } from './nameAndColour.ts'

// Prefs outlive a single test. Null means that nothing was chosen here, whereas '' would count as
// a choice.
beforeEach(() => {
  writePref('vuzez.name', null)
  writePref('vuzez.color', null)
})

/** An Engine with these settings. Null: it is away. */
function start(values: Record<string, string> | null) {
  // Held in an object so that a test can set values to null later and the same host then answers
  // as lost.
  const engine = { values }
  const fake = createFakeHost(({ method, body }) => {
    if (!engine.values) return lost
    if (method === 'GET') {
      return ok({ settings: Object.entries(engine.values).map(([key, value]) => ({ key, value })) })
    }
    const { key, value, if_unset: first } = body as Record<string, string>
    // An empty string counts as unset: if_unset on '' is stored, on 'amber' it is refused with
    // 409.
    if (first !== undefined && engine.values[key!]) return refusal(409)
    engine.values[key!] = first ?? value!
    return ok({ persisted: true, requires_reload: false, value: engine.values[key!] })
  })
  return { engine, host: fake.host, settings: createVuzezSettings(), sent: () => fake.asked('POST') }
}

test.each([
  ['  Blue \t Whale\n ', 'Blue Whale'],
  ['\u200b\u202e\t', null],
  ['🐋'.repeat(40), '🐋'.repeat(32)],
  ['', null],
])('a name is one short line: %j', (text, name) => {
  expect(cleanVuzezName(text)).toBe(name)
})

test('what was chosen before there was an Engine becomes the Engine’s', async () => {
  const { engine, host, settings } = start({ vuzez_name: '', vuzez_color: 'amber' })
  await settings.setName('Otto')
  await settings.setColor('patch')
  // Not bound yet, so a custom colour is cleaned to null and kept as '', replacing 'patch'.
  await settings.setColor('#ff8800')
  expect([readPref('vuzez.name'), readPref('vuzez.color')]).toEqual(['Otto', ''])
  await settings.setColor('patch')
  await settings.sync(host)
  // The name was empty at the Engine and takes 'Otto'; the colour was 'amber' there, so the local
  // 'patch' is dropped.
  expect(engine.values).toEqual({ vuzez_name: 'Otto', vuzez_color: 'amber' })
  expect([settings.name(), readPref('vuzez.name'), readPref('vuzez.color')]).toEqual(['Otto', null, null])
  expect(settings.isShared()).toBe(true)
})

test('a name that another window has handed to its Engine holds until this one knows better', async () => {
  const { host, settings } = start({ vuzez_name: 'Ada', vuzez_color: '' })
  writePref('vuzez.name', 'Otto')
  settings.follow('name')
  writePref('vuzez.name', null)
  settings.follow('name')
  expect(settings.name()).toBe('Otto')
  await settings.sync(host)
  expect(settings.name()).toBe('Ada')
})

test('the usual name that is given back in one window holds in the others', async () => {
  const [here, there] = [start(null).settings, start(null).settings]
  // The empty name is kept as '', not null, so follow takes it as a change and clears the name.
  for (const name of ['Otto', '']) {
    await here.setName(name)
    there.follow('name')
    expect(there.name()).toBe(name || null)
  }
})

test('two quick changes reach the Engine in their order, and an unknown end is looked up', async () => {
  const { engine, host, settings } = start({ vuzez_name: 'Ada', vuzez_color: '' })
  await settings.sync(host)
  await Promise.all([settings.setName('Ben'), settings.setColor('#FF8800'), settings.setName('Cleo')])
  expect(engine.values).toEqual({ vuzez_name: 'Cleo', vuzez_color: '#ff8800' })
  const values = engine.values
  engine.values = null
  // The lost write leads to a new read, which is lost too; the store is still bound, so loadLocal
  // leaves 'Cleo' alone.
  expect(await settings.setName('Dora')).toEqual({ kind: 'unconfirmed' })
  expect(settings.name()).toBe('Cleo')
  engine.values = values
  await settings.setName('')
  expect([settings.name(), values!['vuzez_name']]).toEqual([null, ''])
})

test('an Engine without these settings leaves them to this computer', async () => {
  const { host, settings } = start({ vuzez_name: 'Ada' })
  await settings.setName('Ben')
  // There is no vuzez_color row, and both rows are needed to bind, so the local 'Ben' is read
  // again.
  await settings.sync(host)
  expect([settings.name(), settings.isBound()]).toEqual(['Ben', false])
})

test.each([
  ['Full ', 'full', undefined],
  ['still', 'still', undefined],
  ['still now', 'usage', undefined],
  ['name  Big Otto', 'name', 'Big Otto'],
  ['name', 'usage', undefined],
  ['color Amber', 'color', 'amber'],
  ['color #FFAA00', 'color', '#ffaa00'],
  ['color amber patch', 'usage', undefined],
  [' ', 'desktop', undefined],
])('"/vuzez %s" is about %s', (argument, kind, text) => {
  expect(parseVuzezSlash(argument, true)).toEqual({ kind, ...(text && { text }) })
})

test('a colour of one’s own needs an Engine that keeps it', () => {
  expect(parseVuzezSlash('color #ffaa00', false)).toEqual({ kind: 'usage' })
})
