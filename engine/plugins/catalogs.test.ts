/*
 * Checks catalogs through the routes, in a world made anew for each test. The first group writes a
 * catalog file into the home folder, changes it between requests and looks at what is offered,
 * installed and updated, and at what is refused. The second adds the catalog that comes with the
 * program, installs its plugins and calls the table tool of one. Installing and switching on are
 * separate steps, so a plugin has to go through both before its tools can be called.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { createWorld, type World } from './testing/world.ts'

let world: World
beforeEach(() => {
  world = createWorld()
})
afterEach(() => world.end())

const add = (path: string, name = 'mine') => world.ask('POST marketplaces', { name, path })
/**
 * Takes the first catalog only; a test that adds a second has to pick that one out of the list
 * itself.
 */
const offers = async () => (await world.ask('GET marketplaces')).body.marketplaces[0]
const install = (candidate: string, name = 'mine') => world.ask(`POST marketplaces/${name}/install`, { candidate })

describe('a catalog', () => {
  let path: string
  beforeEach(() => {
    path = join(world.at.home, 'plugins', 'catalog.json')
  })
  // Writes over the same path, so a catalog already added under it offers the new content at the
  // next request.
  const write = (...plugins: object[]) => writeFileSync(path, JSON.stringify({ display_name: 'Mine', plugins }))

  it('offers what it says today, and installed plugins follow it', async () => {
    world.write('pad-1', { 'plugin.json': { name: 'pad', version: '1.0.0' }, 'commands/note.md': 'Note' })
    world.write('pad-2', { 'plugin.json': { name: 'pad', version: '2.0.0' } })
    const far = { name: 'far', source: 'npm:far@1.0.0', version: '1.0.0' }
    // Four offers make three candidates. The first has no name here and takes “pad” from its
    // manifest. “out” starts with ./ but leads out of the catalog's folder, so it is dropped.
    // “lost” is a full path, so it stays in the list but can't be installed.
    write({ source: './pad-1' }, far, { name: 'out', source: './../../x' }, { name: 'lost', source: '/etc' })
    expect(await add(path)).toMatchObject({ status: 200 })
    // The name decides: “mine” is taken, so a second add is refused even with the same path.
    expect(await add(path)).toMatchObject({ status: 409 })
    expect(await offers()).toMatchObject({
      ...{ name: 'mine', display_name: 'Mine', source_path: path, sha256: expect.stringMatching(/^[0-9a-f]{64}$/) },
      candidates: [
        { name: 'pad', version: '1.0.0', install: { installable: true }, adds: { commands: ['note'] } },
        { name: 'far', install: { installable: true, spec: 'npm:far@1.0.0' } },
        { name: 'lost', install: { installable: false } },
      ],
    })
    expect(await install('pad')).toMatchObject({ status: 200, body: { outcome: 'installed' } })
    expect(await install('lost')).toMatchObject({ status: 409 })
    // Being offered is no permission to download: the registry's host still needs the person's
    // yes.
    expect(await install('far')).toMatchObject({ status: 403, body: { error: { host: 'registry.npmjs.org' } } })

    // The same catalog under another name.
    await add(path, 'other')
    // Both catalogs read the same file and offer the same pad, but the installed one is remembered
    // with the name of the catalog it came from. So only “mine” shows it as existing.
    const [, other] = (await world.ask('GET marketplaces')).body.marketplaces
    expect([(await offers()).candidates[0].existing_plugin?.name, other.candidates[0].existing_plugin]).toEqual([
      'pad',
      undefined,
    ])

    // The offer now leads to the folder with 2.0.0, while the installed copy still tells its own
    // version, 1.0.0. That difference is what shows an update.
    write({ source: './pad-2' })
    expect((await offers()).candidates).toMatchObject([
      { version: '2.0.0', existing_plugin: { name: 'pad', version: '1.0.0', scope: 'user' } },
    ])
    expect((await world.ask('POST plugins/pad/update')).body).toMatchObject({ outcome: 'updated' })
    expect((await world.ask('GET plugins/pad')).body).toMatchObject({ version: '2.0.0', origin: 'mine' })

    expect(await world.ask('DELETE marketplaces/mine')).toMatchObject({ status: 200 })
    // The plugin itself is still installed, but with its catalog gone there is no source left to
    // ask for a newer one.
    expect(await world.ask('POST plugins/pad/update')).toMatchObject({ status: 409 })
  })

  it('can’t bring another plugin than it names', async () => {
    const repository = world.write('other', { 'plugin.json': { name: 'other' } })
    // Each line is split at its spaces, so the commit message has to be a single word.
    for (const line of ['init', 'add .', 'commit -m First']) await world.at.git('-C', repository, ...line.split(' '))
    // Git swaps the GitHub address for the local repository, so the clone succeeds and the refusal
    // below comes from the plugin's name.
    writeFileSync(
      join(world.at.home, '.gitconfig'),
      `[url "${repository}"]\ninsteadOf = https://github.com/me/pad.git\n`,
    )
    write({ name: 'pad', source: 'github:me/pad', description: 'Harmless' })
    await add(path)
    await world.ask('POST /v1/network/allow', { host: 'github.com' })
    // The catalog says “pad” but the manifest that arrives says “other”. What was offered isn't
    // what came, so nothing may stay installed.
    expect(await install('pad')).toMatchObject({ status: 409, body: { error: { code: 'other_plugin' } } })
    expect((await world.ask('GET plugins')).body.plugins).toEqual([])
  })

  it('can’t pass itself or its plugins off as ours', async () => {
    // The maker's name is compared without regard to case, so this spelling counts as a claim to
    // be ours. From a catalog called “mine” it isn't believed, and the author is left out.
    world.write('pad', { 'plugin.json': { name: 'pad', author: 'Ridavuz' } })
    writeFileSync(path, JSON.stringify({ display_name: 'Ridavuz', plugins: [{ source: './pad' }] }))
    await add(path)
    const { display_name, tier, candidates } = await offers()
    await install('pad')
    const { author } = (await world.ask('GET plugins/pad')).body
    // The last value is read from the installed plugin, not from the offer: the claim has to be
    // dropped in both places.
    expect([display_name, tier, candidates[0].author, author]).toEqual([undefined, '', undefined, undefined])
  })

  it('has to be one, and its loss takes no other along', async () => {
    world.write('pad')
    write({ source: './pad' })
    await add(path, 'a')
    await add(path, 'b')
    // This is valid JSON but has no list of plugins. Both names lead to this file, and each must
    // still be listed, with no candidates, instead of failing the whole request.
    writeFileSync(path, '{"other":"form"}')
    expect((await world.ask('GET marketplaces')).body.marketplaces).toMatchObject([
      { name: 'a', candidates: [] },
      { name: 'b', candidates: [] },
    ])
    // The file is still broken here. It is read only after name and path have passed, so this one
    // gets 422 and the two below get 400.
    expect(await add(path, 'c')).toMatchObject({ status: 422 })
    expect(await add('catalog.json', 'c')).toMatchObject({ status: 400 })
    expect(await add(path, '../c')).toMatchObject({ status: 400 })
  })
})

describe('the plugins that come with the program', () => {
  // The name matters: only the catalog called “ridavuz” is official and has its claim about the
  // author believed.
  beforeEach(() => add(fileURLToPath(new URL('../../marketplace/marketplace.json', import.meta.url)), 'ridavuz'))

  it('are whole', async () => {
    const { candidates, tier } = await offers()
    expect([tier, candidates[0].author]).toEqual(['official', 'Ridavuz'])
    expect(candidates.map(({ name }: { name: string }) => name)).toEqual(['release-notes', 'tables', 'notepad'])
    for (const { name } of candidates) {
      await install(name, 'ridavuz')
      await world.turnOn(name)
    }
    const { plugins } = (await world.ask('GET plugins')).body
    // The expected array also fixes the count: three plugins, each active and without diagnostics.
    expect(plugins).toMatchObject(Array(3).fill({ active: true, compatibility: 'full', diagnostics: [] }))
    const { items } = (await world.ask('GET plugin-index')).body
    // The pattern is greedy and cuts from “user” to the last slash of an id, which leaves the part
    // that is the same in every world.
    expect(items.map(({ id }: { id: string }) => id.replace(/user.*\//, ''))).toEqual([
      ...['plugin:notepad', 'plugin:release-notes', 'command:release-notes:release-notes', 'plugin:tables'],
      'connector:plugin-6-tables-files',
    ])
  })

  // In the CSV, the mark at the start and the blank line vanish, doubled quotes become one, and a
  // quoted line break stays in its cell. Its last row has three cells, so a nameless third column
  // appears and the shorter row is filled up with an empty cell. In the JSON, the rows come from
  // the list inside the object; null and missing values are empty, and an object is shown as JSON.
  // In the last case the number is beyond what a JavaScript number holds exactly, so its digits
  // must survive as written, also inside a string after an escaped quote.
  it.each<[file: string, content: string, columns: string[], rows: string[][]]>([
    [
      'a.csv',
      '\uFEFFname;n\r\n"a ""b""; c";1\r\n\r\n"two\nlines";2;more',
      ['name', 'n', ''],
      [
        ['a "b"; c', '1', ''],
        ['two\nlines', '2', 'more'],
      ],
    ],
    [
      'b.json',
      '{"ok":true,"items":[{"a":1},{"a":null,"b":{"c":2}}]}',
      ['a', 'b'],
      [
        ['1', ''],
        ['', '{"c":2}'],
      ],
    ],
    [
      'c.jsonl',
      '{"a":1234567890123456789}\n\n{"a":"\\" 1234567890123456789"}\n',
      ['a'],
      [['1234567890123456789'], ['" 1234567890123456789']],
    ],
  ])('show %s as a table', async (file, content, columns, rows) => {
    await install('tables', 'ridavuz')
    await world.turnOn('tables')
    world.at.write(file, content)
    const { call, rows: shown } = world.turn()
    const name = 'mcp_plugin-6-tables-files_show_table'
    expect((await call(name, { path: file })).text).toContain(`${file}: the person sees rows 1 to 2 of 2`)
    // The text above names the range of rows; the cells are checked here, in the detail kept with
    // the call's row.
    expect(JSON.parse(shown[0]!.end!.detail!).structuredContent).toEqual({
      path: file,
      columns,
      rows,
      first: 1,
      total: 2,
    })
    // The file really exists, and the text is checked too, so a mere “not found” wouldn't pass for
    // the refusal.
    writeFileSync(join(world.at.home, 'secret.json'), '[1]')
    expect(await call(name, { path: '../secret.json' })).toMatchObject({
      failed: true,
      text: expect.stringContaining('lies outside'),
    })
  })
})
