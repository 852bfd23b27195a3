/*
 * Checks through the routes where profiles are gathered from, which one wins an id, and when
 * saving and deleting are refused. Each test gets a fixture of its own, fills it with `put` and
 * calls the handlers of `engineOn` directly, without a server. Profiles are read from disk on
 * every request, so one engine sees files and trust that change between two calls.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, it, onTestFinished } from 'vitest'
import type { AgentProfileDocument, EngineProfile } from '#core/engine/profiles.ts'
import { createFixture, type Fixture } from '#engine/workspace/fixture.ts'
import { profileRoutes } from './profileRoutes.ts'
import { createProfiles } from './profiles.ts'

let at: Fixture
/**
 * A function, because `at` is only set once a test begins.
 */
const plugin = () => join(at.home, 'plugin')
/**
 * Paths start at the home folder; the workspace is `project` inside it.
 */
const put = (path: string, text: string) => {
  mkdirSync(dirname(join(at.home, path)), { recursive: true })
  writeFileSync(join(at.home, path), text)
}
beforeEach(() => {
  at = createFixture()
  onTestFinished(at.remove)
})

function engineOn(workspace: string) {
  const profiles = createProfiles({
    ...{ workspaces: at.workspaces, workspace, environment: { HOME: at.home } },
    // The folder needn't exist: until a test puts a file there, the plugin just yields no
    // profiles.
    plugins: async () => [{ name: 'notes', displayName: 'Notes', folder: plugin() }],
  })
  const routes = profileRoutes(profiles)
  // An `id` of null asks for the list. The route is picked by its pattern and gets the id as a
  // parameter, so no URL is parsed.
  async function ask<Body>(method: string, id: string | null, body?: object, revision = '') {
    const path = `/v1/fleet/profiles${id === null ? '' : '/{id}/document'}`
    const route = routes.find((one) => one.method === method && one.path === path)!
    const asked = { params: { id: id ?? '' }, query: new URLSearchParams(), headers: { 'if-match': `"${revision}"` } }
    return (await route.handle({ ...asked, body, signal: new AbortController().signal })) as {
      status: number
      body: Body & { error?: { message: string } }
    }
  }
  const list = async () => {
    const { body } = await ask<{ profiles: EngineProfile[]; load_error: string | null }>('GET', null)
    // Built-in ones are left out, so that the expected lists name just what a test has put there.
    const own = body.profiles.filter(({ origin }) => origin !== 'built-in')
    return { own: own.map(({ id, origin }) => `${origin} ${id}`), error: body.load_error, all: body.profiles }
  }
  return { ask, list, profiles }
}

it('gathers profiles from where a person has them, those of the folder only once it is trusted', async () => {
  const { list, profiles } = engineOn(at.folder)
  expect(await list()).toMatchObject({ own: [], error: null })
  expect((await list()).all.length).toBeGreaterThan(2)
  put('project/.ridavuz/agents/scribe.toml', 'model = "small"\n[instructions]\ntext = "Write."')
  put('project/.ridavuz/agents/broken.toml', 'a = = b')
  // Files are read in order of name, so `scribe.toml`, whose id comes from its file name, is there
  // first and this one is reported.
  put('project/.ridavuz/agents/twin.toml', 'id = "scribe"')
  // Holds the id `scribe` while the folder isn't trusted, then gives way to the project's without
  // a problem being reported.
  put('.ridavuz/agents/mine.toml', 'id = "scribe"')
  put('.ridavuz/agents/other.toml', 'persona = "Old."')
  put('plugin/agents/noter.toml', '')
  put('.claude/agents/judge.md', '---\nname: judge\ndescription: Judges: all\n---\nJudge.')
  // Its name makes no valid id, yet `error` stays null, since problems from `.claude` are dropped.
  put('.claude/agents/Not one.md', '')
  expect(await list()).toMatchObject({
    own: ['personal scribe', 'personal other', 'plugin noter', 'claude judge'],
    error: null,
  })
  await at.workspaces.trust.set(at.folder, true)
  expect(await list()).toMatchObject({
    own: ['project scribe', 'personal other', 'plugin noter', 'claude judge'],
    error:
      '.ridavuz/agents/broken.toml: line 1 isn’t TOML.\n.ridavuz/agents/twin.toml: there is another one called “scribe”.',
  })
  expect(await profiles.find('scribe')).toMatchObject({ instructions: 'Write.', model: 'small' })
  expect(await profiles.find('judge')).toMatchObject({ instructions: 'Judge.', description: 'Judges: all' })
})

it('saves what was seen, and deletes only what lies in the folder', async () => {
  await at.workspaces.trust.set(at.folder, true)
  const file = join(at.folder, '.ridavuz/agents/scribe.toml')
  put('project/.ridavuz/agents/scribe.toml', 'model = "small"\r\n')
  put('.ridavuz/agents/mine.toml', '')
  const { ask } = engineOn(at.folder)
  const { body: seen } = await ask<AgentProfileDocument>('GET', 'scribe')
  expect(seen).toMatchObject({ path: file, text: 'model = "small"\r\n', writable: true })
  // Unless told otherwise it sends the revision first seen, which is stale after the first save.
  const save = (text: string, revision = seen.revision) =>
    ask<AgentProfileDocument>('PUT', 'scribe', { text }, revision)
  const saved = await save('model = "large"')
  expect([saved.status, readFileSync(file, 'utf8')]).toEqual([200, 'model = "large"'])
  expect(saved.body.revision).toBe((await ask<AgentProfileDocument>('GET', 'scribe')).body.revision)
  // Its answer was lost.
  expect((await save('model = "large"')).status).toBe(200)
  // Same stale revision as before, but a text that isn't in the file, so it is refused.
  expect((await save('model = "huge"')).status).toBe(412)
  // With the current revision the save gets as far as the check of its text.
  for (const text of ['id = "another"', 'a = = b']) expect((await save(text, saved.body.revision)).status).toBe(422)
  expect(readFileSync(file, 'utf8')).toBe('model = "large"')

  expect((await ask('PUT', 'explorer', { text: '' })).status).toBe(403)
  // `mine` is a personal profile, `scribe` one of the folder.
  expect([(await ask('DELETE', 'mine')).status, (await ask('DELETE', 'scribe')).status]).toEqual([403, 200])
  expect(existsSync(file)).toBe(false)
  // No other source steps in: the empty `mine.toml` goes by its file name.
  expect((await ask('GET', 'scribe')).status).toBe(404)
})
