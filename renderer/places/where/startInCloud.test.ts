/*
 * Sends messages through startInCloud to a fake platform and checks how many conversations are
 * made, which get the words and which are deleted. open() sets up that platform, binds the cloud
 * stores to it and returns a send function along with the lists it records into. Threads in the
 * fake list can be altered between sends, as if the person had used the sidebar. The last test
 * needs none of this and calls startPlaceFor with plain facts.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { rememberRoute } from '#renderer/composer/models/cloud/routes.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { bindCloud } from '#renderer/foundation/cloud/stores.ts'
import type { ComposerResult, PreparedDraft } from '#renderer/foundation/kept/draft.ts'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
import { dropCloudStart, startInCloud } from './startInCloud.ts'
import { startPlaceFor } from './startPlace.ts'

const environment = (id: string) => ({
  ...{ id, kind: 'environment', label: id, revision: 1 },
})

/**
 * The scope of the home page's draft. A route remembered under it is what startInCloud takes as
 * the person's chosen model.
 */
const home = draftScope('ada', 'new:home')

/** Ada's cloud, with two environments. */
async function open() {
  const made: string[] = []
  const models: unknown[] = []
  /** As the platform lists them. */
  const threads: { id: string; preview: string }[] = []
  // Computers refuse to start until allow() replaces this answer; the host reads the variable at
  // each request.
  let start = refusal(500)
  const fake = createFakeHost(({ body }, line) => {
    if (line === 'GET /api/environments') return ok({ environments: ['boat', 'pier'].map(environment) })
    if (line === 'GET /api/model-providers')
      return ok({ providers: [], runtimeProviders: [{ id: 'mine', models: ['m1', 'm2'] }] })
    if (line === 'GET /api/me') return ok({ user: {} })
    if (line.endsWith('/start')) return start
    if (line === 'GET /v1/threads/summary') return ok(threads)
    // Other requests, DELETE among them, succeed without an effect: a deleted thread stays in the
    // list.
    if (line !== 'POST /v1/threads') return ok()
    made.push((body as { operationKey: string }).operationKey)
    // The empty preview is what makes a thread count as untouched. Ids follow the number of keys
    // made, so the first is t1 on computer c1.
    threads.push({ id: `t${made.length}`, preview: '' })
    return ok({ id: `t${made.length}`, computerId: `c${made.length}` })
  })
  const account = { signedIn: true, person: { id: 'ada' }, incarnation: 'first' }
  const api = { ...fake.host, state: async () => ({ account }) } as unknown as HostApi
  bindCloud(api, 'ada', fake.clock)
  onTestFinished(() => bindCloud(api, null))
  // The environments have to be in the stores before the first send, because startInCloud looks
  // its environment up there and gives up without it.
  await fake.wait()
  const sentInto: string[] = []
  return {
    ...{ api, fake, made, models, sentInto, threads },
    allow: () => {
      start = ok()
    },
    send: (place: string, key: string, result: ComposerResult = { kind: 'ok' } as ComposerResult) =>
      startInCloud({
        ...{ api, project: undefined, scope: home, isSameAccount: async () => true },
        start: { place: `cloud:${place}`, environment: { id: place, name: place }, branch: null, places: true },
        draft: { operationKey: key } as unknown as PreparedDraft,
        async sendInto(threadId, { route, arrived }) {
          sentInto.push(threadId)
          models.push(route.model)
          // "Busy" plays a failure before the words have arrived, so the conversation stays
          // remembered. Other results call arrived(), which forgets it, even when they are errors.
          if (result.kind === 'ok' || result.message !== 'Busy') arrived()
          return result
        },
      }),
  }
}

test('whatever fails on the way, and however the words are changed, there is one conversation in the end', async () => {
  const { fake, made, sentInto, allow, send } = await open()
  expect(await send('boat', 'first')).toMatchObject({ kind: 'error', message: expect.stringContaining('start') })
  // The edited message finds t1 untouched and in the same place, so it is used again and no second
  // key is made.
  expect(await send('boat', 'edited')).toMatchObject({ kind: 'error' })
  expect([made, sentInto]).toEqual([['first-thread'], []])
  allow()
  // Elsewhere it is another one, and the first one goes: nobody has said anything there.
  expect(await send('pier', 'edited', { kind: 'error', message: 'Busy' })).toMatchObject({ message: 'Busy' })
  // The busy try left t2 remembered, so this one goes into it as well.
  expect(await send('pier', 'edited')).toEqual({ kind: 'ok' })
  expect([made.length, sentInto]).toEqual([2, ['t2', 't2']])
  expect(fake.asked('DELETE').map(({ path }) => path)).toEqual(['/v1/threads/t1'])
  // The last send arrived and cleared the record, so a new message makes t3.
  await send('pier', 'next')
  expect(sentInto.at(-1)).toBe('t3')
})

test('a conversation that has words, or is gone, is neither written in nor deleted for another message', async () => {
  const { api, fake, made, models, sentInto, threads, allow, send } = await open()
  allow()
  // The words are in its own composer now, and the person sends them there.
  await send('boat', 'first', { kind: 'error', message: 'No key' })
  await send('pier', 'second')
  expect(sentInto).toEqual(['t1', 't2'])
  await send('pier', 'third', { kind: 'error', message: 'Busy' })
  // t3 now has words in it. The next send makes t4 and leaves t3 alone.
  threads[2]!.preview = 'Said from the sidebar'
  await send('boat', 'fourth', { kind: 'error', message: 'Busy' })
  threads.pop()
  // Deleted in the sidebar: the platform would answer its key with the one that is gone.
  rememberRoute(home, { model: 'm2', model_provider: 'mine' })
  // t4 is no longer listed, so the same message gets a fresh key and becomes t5, with the model
  // remembered just before.
  await send('boat', 'fourth', { kind: 'error', message: 'Busy' })
  expect([made.length, new Set(made).size]).toEqual([5, 5])
  expect(fake.asked('DELETE')).toEqual([])
  // Other words go to whom the chip shows by now.
  rememberRoute(home, { model: 'm1', model_provider: 'mine' })
  // t5 is still untouched and in the same place, so it is kept. The message is another one,
  // though, so the route is taken from the choice of m1 and not from the record.
  await send('boat', 'fifth', { kind: 'error', message: 'Busy' })
  expect([sentInto.slice(-2), models.slice(-2)]).toEqual([
    ['t5', 't5'],
    ['m2', 'm1'],
  ])
  // Nothing was written in t5, so dropping the start deletes it.
  await dropCloudStart(api, 'ada', undefined)
  expect(fake.asked('DELETE').map(({ path }) => path)).toEqual(['/v1/threads/t5'])
})

test('a session begins where the person chose, else here, and never in another place than the one they see', () => {
  const places = {
    ...{ cloud: ['boat', 'pier'].map((id) => ({ id, name: id, repositories: [{ repo: `ada/${id}` }] })) as never },
    ...{ defaultId: 'pier', canCreate: true, isSignedIn: true, isClosed: false },
  }
  const where = (place: string | null, more: object = {}, repo?: string) => {
    // Having a project rules this computer out, so the same facts lead to a cloud place.
    const project = repo ? { id: 'p', name: 'p', defaultRepo: repo, defaultBranch: 'main' } : undefined
    const start = startPlaceFor({ ...places, ...more }, { place, branch: null }, project)
    return [start.place, start.environment?.id ?? null, start.branch]
  }
  expect(where(null)).toEqual(['this-mac', null, null])
  expect(where('cloud:boat')).toEqual(['cloud:boat', 'boat', null])
  // The chosen place stands without an environment and isn't swapped for the default, pier.
  expect(where('cloud:gone')).toEqual(['cloud:gone', null, null])
  expect(where('cloud:boat', { isClosed: true })).toEqual(['cloud:boat', null, null])
  // Repositories are compared without regard to case. boat holds this one, so it wins over the
  // default and brings the project's branch.
  expect(where(null, {}, 'Ada/Boat')).toEqual(['cloud:boat', 'boat', 'main'])
  // "this-mac" doesn't count within a project, and no environment holds the repository, so the
  // default is taken. The project's branch isn't applied there.
  expect(where('this-mac', {}, 'ada/other')).toEqual(['cloud:pier', 'pier', null])
})
