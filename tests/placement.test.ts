import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { pause, systemClock } from '#core/clock.ts'
import type { Placement } from '#core/engine/placements.ts'
import { createLaunch } from '#platform/computers/machine.ts'
import { startPlatform } from '#platform/platform.ts'
import { signInAs } from '#platform/testing/person.ts'
import { signIn, withPlatform } from './helpers/account.ts'
import { engineProgram, startEngine } from './helpers/engine.ts'
import { placeForTest, startForTest } from './helpers/forTest.ts'
import type { Place } from './helpers/place.ts'
import { killIfThere, until } from './helpers/processes.ts'
import { windowOf } from './helpers/window.ts'

/** Its computers are as real as can be: Engines in sandboxes. */
async function createCloud(place: Place) {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-cloud-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  const log = (_: string) => {}
  const settings = join(place.environment['RIDAVUZ_HOME']!, 'config.toml')
  const launch = await createLaunch({
    ...{ program: engineProgram, settings, environment: process.env, clock: systemClock, log },
  })
  let port = 0
  async function startCloud() {
    const platform = await startPlatform({ folder, launch, port, log })
    port = Number(new URL(platform.url).port)
    onTestFinished(platform.stop)
    return platform
  }
  return { startCloud, first: await startCloud() }
}

/** A person's computer and a cloud, without a window. */
async function twoPlaces() {
  const place = placeForTest()
  const { startCloud, first } = await createCloud(place)
  const own = join(place.root, 'platform.toml')
  writeFileSync(own, `platform_url = "${first.url}"\n`)
  Object.assign(place.environment, { RIDAVUZ_PLATFORM_FILE: own, RIDAVUZ_SECRET_BACKEND: 'file' })

  const project = join(place.root, 'tidepool')
  mkdirSync(project)
  const git = (...args: string[]) => execFileSync('git', args, { cwd: project, encoding: 'utf8' }).trim()
  const write = (name: string, text: string) => writeFileSync(join(project, name), text)
  git('init', '--quiet', '--initial-branch=main')
  git('config', 'user.name', 'Ada')
  git('config', 'user.email', 'ada@ridavuz.test')
  for (const name of ['kept', 'gone', 'changed']) write(name, name)
  write('.gitignore', 'secret\n')
  git('add', '.')
  git('commit', '--quiet', '-m', 'First')
  git('rm', '--quiet', 'gone')
  write('changed', 'changed here')
  write('staged', 'staged')
  git('add', 'staged')
  write('new', 'new')
  write('secret', 'stays')

  const engine = await startEngine(place, project)
  const startAgain = () => startEngine(place, project)
  const bundle = await signInAs('Ada', first.url)
  const { revision } = await engine.request<{ revision: string }>('GET', '/v1/account/status')
  const claimed = await engine.request<{ revision: string }>('POST', '/v1/account/claim', {
    expectedRevision: revision,
  })
  await engine.request('POST', '/v1/account/import', { expectedRevision: claimed.revision, auth: bundle })

  const session = await signInAs('Ada', first.url)
  /** As a page of the cloud conversation. */
  async function cloud(method: string, path: string, body?: object) {
    const headers = { authorization: `Bearer ${session.accessToken}`, 'content-type': 'application/json' }
    const answer = await fetch(first.url + path, { method, headers, ...(body && { body: JSON.stringify(body) }) })
    // biome-ignore lint/suspicious/noExplicitAny: each question knows its answer
    return (await answer.json()) as any
  }
  const { environments } = await cloud('GET', '/api/environments')
  return { project, git, engine, startAgain, cloud, first, startCloud, environment: environments[0].id as string }
}

type Places = Awaited<ReturnType<typeof twoPlaces>>

const placementOf = async ({ engine }: Pick<Places, 'engine'>, thread: string) =>
  (await engine.request<{ placement: Placement | null }>('GET', `/v1/placements?thread_id=${thread}`)).placement

const arrived = (places: Pick<Places, 'engine'>, thread: string, state: string) =>
  until(`it is ${state}`, async () => (await placementOf(places, thread))?.state === state, 60_000)

test('a conversation goes on in the cloud with all that was open, and comes back with all that was done there', async () => {
  const places = await twoPlaces()
  const { engine, cloud, project, git, environment } = places
  const thread = await engine.begin(project)
  await engine.say(thread, 'list')
  await engine.events(thread, ({ event }) => event === 'turn.completed')
  await engine.request('PATCH', `/v1/threads/${thread}`, { permission_posture: 'ask' })
  await engine.say(thread, 'run git status --short')
  await engine.events(thread, ({ event }) => event === 'approval.required')
  const before = git('status', '--short')

  const to = { kind: 'cloud', environment_id: environment }
  const quote = await engine.request('POST', '/v1/placements/quote', { thread_id: thread, to })
  expect(quote).toMatchObject({ moves: { pendingApprovals: 1 } })
  await engine.request('POST', '/v1/placements', { thread_id: thread, to, operation_key: 'once' })
  await expect(engine.say(thread, 'too late')).rejects.toThrow('409')
  await arrived(places, thread, 'moved')
  expect([await engine.threads(), git('status', '--short')]).toEqual([[], before])

  const there = () => cloud('GET', `/v1/threads/${thread}/computer`)
  const operate = (kind: string, request: object) =>
    cloud('POST', `/v1/threads/${thread}/computer`, { operation: { kind, request } })
  const asked = async () => (await there()).result?.pending_approvals?.[0]?.id
  const said = async () =>
    (await there()).result.items
      .filter(({ kind }: { kind: string }) => kind === 'user_message')
      .map(({ detail }: { detail: string }) => detail)
  const approval = await until('it is asked again', asked, 30_000)
  expect(await said()).toEqual(['list', 'run git status --short'])
  await operate('approve', { id: approval, decision: 'allow' })
  const done = async () => {
    const { result } = await there()
    return result.turns.at(-1).status === 'completed' && JSON.stringify(result.items)
  }
  const status = await until('it is done', done, 30_000)
  for (const line of [' D gone', ' M changed', '?? staged', '?? new']) expect(status).toContain(line)

  await cloud('PATCH', '/api/policy-settings', { scope: 'account', settings: { profile: 'full_access' } })
  const change = 'run echo there > there && git add there && git commit -qm Second there && echo open > open'
  await operate('turn', { prompt: change, operation_key: 'change' })
  await until('that is done', async () => (await said()).length === 3 && (await done()), 30_000)

  await engine.request('POST', '/v1/placements', { thread_id: thread, to: { kind: 'this-mac' }, operation_key: 'back' })
  await arrived(places, thread, 'home')
  const { receipt } = (await placementOf(places, thread))!
  const worktree = receipt!.worktree!
  const back = (...args: string[]) => execFileSync('git', args, { cwd: worktree, encoding: 'utf8' }).trim()
  expect(worktree).toContain(join(project, '.ridavuz', 'worktrees'))
  expect(back('log', '--format=%s')).toBe('Second\nFirst')
  expect(readdirSync(worktree).sort()).toEqual(
    ['.git', '.gitignore', 'changed', 'kept', 'new', 'open', 'staged', 'there'].sort(),
  )
  expect(readFileSync(join(worktree, 'changed'), 'utf8')).toBe('changed here')
  const [listed] = await engine.threads()
  expect([listed?.id, listed?.workspace, (await cloud('GET', '/v1/threads/summary')).length]).toEqual([
    thread,
    worktree,
    0,
  ])
  await engine.say(thread, 'list')
  const items = (await engine.thread(thread)).items.filter(({ kind }) => kind === 'user_message')
  expect(items.map(({ detail }) => detail)).toEqual(['list', 'run git status --short', change, 'list'])
  expect(existsSync(join(project, 'secret'))).toBe(true)

  // What began there has no checkout here: it gets a folder of its own.
  const { id, computerId } = await cloud('POST', '/v1/threads', { title: 'Begun there' })
  await cloud('POST', `/api/computers/${computerId}/start`, {})
  const begin = { kind: 'turn', request: { prompt: 'run echo made > made', operation_key: 'made' } }
  await cloud('POST', `/v1/threads/${id}/computer`, { operation: begin })
  const isMade = async () => (await cloud('GET', `/v1/threads/${id}/computer`)).result?.turns.at(-1)?.status
  await until('it is made', async () => (await isMade()) === 'completed', 30_000)
  expect((await placementOf(places, id))?.state).toBe('moved')
  await engine.request('POST', '/v1/placements', { thread_id: id, to: { kind: 'this-mac' }, operation_key: 'fetch' })
  await arrived(places, id, 'home')
  const own = (await placementOf(places, id))!.receipt!.worktree!
  expect(readFileSync(join(own, 'made'), 'utf8')).toBe('made\n')
  expect((await engine.threads()).find((one) => one.id === id)).toMatchObject({ title: 'Begun there', workspace: own })
}, 180_000)

test('whoever is killed while a conversation moves, it lives in one place, and goes on there', async () => {
  const places = await twoPlaces()
  const { cloud, project, environment, startAgain, startCloud } = places
  let { engine, first: platform } = places
  const thread = await engine.begin(project)
  await engine.say(thread, 'list')
  await engine.events(thread, ({ event }) => event === 'turn.completed')
  const where = async () => ({
    here: (await engine.threads()).map(({ id }) => id),
    there: (await cloud('GET', '/v1/threads/summary')).map(({ id }: { id: string }) => id),
  })
  for (const target of ['cloud', 'this-mac']) {
    const to = target === 'cloud' ? { kind: target, environment_id: environment } : { kind: target }
    const isDone = async () =>
      (await placementOf({ engine }, thread))?.state === (target === 'cloud' ? 'moved' : 'home')
    for (let tries = 0; !(await isDone()); tries++) {
      expect(tries).toBeLessThan(5)
      await engine.request('POST', '/v1/placements', { thread_id: thread, to, operation_key: `${target} ${tries}` })
      await pause(systemClock, Math.random() * 2000)
      killIfThere(engine.pid)
      await pause(systemClock, Math.random() * 1000)
      await platform.stop()
      platform = await startCloud()
      engine = await startAgain()
      // Done or undone, but nothing in between.
      await until('it has settled', async () => (await placementOf({ engine }, thread))?.state !== 'moving', 60_000)
    }
    const [here, there] = target === 'cloud' ? [[], [thread]] : [[thread], []]
    expect(await where()).toEqual({ here, there })
  }
  await engine.say(thread, 'list')
  const { items } = await engine.thread(thread)
  expect(items.filter(({ kind }) => kind === 'user_message').map(({ detail }) => detail)).toEqual(['list', 'list'])
}, 300_000)

test('by keyboard alone a session goes to the cloud and back, with what waits there and what is being written', async () => {
  const place = placeForTest()
  const { first } = await createCloud(place)
  const git = (...args: string[]) => execFileSync('git', args, { cwd: place.folder })
  git('init', '--quiet')
  git('-c', 'user.name=Ada', '-c', 'user.email=ada@ridavuz.test', 'commit', '--quiet', '--allow-empty', '-m', 'First')
  const application = await startForTest(place, { environment: withPlatform(place, first.url) })
  const window = windowOf(application.page)
  await window.trust()
  await signIn(window.page, place, 'Ada')
  const { page } = window
  const command = async (words: string) => {
    await page.keyboard.press('Control+k')
    await page.getByRole('option', { name: 'New session' }).first().waitFor()
    await page.keyboard.type(words)
    await page.getByRole('option', { name: words }).waitFor()
    await page.keyboard.press('Enter')
    const go = page.locator('[data-placement-go]:not([disabled])')
    await go.waitFor()
    await page.keyboard.press('Tab')
    await page.keyboard.press('Enter')
  }
  await window.send('run sleep 600')
  await window.approval.waitFor()
  await window.send('waits', 'Control+Enter')
  await window.composer.fill('half a word')
  await command('Continue session in the cloud')
  await page.locator('[data-placement-state="moved"]').waitFor({ timeout: 60_000 })
  await expect.poll(window.draft).toBe('waits\n\nhalf a word')
  await window.approval.getByText('sleep 600').waitFor()
  expect((await window.rows()).filter((row) => row.startsWith('person:'))).toEqual(['person: run sleep 600'])
  await window.button('Deny').click()
  await window.answered()
  await command('Bring session back to this computer')
  await page.locator('[data-placement-home]').waitFor({ timeout: 60_000 })
  await expect.poll(window.draft).toBe('waits\n\nhalf a word')
  await window.composer.press('Enter')
  await window.answered()
  expect(await application.quit()).toBe(0)
}, 240_000)
