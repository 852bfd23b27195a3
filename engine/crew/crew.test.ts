import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, it, onTestFinished } from 'vitest'
import { systemClock } from '#core/clock.ts'
import type { Soul, VuzezProfile } from '#core/engine/ossels.ts'
import type { ExecutorRecord, ThreadRecord, ThreadSummary } from '#engine/records.ts'
import { createSettings, type SettingKey } from '#engine/settings/settings.ts'
import { openStore, type Store } from '#engine/store/store.ts'
import { newThread } from '#engine/threads/newThread.ts'
import { loadThread, removeThread, saveThread } from '#engine/threads/threads.ts'
import { createFixture, type Fixture } from '#engine/workspace/fixture.ts'
import { createCrew } from './crew.ts'
import { crewRoutes } from './routes.ts'

let at: Fixture
let store: Store
const set = (key: SettingKey, value: string) => createSettings(join(at.runtime, 'settings')).set(key, value)
beforeEach(async () => {
  at = createFixture()
  store = await openStore({ folder: at.runtime, clock: systemClock })
  onTestFinished(() => {
    store.stop()
    at.remove()
  })
})

type Saved = VuzezProfile & { revision: string; home_thread_id: string }

const helper: ExecutorRecord = { kind: 'acp', agent_id: 'helper', agent_name: 'Helper', transport: 'acp' }

/** An Engine on a folder. */
function engineOn(workspace: string) {
  const settings = createSettings(join(at.runtime, 'settings'))
  const programs = { executorFrom: (body: unknown) => ((body as ExecutorRecord).agent_id === 'helper' ? helper : null) }
  const needs = { store, clock: systemClock, settings, programs, souls: at.workspaces.souls, workspace }
  const crew = createCrew(needs)
  const routes = crewRoutes(needs, crew)

  async function ask<Body = Saved>(line: string, body: object = {}, headers: Record<string, string> = {}) {
    const [method, path = '', id = ''] = line.split(' ')
    const { handle } = routes.find((route) => route.method === method && route.path === path)!
    const request = {
      params: { id },
      query: new URLSearchParams(),
      headers,
      body,
      signal: new AbortController().signal,
    }
    return (await handle(request)) as { status: number; body: Body }
  }
  const get = async (id: string) => (await ask(`GET /v1/ossels/{id} ${id}`)).body
  return {
    ...{ ask, get, instructionsFor: crew.instructionsFor },
    list: async () => (await ask<Saved[]>('GET /v1/ossels')).body,
    change: async (id: string, changes: object, revision?: string) =>
      ask(`PATCH /v1/ossels/{id} ${id}`, changes, { 'if-match': `"${revision ?? (await get(id)).revision}"` }),
    /** A conversation in which it is at home from now on, as pages make one. */
    async home(id: string, given: Partial<ThreadRecord> = {}) {
      const thread = newThread({ vuzez_id: id, workspace, ...given }, new Date().toISOString())
      await store.write((sql) => saveThread(sql, thread))
      await this.change(id, { home_thread_id: thread.id })
      return thread.id
    },
  }
}
const threadOf = (id: string) => store.read((sql) => loadThread(sql, id)) as ThreadSummary

const steward = { id: 'steward', name: 'Steward', purpose: 'Docs', color: 'violet', soul: 'Keep it short.' }

it('has one crew for all folders, and a home of each in every one', async () => {
  const [here, there] = [engineOn(at.folder), engineOn(at.home)]
  await here.ask('POST /v1/ossels', steward)
  const [home, other] = [await here.home('steward'), await there.home('steward', { model: 'my-own' })]
  expect([(await here.get('steward')).home_thread_id, (await there.list())[0]!.home_thread_id]).toEqual([home, other])

  const posture = { permission_posture: 'accept_edits' }
  await here.change('steward', { name: 'Ann', soul: 'Say more.', ...posture })
  const told = { title: 'Ann', system_prompt: 'Say more.', ...posture, auto_approve: false }
  expect([threadOf(home), threadOf(other)]).toMatchObject([told, { ...told, model: 'my-own' }])
  await there.change('steward', { model: 'small', model_provider_id: 'mine' })
  expect(threadOf(home)).toMatchObject({ model: 'small', model_provider_id: 'mine' })
  await there.change('steward', { external_agent_id: 'helper', model: null })
  expect([threadOf(home).executor, threadOf(other).model]).toEqual([helper, undefined])
  await there.change('steward', { external_agent_id: null })
  expect(threadOf(home).executor).toBeUndefined()

  await store.write((sql) => removeThread(sql, home))
  expect([(await here.get('steward')).home_thread_id, (await there.get('steward')).home_thread_id]).toEqual([
    null,
    other,
  ])
  expect((await there.ask('DELETE /v1/ossels/{id} steward')).body).toEqual({ deleted: true })
  expect([await here.list(), existsSync(join(at.workspaces.souls, 'steward'))]).toEqual([[], false])
  expect(threadOf(other)).toMatchObject({ vuzez_id: 'steward', system_prompt: 'Say more.' })
  expect(await here.ask('GET /v1/ossels/{id} steward')).toMatchObject({
    ...{ status: 404, body: { error: { code: 'saved_vuzez_not_found' } } },
  })
})

it('tells whoever changes what somebody else has changed, but not who only says it again', async () => {
  const { ask, change, get } = engineOn(at.folder)
  const made = await ask('POST /v1/ossels', steward)
  expect(made.body).toMatchObject({ ...steward, revision: expect.stringMatching(/^[0-9a-f]{64}$/), model: null })
  expect(await ask('POST /v1/ossels', steward)).toEqual(made)
  expect((await ask('POST /v1/ossels', { ...steward, name: 'Other' })).status).toBe(409)

  const { revision } = made.body
  const changed = await change('steward', { name: 'Ann' }, revision)
  expect(changed.body.revision).not.toBe(revision)
  expect(await change('steward', { name: ' Ann ' }, revision)).toEqual(changed)
  expect((await change('steward', { name: 'Bob' }, revision)).status).toBe(412)
  // The file counts too.
  writeFileSync(changed.body.soul_path!, 'By hand.\n')
  expect((await change('steward', { soul: 'By page.' }, changed.body.revision)).status).toBe(412)
  expect(await get('steward')).toMatchObject({ name: 'Ann', soul: 'By hand.\n' })
})

it('never cuts off instructions that are longer than pages take', async () => {
  const { ask, change, get } = engineOn(at.folder)
  const { soul_path } = (await ask('POST /v1/ossels', steward)).body
  const long = `${'a'.repeat(16_000)} and more`
  writeFileSync(soul_path!, long)
  const { soul } = await get('steward')
  expect(soul).toHaveLength(16_000)
  await change('steward', { name: 'Ann', soul })
  expect(readFileSync(soul_path!, 'utf8')).toBe(long)
  await change('steward', { soul: 'Be short.' })
  expect(readFileSync(soul_path!, 'utf8')).toBe('Be short. and more')
})

it.each([
  ['is no text', Buffer.from([0x47, 0xfc, 0x6e])],
  ['is longer than any soul', Buffer.from('a'.repeat(100_001))],
])('never writes over instructions by hand whose file %s', async (_, bytes) => {
  const { ask, change, get } = engineOn(at.folder)
  const { soul_path } = (await ask('POST /v1/ossels', steward)).body
  writeFileSync(soul_path!, bytes)
  expect((await change('steward', { name: 'Ann', soul: 'By page.' })).status).toBe(403)
  const { soul } = await get('steward')
  expect((await change('steward', { name: 'Bob', soul })).body.name).toBe('Bob')
  expect(readFileSync(soul_path!)).toEqual(bytes)
})

it.each([
  ['id', { id: 'default' }],
  ['id', { id: '../steward' }],
  ['name', { name: '  ' }],
  ['purpose', { purpose: 'a'.repeat(161) }],
  ['permission_posture', { permission_posture: 'all' }],
  ['home', { home_thread_id: 'thr_gone' }],
])('refuses a wrong %s, and keeps nothing of it', async (_, wrong) => {
  const { ask, list } = engineOn(at.folder)
  expect((await ask('POST /v1/ossels', { ...steward, ...wrong })).status).toBe(422)
  expect([await list(), existsSync(at.workspaces.souls)]).toEqual([[], false])
})

it('begins a home anew once for each key, set up as its specialist is now', async () => {
  const { ask, get } = engineOn(at.folder)
  set('permission_posture', 'full-access')
  await ask('POST /v1/ossels', { ...steward, permission_posture: 'ask', model: 'small' })
  const recycle = async (id: string, key: string, body = {}) =>
    (await ask(`POST /v1/ossels/{id}/recycle ${id}`, body, { 'idempotency-key': key })).body.home_thread_id
  const home = await recycle('steward', 'a')
  expect([await recycle('steward', 'a'), (await get('steward')).home_thread_id]).toEqual([home, home])
  expect(threadOf(home)).toMatchObject({
    ...{ title: 'Steward', vuzez_id: 'steward', model: 'small', workspace: at.folder },
    ...{ permission_posture: 'ask', auto_approve: false },
  })
  expect(await recycle('steward', 'b')).not.toBe(home)
  const main = threadOf(await recycle('default', 'c', { workspace: at.home }))
  expect(main).toMatchObject({ title: 'Vuzez', workspace: at.home, permission_posture: 'full_access' })
  expect(main.vuzez_id).toBeUndefined()
  expect((await ask('POST /v1/ossels/{id}/recycle nobody')).status).toBe(404)
})

it('keeps a soul letter by letter, and never loses what another has written', async () => {
  const { ask } = engineOn(at.folder)
  const read = async () => (await ask<Soul>('GET /v1/vuzez/soul')).body
  const write = (text: string, revision: string) =>
    ask<Soul>('PUT /v1/vuzez/soul', { text }, { 'if-match': `"${revision}"` })
  const path = join(at.workspaces.souls, 'default', 'SOUL.md')
  expect(await read()).toEqual({ text: '', path, revision: 'new', writable: true })
  const { body } = await write('One\r\n', 'new')
  expect([body.text, readFileSync(path, 'utf8'), await read()]).toEqual(['One\r\n', 'One\r\n', body])
  expect((await write('Two', 'new')).status).toBe(412)
  // Its answer was lost.
  expect((await write('One\r\n', 'new')).status).toBe(200)
  const bytes = Buffer.from([0x47, 0xfc, 0x6e])
  writeFileSync(path, bytes)
  const { revision, writable } = await read()
  expect([writable, (await write('Two', revision)).status, readFileSync(path)]).toEqual([false, 403, bytes])
})

it('tells each conversation who works in it', async () => {
  const { ask, instructionsFor } = engineOn(at.folder)
  const own = { system_prompt: 'Answer in rhymes.' }
  expect(instructionsFor({})).toBe('Who you are\nYour name is Vuzez.')
  set('vuzez_name', 'Kelp')
  const path = join(at.workspaces.souls, 'default', 'SOUL.md')
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, 'Be kind.\n')
  expect(instructionsFor(own)).toMatch(/name is Kelp\.\n\nHow .*\nBe kind\.\n\nWhat holds .*\nAnswer in rhymes\.$/)
  await ask('POST /v1/ossels', steward)
  const told = instructionsFor({ ...own, vuzez_id: 'steward' })
  expect(told).toMatch(/name is Steward\..* Docs\n\nHow .*\nKeep it short\.$/)
  expect(told).not.toMatch(/kind|rhymes/)
  // An agent that has called it to help says what for.
  expect(instructionsFor({ ...own, vuzez_id: 'steward', origin: { kind: 'agent' } })).toMatch(/short\..*rhymes/s)
  expect(instructionsFor({ ...own, vuzez_id: 'gone' })).toMatch(/Kelp.*rhymes/s)
})
