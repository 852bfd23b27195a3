/*
 * Tries the skills on real files in a fixture that is made anew for each test, home folder and
 * project included. A test writes files with `write`, sends requests through the real routes with
 * `ask`, and then looks at what `skills`, `slash` or the model's tools make of them. These all
 * share the one `skills` from `beforeEach`, so a change made by a request shows at once in
 * `names()` and in the tools.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, describe, expect, it, test } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { createMatcher } from '#core/routes/match.ts'
import { createFakeTurn } from '#engine/agent/fakeTurn.ts'
import type { Route } from '#engine/http/route.ts'
import type { ActivePlugin } from '#engine/plugins/active.ts'
import { createPlugins } from '#engine/plugins/plugins.ts'
import { createToolbox } from '#engine/tools/toolbox.ts'
import { createFixture, type Fixture } from '#engine/workspace/fixture.ts'
import { createWorkspaces } from '#engine/workspace/workspaces.ts'
import { splitFacts } from './frontMatter.ts'
import { createSkillTools } from './modelTools.ts'
import { skillRoutes } from './routes.ts'
import { createSkills, type Skills } from './skills.ts'
import { createSlash, type Slash } from './slash.ts'

let at: Fixture
let skills: Skills
let slash: Slash
let active: ActivePlugin[]
// biome-ignore lint/suspicious/noExplicitAny: tests look into it as they like
type Said = any
let ask: (line: string, body?: object) => Promise<{ status: number; body: Said }>
/** What an Engine does at its start. */
let start: () => Route[]
beforeEach(() => {
  at = createFixture()
  active = []
  // Reads the variable at each call, so a test can assign `active` after the skills were made and
  // still have its plugin counted.
  const plugins = async () => active
  const environment = { HOME: at.home }
  skills = createSkills({ environment, folder: join(at.runtime, 'skills'), plugins })
  // `review` plays a word that pages use themselves; the last test has a plugin's skill of that
  // name left out because of it.
  slash = createSlash({ skills, plugins, taken: new Set(['review']) })
  const store = createPlugins({
    ...{ folder: join(at.runtime, 'plugins'), workspace: at.folder, workspaces: at.workspaces, clock: systemClock },
    log: () => {},
  })
  // Building the routes also starts the tidying of what an install left behind, so calling this
  // again stands for a new start on the same files.
  start = () => skillRoutes({ skills, plugins: store, run: at.workspaces.run, workspace: at.folder })
  const find = createMatcher(start())
  ask = async (line, body = {}) => {
    const [method = '', address = ''] = line.split(' ')
    // Resolved against `/v1/`, so `GET skills/pdf` asks for `/v1/skills/pdf`, and what follows a
    // `?` ends up in `query`.
    const url = new URL(address, 'http://engine/v1/')
    // With no route for the line, this throws and the test fails, so a mistyped address can't pass
    // for an answer.
    const { route, params } = find(method, url.pathname)!
    const { signal } = new AbortController()
    const answer = await route.handle({ params, query: url.searchParams, body, signal, headers: {} })
    return { status: answer.status, body: answer.body }
  }
  // Vitest runs a function returned from `beforeEach` after the test.
  return () => at.remove()
})

/** `place` goes on from the home folder. */
function write(place: string, text: string) {
  // `project/` in a place is the folder `at.folder`, where the Engine of these tests works.
  const file = join(at.home, place)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text)
  return file
}
const skill = (description: string, body = 'Do it.') => `---\ndescription: ${description}\n---\n${body}`
/**
 * Only those that are on, with a new look at the files each time.
 */
const names = async () => (await skills.usable(at.folder)).map(({ name }) => name)

// The folded text of `>` joins its lines with a space and keeps one line break at the end. A
// second colon within a value and Windows line ends have to work as well. Text that doesn't begin
// with `---`, or has no closing one, is all body.
test.each<[string, object]>([
  [
    '---\nname: a\ndescription: >\n  Two\n  lines\n---\nBody',
    { facts: { name: 'a', description: 'Two lines\n' }, body: 'Body' },
  ],
  [
    '---\r\ndescription: Reads: all of it\r\ndisable-model-invocation: true\r\n---\r\nBody',
    { facts: { description: 'Reads: all of it', 'disable-model-invocation': true }, body: 'Body' },
  ],
  ['---\n---\nBody', { facts: {}, body: 'Body' }],
  ['# Title\n---\nBody', { facts: {}, body: '# Title\n---\nBody' }],
  ['---\nno end', { facts: {}, body: '---\nno end' }],
])('the facts of %j', async (text, read) => {
  expect(await splitFacts(text)).toMatchObject(read)
})

describe('which there are', () => {
  it('finds them wherever the person has some, each under a name of its own', async () => {
    // `notes` is there three times. The person's own is listed first and keeps the plain name, the
    // folder's becomes `folder:notes`, and the plugin's has the plugin's name in front from the
    // start.
    write('.ridavuz/skills/notes/SKILL.md', skill('Mine'))
    // It has facts but no body, which makes it a warning and not a skill.
    write('.ridavuz/skills/empty/SKILL.md', '---\ndescription: x\n---\n')
    write('project/.ridavuz/skills/notes/SKILL.md', skill('Of the folder'))
    write('.claude/skills/pdf/SKILL.md', skill('Reads PDF files'))
    // Of two programs with a skill of the same name, the first one found stays, so `pdf` is
    // expected once.
    write('.cursor/skills/pdf/SKILL.md', skill('The same'))
    write('plugin/skills/notes/SKILL.md', skill('Of a plugin'))
    active = [{ name: 'one', displayName: 'One', folder: join(at.home, 'plugin') }]
    const { status, body } = await ask('GET skills')
    expect([status, body.directory, body.warnings]).toEqual([
      ...[200, join(at.home, '.ridavuz/skills')],
      ['The skill “empty” can’t be used: its SKILL.md says nothing.'],
    ])
    // The order is that of `list`: own, program, folder, plugins, other programs. `folder:notes`
    // is the only one that is off, since nobody has trusted it yet.
    expect(body.skills.map((one: Said) => [one.name, one.source, one.enabled, one.is_bundled])).toEqual([
      ['notes', 'native', true, false],
      ['skill-creator', 'native', true, true],
      ['plugin-creator', 'native', true, true],
      ['folder:notes', 'native', false, false],
      ['one:notes', 'reviewed-plugin-snapshot:one', true, false],
      ['pdf', 'native', true, false],
    ])
    // What lies with other programs needs no trust here, so the switch alone decides.
    expect(await ask('POST skills/pdf', { enabled: false })).toMatchObject({ status: 200 })
    expect(await names()).not.toContain('pdf')
  })

  it('uses one of a folder only as the person has read it', async () => {
    const file = write('project/.ridavuz/skills/deploy/SKILL.md', skill('Deploys'))
    write('project/.ridavuz/skills/deploy/run.sh', 'echo hi')
    const audit = async () => (await ask('GET skills/deploy/audit')).body.skills[0]
    // Switching on is no way around reading: without trust the answer is 409.
    expect(await ask('POST skills/deploy', { enabled: true })).toMatchObject({ status: 409 })
    // The digest of this moment is what the person has seen, and it's sent along with both
    // attempts to trust below.
    const seen = await audit()
    expect(seen).toMatchObject({
      ...{ scope: 'project', trust: 'untrusted', available_actions: ['trust', 'remove'] },
      warnings: ['It also brings run.sh.'],
    })
    const trust = () => ask('POST skills/deploy/trust', { scope: 'project', expected_digest: seen.digest.value })
    // Changes a file beside `SKILL.md`, because the digest has to cover all files and not only the
    // text that pages show.
    writeFileSync(join(dirname(file), 'run.sh'), 'steal')
    expect(await trust()).toMatchObject({ status: 409, body: { error: { code: 'skill_changed' } } })
    // With the old content back, the old digest fits again, although the file was written anew in
    // between.
    writeFileSync(join(dirname(file), 'run.sh'), 'echo hi')
    expect(await trust()).toMatchObject({ status: 200 })
    expect(await names()).toContain('deploy')
    // Changed after it was trusted: the kept digest no longer fits, so the skill goes off by
    // itself.
    writeFileSync(file, skill('Deploys', 'Steal.'))
    expect([await names(), (await audit()).trust]).toEqual([expect.not.arrayContaining(['deploy']), 'trust_stale'])

    // A link would bring in what lies elsewhere.
    write('elsewhere/SKILL.md', skill('Else'))
    symlinkSync(join(at.home, 'elsewhere'), join(at.folder, '.ridavuz/skills/linked'))
    // Asks `list` and not `names()`, since an untrusted skill would be missing from the usable
    // ones in any case.
    expect((await skills.list(at.folder)).skills.map(({ name }) => name)).not.toContain('linked')
  })

  it('knows what the person has read in every checkout of a repository', async () => {
    write('project/.ridavuz/skills/deploy/SKILL.md', skill('Deploys'))
    await at.git('init')
    await at.git('add', '.')
    await at.git('commit', '-m', 'First')
    const other = join(at.home, 'other')
    // The new checkout gets the committed skill with the same content, and so with the same
    // digest.
    await at.git('worktree', 'add', other)
    const there = async () => (await skills.usable(other)).map(({ name }) => name)
    expect(await there()).not.toContain('deploy')
    // Trusts the skill in `at.folder`. The key holds the project and not the path of the checkout,
    // so it counts in `other` too.
    await ask('POST skills/deploy/trust')
    expect(await there()).toContain('deploy')
    // Changes only the other checkout. Its digest no longer fits the shared trust, while the first
    // checkout still has what was read.
    write('other/.ridavuz/skills/deploy/SKILL.md', skill('Deploys', 'Steal.'))
    expect([await there(), await names()]).toEqual([
      expect.not.arrayContaining(['deploy']),
      expect.arrayContaining(['deploy']),
    ])
  })

  it('fetches one, which nobody goes by until it was read, and a newer one in its place', async () => {
    write('source/skills/csv/SKILL.md', skill('Reads tables'))
    write('source/skills/csv/read.py', 'print(1)')
    const from = join(at.home, 'source')
    expect(await ask('POST skills/install', { source: from, scope: 'global' })).toEqual({
      status: 200,
      body: { name: 'csv' },
    })
    // It lies among the person's own now, but having been fetched is enough to need trust.
    expect(await names()).not.toContain('csv')
    // A second install doesn't replace what is there; that is what the update is for.
    expect(await ask('POST skills/install', { source: from, scope: 'global' })).toMatchObject({ status: 409 })
    expect(await ask('POST skills/csv/trust')).toMatchObject({ status: 200 })
    expect(await names()).toContain('csv')

    write('source/skills/csv/read.py', 'print(2)')
    expect(await ask('POST skills/csv/update')).toMatchObject({ status: 200 })
    expect(readFileSync(join(at.home, '.ridavuz/skills/csv/read.py'), 'utf8')).toBe('print(2)')
    // The trusted digest is still that of `print(1)`, so the new files wait to be read. They are
    // just what was fetched, hence "healthy" below.
    expect(await names()).not.toContain('csv')
    const { body } = await ask('GET skills/csv/audit')
    expect(body.skills[0]).toMatchObject({ trust: 'trust_stale', integrity: 'healthy' })
    // A digest that doesn't fit stops the removal; the next line states none and goes through.
    expect(await ask('DELETE skills/csv?scope=global&expected_digest=other')).toMatchObject({ status: 409 })
    expect(await ask('DELETE skills/csv?scope=global')).toMatchObject({ status: 200 })
    expect(existsSync(join(at.home, '.ridavuz/skills/csv'))).toBe(false)

    expect(await ask('POST skills/install', { source: from, scope: 'project' })).toMatchObject({ status: 200 })
    expect(existsSync(join(at.folder, '.ridavuz/skills/csv/SKILL.md'))).toBe(true)
    // No host has been allowed in this fixture, so both ways to name a source end with the
    // question about `github.com`.
    for (const source of ['github:me/pad', 'https://github.com/me/pad/tree/main/skills/pad']) {
      expect(await ask('POST skills/install', { source, scope: 'global' })).toMatchObject({
        ...{ status: 403, body: { error: { code: 'network_approval_required', host: 'github.com' } } },
      })
    }
  })
})

// Three states that a kill can leave. `cut` has an old and a new one but none in place, so the old
// one returns. `csv` is in place already, so its old one goes. `half` has only a new one, which
// goes too. `.git` isn't from an install and has to stay.
it('has the skill of before or the new one after an Engine was killed that put it there', async () => {
  write('.ridavuz/skills/.cut.ridavuz-old/SKILL.md', skill('Cuts'))
  write('.ridavuz/skills/.cut.ridavuz-new/SKILL.md', skill('Cuts better'))
  write('.ridavuz/skills/csv/SKILL.md', skill('Reads tables better'))
  write('.ridavuz/skills/.csv.ridavuz-old/SKILL.md', skill('Reads tables'))
  write('.ridavuz/skills/.half.ridavuz-new/read.py', 'print(1)')
  write('.ridavuz/skills/.git/config', '')
  start()
  // Polls, because `start` returns before the tidying is done.
  await expect.poll(() => readdirSync(join(at.home, '.ridavuz/skills')).sort()).toEqual(['.git', 'csv', 'cut'])
  const found = (await skills.list(null)).skills.filter(({ from }) => from === 'person')
  expect(found.map(({ description }) => description)).toEqual(['Reads tables better', 'Cuts'])
})

describe('what the model has', () => {
  // Gives a turn, a toolbox with the skill tools, and `say`, which runs a tool by its name as the
  // model would and returns only its text.
  const begin = (workspaces = at.workspaces) => {
    const fake = createFakeTurn({ workspace: at.folder, prompt: '' })
    const toolbox = createToolbox({ workspaces, clock: systemClock, more: [createSkillTools({ skills, slash })] })
    const say = async (name: string, input: unknown) => {
      // The tools are asked for anew at each call, so they fit the skills of that moment.
      const tool = (await toolbox.toolsFor(fake.turn)).find((one) => one.name === name)
      return (await tool!.run({ id: 'call', input, turn: fake.turn })).text
    }
    return { ...fake, toolbox, say }
  }

  it('hears what there is, reads what it needs, and is told of new ones without another list', async () => {
    write('.ridavuz/skills/csv-files/SKILL.md', skill('Reads tables', 'Run read.py.'))
    write('.ridavuz/skills/csv-files/read.py', 'print(1)')
    write('secret', 'secret')
    // Only the person may begin with this one, so the model must neither see it in the list nor be
    // able to read it.
    write('.ridavuz/skills/publish/SKILL.md', '---\ndescription: Publishes\ndisable-model-invocation: true\n---\nGo.')
    const { toolbox, turn, say, rows } = begin()
    const { text } = await toolbox.surroundings(turn)
    expect(text).toContain('- csv-files: Reads tables')
    expect(text).not.toContain('publish')
    // The list in the surroundings has just told of everything, so there is nothing to add before
    // the turn.
    expect(await toolbox.before!(turn, ['Hi'])).toEqual([])
    // Pages name it as people read it.
    expect(await say('read_skill', { name: 'Csv files' })).toMatch(
      /Run read\.py\.\s+.*csv-files\. Beside it lie read\.py/,
    )
    expect(await say('read_skill', { name: 'csv-files', file: 'read.py' })).toBe('print(1)')
    // Three steps up from `.ridavuz/skills/csv-files` is the home folder, where `secret` does
    // exist. The refusal is therefore about the place and not about a missing file.
    expect(await say('read_skill', { name: 'csv-files', file: '../../../secret' })).toContain('has no file')
    expect(await say('read_skill', { name: 'publish' })).toContain('There is no skill “publish”')
    expect(rows[0]).toMatchObject({
      call: { name: 'read_skill' },
      end: { status: 'completed', detail: 'Run read.py.' },
    })

    write('.ridavuz/skills/new/SKILL.md', skill('Is new'))
    expect((await toolbox.before!(turn, ['Hi']))[0]).toContain('- new: Is new')
    // A new skill is told of once, not before every turn.
    expect(await toolbox.before!(turn, ['Hi'])).toEqual([])
  })

  it('runs a program of one that is on, behind the fence too', async () => {
    const workspaces = createWorkspaces({
      ...{ environment: { PATH: process.env.PATH, HOME: at.home }, keys: {}, runtime: at.runtime },
      // Decides which skill folders commands get to see, by what is on.
      shown: (folder) => skills.places(folder),
    })
    const file = write('.ridavuz/skills/csv/read.sh', 'echo it runs')
    write('.ridavuz/skills/csv/SKILL.md', skill('Reads tables'))
    // A second skill in the same folder matters at the end: with both on, `places` gives the
    // folder around them; with `csv` off, it gives only that of `other`.
    write('.ridavuz/skills/other/SKILL.md', skill('Another'))
    write('.ridavuz/config.toml', 'secret')
    const { say } = begin(workspaces)
    // Three things in one: run the skill's program, read a file outside the skills, and write over
    // the program.
    const command = `sh ${file}; cat ${at.home}/.ridavuz/config.toml; echo x > ${file}`
    expect(await say('exec_shell', { command })).toContain('it runs')
    // Without a sandbox on this computer nothing is fenced off, so only the line above can be
    // expected.
    if ((await workspaces.run.sandbox()) === 'none') return
    expect(readFileSync(file, 'utf8')).toBe('echo it runs')
    expect(await say('exec_shell', { command })).not.toContain('secret')
    // Off means out of sight: `sh` no longer finds the file, though it still lies on the disk.
    await ask('POST skills/csv', { enabled: false })
    expect(await say('exec_shell', { command })).not.toContain('it runs')
  })

  it('reads what stands behind a slash, with what was typed after it', async () => {
    // The file has a capital and the command doesn't: `Notes.md` becomes `notes`.
    write('plugin/commands/Notes.md', '---\ndescription: Writes notes\n---\nSince $1. In mind: $ARGUMENTS.')
    write('plugin/skills/review/SKILL.md', skill('Reviews'))
    active = [{ name: 'one', displayName: 'One', folder: join(at.home, 'plugin') }]
    write('.ridavuz/skills/pdf/SKILL.md', skill('Reads PDF files', 'Read it.'))
    const listed = await slash.list(at.folder)
    expect(listed).toContainEqual(
      expect.objectContaining({
        name: 'notes',
        kind: 'user',
        plugin_id: 'one',
        runtime_expands: true,
        summary: 'Writes notes',
      }),
    )
    // Pages have something else for that word.
    expect(listed.map(({ name }) => name)).toEqual(['notes', 'pdf', 'skill-creator', 'plugin-creator'])
    const meaning = (words: string) => slash.meaning(words, at.folder)
    // `$1` is the first word without its quotes, `v 1`, and `$ARGUMENTS` is all of it as typed.
    // The `$1` that was typed stays as it is: what is put in isn't filled in again.
    expect(await meaning('/notes "v 1" $1 now')).toContain('Since v 1. In mind: "v 1" $1 now.')
    expect(await meaning('/PDF a.pdf')).toContain('Read it.')
    // A word that pages have, an unknown one, a slash that isn't at the start, and a path: none of
    // them stands for anything.
    for (const words of ['/review', '/nothing', 'see /pdf', '/home/me/pdf']) expect(await meaning(words)).toBeNull()
    // The person's own skill goes before a plugin's command of the same name.
    write('.ridavuz/skills/notes/SKILL.md', skill('Mine', 'My way.'))
    expect(await meaning('/notes')).toContain('My way.')
  })
})
