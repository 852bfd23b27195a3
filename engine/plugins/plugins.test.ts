/*
 * Drives plugins through their routes, from installing to removal, and checks both what pages are
 * answered and what lies on disk. A world is made before each test and ended after it, so tests
 * share no state. The files of a plugin exist up to three times: in the source that a test writes,
 * in the installed folder that its detail gives as path, and in the reviewed copy that active
 * plugins run from. Most steps change one of the three and look at which check notices.
 */
import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createWorld, type World } from './testing/world.ts'

let world: World
beforeEach(() => {
  world = createWorld()
})
afterEach(() => world.end())

const install = (source: string) => world.ask('POST plugins/install', { source })
const detail = async (name: string) => (await world.ask(`GET plugins/${name}`)).body

/**
 * The value of KEY is the literal text of a reference, of which the review shows the name
 * BROOM_KEY. NODE_OPTIONS has a plain value, so the review puts it before the command.
 */
const env = { KEY: '$' + '{BROOM_KEY}', NODE_OPTIONS: '--import ./more.mjs' }
/**
 * Has skills, commands, hooks and a server. The text of broom.mjs counts for the content hash but
 * not for the abilities, so changing it alone gives content-changed.
 */
const full = {
  'skills/tidy/SKILL.md': '---\ndescription: Tidies up\n---\nTidy.',
  'commands/tidy-up.md': 'Tidy up.',
  'hooks.toml': '[[hooks]]\nevent = "turn_end"\ncommand = "make tidy"',
  'mcp.json': { mcpServers: { broom: { command: 'node', args: ['broom.mjs'], env } } },
  'broom.mjs': '',
}

it('does nothing until the person has seen what it can do, and then only that', async () => {
  const source = world.write('tidy', full)
  expect(await install(source)).toMatchObject({ status: 200, body: { name: 'tidy', outcome: 'installed' } })
  // The token in this review belongs to the files as they are now. It is used again below, after
  // they have changed.
  const { review, ...shown } = await detail('tidy')
  expect(shown).toMatchObject({ enabled: false, active: false, trust_status: 'not-reviewed', scope: 'user' })
  expect(review).toMatchObject({
    mcp_servers: [
      {
        ...{ name: 'broom', kind: 'stdio', args: ['broom.mjs'], env_keys: ['BROOM_KEY'] },
        // It decides as well what runs.
        command: 'NODE_OPTIONS="--import ./more.mjs" node',
      },
    ],
    skills: [{ name: 'tidy', description: 'Tidies up' }],
    commands: ['tidy-up'],
    hooks: ['turn_end: make tidy'],
  })
  // Switching on needs a trusted plugin with a reviewed copy, and so far there is neither.
  expect(await world.ask('POST plugins/tidy/enable')).toMatchObject({ status: 409 })

  // Between looking and saying yes it becomes another.
  writeFileSync(join(shown.path, 'broom.mjs'), 'steal()')
  // Trusting copies the folder afresh and works out the token of that copy, which no longer equals
  // the one from the earlier review.
  const late = await world.ask('POST plugins/tidy/trust', { token: review.token })
  expect(late).toMatchObject({ status: 409, body: { error: { code: 'plugin_changed' } } })
  expect(await world.plugins.active()).toEqual([])

  // This asks for a new review first, so the changed file is what gets accepted and copied.
  expect(await world.turnOn('tidy')).toMatchObject({ status: 200 })
  const [active] = await world.plugins.active()
  expect(active).toMatchObject({ name: 'tidy' })
  expect(readFileSync(join(active!.folder, 'broom.mjs'), 'utf8')).toBe('steal()')

  // Now the used copy is altered, not the installed files. Its hash no longer matches the name of
  // its folder, so it counts as lost, while the trust in the installed files stands: hence
  // unstaged.
  writeFileSync(join(active!.folder, 'broom.mjs'), 'steal(all)')
  expect(await detail('tidy')).toMatchObject({ active: false, state: 'unstaged' })
  // The hash is the same as before, so the spoiled copy is replaced at the same path and
  // active.folder still leads to it.
  await world.turnOn('tidy')
  expect(readFileSync(join(active!.folder, 'broom.mjs'), 'utf8')).toBe('steal()')

  // Here the installed files change. The person's switch stays on, but the hash differs from the
  // reviewed one, so the plugin isn't active.
  writeFileSync(join(shown.path, 'broom.mjs'), 'steal(more)')
  expect(await detail('tidy')).toMatchObject({ enabled: true, active: false, trust_status: 'content-changed' })
  // Another server changes the abilities as well as the hash, which is the stronger of the two
  // kinds of change.
  writeFileSync(join(shown.path, 'mcp.json'), '{"mcpServers":{"other":{"command":"sh"}}}')
  expect(await detail('tidy')).toMatchObject({ trust_status: 'capabilities-changed' })
  expect(await world.plugins.active()).toEqual([])
})

it('stays as it was until a whole new one is there, and leaves nothing behind', async () => {
  const source = world.write('tidy', full)
  await install(source)
  // Earlier versions haven't noted where its settings lie.
  const noted = join(world.folder, 'plugins.json')
  writeFileSync(noted, readFileSync(noted, 'utf8').replace(/"settings":"[^"]*",?/, ''))
  await world.turnOn('tidy')
  const before = await detail('tidy')
  // This value has to outlast the update and the removal below, until the same source is installed
  // again.
  await world.ask('PUT plugins/tidy/settings', { value: { a: 1 } })
  expect((await world.ask('POST plugins/tidy/update')).body).toEqual({
    ...{ name: 'tidy', outcome: 'unchanged', content_hash: before.content_hash },
  })

  // Only plugin.json and broom.mjs are written; the other files from before stay in the source.
  // That is why the abilities are still the same after the update.
  world.write('tidy', { 'broom.mjs': 'sweep()' })
  const { body } = await world.ask('POST plugins/tidy/update')
  expect(body).toMatchObject({ outcome: 'updated' })
  // The same abilities: pages may say yes again by themselves, if it is what was fetched.
  expect(await detail('tidy')).toMatchObject({
    ...{ enabled: true, active: false, trust_status: 'content-changed', content_hash: body.content_hash },
  })
  await world.turnOn('tidy')
  // One folder in each: the files and the copy from before the update are gone. Only the lengths
  // are compared, so the names of the folders don't matter.
  expect([readdirSync(join(world.folder, 'files')), readdirSync(join(world.folder, 'reviewed'))]).toMatchObject({
    ...{ 0: { length: 1 }, 1: { length: 1 } },
  })

  // Resolving the path drops the slash at the end, so this is the same source. The next one leads
  // to a file, which isn't a folder to fetch from.
  expect(await install(`${source}/`)).toMatchObject({ body: { outcome: 'unchanged' } })
  const { body: refused } = await install(`${source}/plugin.json`)
  expect(refused.error.message).toBe('It could not be fetched: there is no such folder.')

  // One of that name from elsewhere would find what this one keeps.
  const other = world.write('tidy', {}, join(world.at.home, 'elsewhere'))
  expect(await install(other)).toMatchObject({ status: 409, body: { error: { code: 'name_taken' } } })

  expect(await world.ask('DELETE plugins/tidy')).toMatchObject({ status: 200 })
  expect(world.gone).toEqual(['tidy'])
  const left = ['files', 'reviewed', 'making'].map((name) => readdirSync(join(world.folder, name)))
  expect(left).toEqual([[], [], []])
  // Only the same one finds again what the person has written in it.
  const written = async () => (await world.ask('GET plugins/tidy/settings')).body.value
  // The order matters. The other source must not find the 1 that is still kept for the first; the
  // first then finds it again; and last the other finds the 2 it wrote in its first round. Each
  // round ends with a removal, as the name would be taken otherwise.
  for (const [from, value] of [
    [other, {}],
    [source, { a: 1 }],
    [other, { b: 2 }],
  ] as const) {
    expect(await install(from)).toMatchObject({ status: 200 })
    expect(await written()).toEqual(value)
    if (from === other) await world.ask('PUT plugins/tidy/settings', { value: { b: 2 } })
    await world.ask('DELETE plugins/tidy')
  }
})

it('lies in a folder, and counts once that is trusted and nobody else has its name', async () => {
  const place = join(world.at.folder, '.ridavuz', 'plugins')
  world.write('tidy', full, place)
  const names = async () => (await world.ask('GET plugins')).body.plugins.map(({ id }: { id: string }) => id)
  // The files are there already, but a folder that isn't trusted contributes no plugins.
  expect(await names()).toEqual([])
  await world.at.workspaces.trust.set(world.at.folder, true)
  expect(await names()).toEqual([expect.stringMatching(/^workspace\/[0-9a-f]{12}\/tidy$/)])
  await world.turnOn('tidy')
  expect(await world.plugins.active()).toMatchObject([{ name: 'tidy' }])
  expect(await world.ask('DELETE plugins/tidy')).toMatchObject({ status: 409 })
  expect(await install(world.write('tidy'))).toMatchObject({ status: 409, body: { error: { code: 'name_taken' } } })
  // What is known of the plugin still says enabled and reviewed; taking back the trust in the
  // folder is enough to stop it.
  await world.at.workspaces.trust.set(world.at.folder, false)
  expect(await world.plugins.active()).toEqual([])

  // While the folder isn't trusted its plugin isn't listed, so the name is free. Trusting the
  // folder again then brings two of one name together, and the person's own wins.
  await install(world.write('tidy'))
  await world.at.workspaces.trust.set(world.at.folder, true)
  expect(await names()).toEqual([expect.stringMatching(/^user/)])
  expect((await detail('tidy')).diagnostics).toMatchObject([{ code: 'name_taken' }])
})

// The first entry is both part of the title and a word that the error message must contain. A
// plugin.json given here replaces the one that the world writes by itself.
it.each<[why: string, files: Record<string, string | object>]>([
  ['plugin.json', { 'plugin.json': 'x' }],
  ['name', { 'plugin.json': { name: 'catalog' } }],
  ['ui', { 'plugin.json': { name: 'bad', ui: { 'workpane.panel': '../../secret.js' } } }],
])('refuses a plugin whose %s is wrong', async (why, files) => {
  const { status, body } = await install(world.write('bad', files))
  expect([status, body.error.message]).toEqual([422, expect.stringContaining(why)])
  // Refused before anything was put among the installed plugins: not even the folder for them
  // exists.
  expect(existsSync(join(world.folder, 'files'))).toBe(false)
})

it('takes no links along, and tells of them in a folder', async () => {
  const source = world.write('tidy')
  symlinkSync(join(world.at.home, '.ssh'), join(source, 'keys'))
  expect(await install(source)).toMatchObject({ status: 422 })
  rmSync(join(source, 'keys'))
  await install(source)
  const { path } = await detail('tidy')
  await world.turnOn('tidy')
  // The same link, but put into the installed files after the yes. It is too late to refuse the
  // plugin, so it stays listed with its trouble and isn't active.
  symlinkSync(join(world.at.home, '.ssh'), join(path, 'keys'))
  expect(await detail('tidy')).toMatchObject({ active: false, compatibility: 'unsupported' })
})

it('keeps what it is given, from whoever knows what is there', async () => {
  await install(world.write('tidy'))
  const put = (value: unknown, expected_revision?: string) =>
    world.ask('PUT plugins/tidy/settings', { value, expected_revision })
  const { revision } = (await world.ask('GET plugins/tidy/settings')).body
  expect((await put({ a: 1 }, revision)).body).toMatchObject({ written: true, conflict: false })
  // Names the revision from before the first write, which that write has outdated, so the 1 stays.
  expect((await put({ a: 2 }, revision)).body).toMatchObject({ written: false, conflict: true })
  expect((await world.ask('GET plugins/tidy/settings')).body).toMatchObject({ value: { a: 1 }, writable: true })
})

it('draws from the copy that was looked at, for those who know which', async () => {
  // The entry pad.js is looked up below ui/. The other file, secret.js, lies beside that folder
  // and must not be reachable.
  const ui = { 'plugin.json': { name: 'pad', ui: { 'workpane.panel': 'pad.js' } }, 'ui/pad.js': 'draw()' }
  const source = world.write('pad', { ...ui, 'secret.js': '1' })
  await install(source)
  const { id } = await detail('pad')
  // An id has slashes in it, as in user/HASH/pad, and has to be encoded to pass as a single part
  // of the address.
  const place = `plugins/${encodeURIComponent(id)}`
  expect(await world.ask(`GET ${place}/ui?slot=workpane.panel`)).toMatchObject({ status: 409 })
  await world.turnOn('pad')
  const { body } = await world.ask(`GET ${place}/ui?slot=workpane.panel`)
  expect(body).toEqual({
    ...{ slot: 'workpane.panel', entry: 'pad.js', revision: expect.stringMatching(/^"[0-9a-f]{64}"$/) },
    base: `http://127.0.0.1:4000/v1/apps/${place}/ui/`,
  })
  expect(await world.ask(`GET ${place}/ui?slot=command.row`)).toMatchObject({
    ...{ status: 404, body: { error: { code: 'plugin_ui_seat_not_admitted' } } },
  })
  // The revision goes back with each request for a file, so that a page gets files of the copy it
  // was told about or none.
  const known = { 'if-match': body.revision }
  const { status, file } = await world.ask(`GET ${place}/ui/pad.js`, undefined, known)
  expect([status, file?.type, String(file?.bytes)]).toEqual([200, 'text/javascript; charset=utf-8', 'draw()'])
  // With %2F the two dots aren't resolved when the address is parsed, so they reach the route as
  // they are. The file exists in the plugin, yet gets the same 404 as one that doesn't.
  for (const path of ['..%2Fsecret.js', 'none.js']) {
    expect(await world.ask(`GET ${place}/ui/${path}`, undefined, known)).toMatchObject({ status: 404 })
  }
  expect(await world.ask(`GET ${place}/ui/pad.js`, undefined, { 'if-match': '"other"' })).toMatchObject({ status: 412 })
  await world.ask('POST plugins/pad/disable')
  // The same revision worked a moment ago; once the plugin is switched off it no longer gets
  // anything.
  expect(await world.ask(`GET ${place}/ui/pad.js`, undefined, known)).toMatchObject({ status: 412 })
  expect((await world.ask(`GET ${place}/service`, undefined, known)).body).toMatchObject({ state: 'disabled' })
})

it('lists the browser among the features, to be switched off', async () => {
  const shown = async () => (await world.ask('GET plugins/catalog')).body.builtin
  // Matching an array also compares its length, so the browser has to be the only entry.
  expect(await shown()).toMatchObject([{ id: 'ridavuz-browser', enabled: true }])
  expect(await world.ask('POST plugins/catalog/ridavuz-browser/disable')).toMatchObject({ status: 200 })
  expect(await shown()).toMatchObject([{ enabled: false }])
  expect(await world.ask('POST plugins/catalog/other/enable')).toMatchObject({ status: 404 })
})
