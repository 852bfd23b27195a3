import { expect, onTestFinished, test } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { bindCloud } from '#renderer/foundation/cloud/stores.ts'
import type { ComposerResult, PreparedDraft } from '#renderer/foundation/kept/draft.ts'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
import { startInCloud } from './startInCloud.ts'
import { startPlaceFor } from './startPlace.ts'

const environment = (id: string) => ({
  ...{ id, kind: 'environment', label: id, revision: 1 },
})

/** Ada's cloud, with two environments. */
async function open() {
  const made: string[] = []
  let start = refusal(500)
  const fake = createFakeHost(({ body }, line) => {
    if (line === 'GET /api/environments') return ok({ environments: ['boat', 'pier'].map(environment) })
    if (line === 'GET /api/model-providers')
      return ok({ providers: [], runtimeProviders: [{ id: 'mine', models: ['m1'] }] })
    if (line === 'GET /api/me') return ok({ user: {} })
    if (line.endsWith('/start')) return start
    if (line !== 'POST /v1/threads') return ok()
    made.push((body as { operationKey: string }).operationKey)
    return ok({ id: `t${made.length}`, computerId: `c${made.length}` })
  })
  const account = { signedIn: true, person: { id: 'ada' }, incarnation: 'first' }
  const api = { ...fake.host, state: async () => ({ account }) } as unknown as HostApi
  bindCloud(api, 'ada', fake.clock)
  onTestFinished(() => bindCloud(api, null))
  await fake.wait()
  const sentInto: string[] = []
  return {
    ...{ fake, made, sentInto },
    allow: () => {
      start = ok()
    },
    send: (place: string, key: string, result: ComposerResult = { kind: 'ok' } as ComposerResult) =>
      startInCloud({
        ...{ api, project: undefined, scope: draftScope('ada', 'new:home'), isSameAccount: async () => true },
        start: { place: `cloud:${place}`, environment: { id: place, name: place }, branch: null, places: true },
        draft: { operationKey: key } as unknown as PreparedDraft,
        async sendInto(threadId) {
          sentInto.push(threadId)
          return result
        },
      }),
  }
}

test('whatever fails on the way, and however the words are changed, there is one conversation in the end', async () => {
  const { fake, made, sentInto, allow, send } = await open()
  expect(await send('boat', 'first')).toMatchObject({ kind: 'error', message: expect.stringContaining('start') })
  expect(await send('boat', 'edited')).toMatchObject({ kind: 'error' })
  expect([made, sentInto]).toEqual([['first-thread'], []])
  allow()
  // Elsewhere it is another one, and the first one goes: nobody has said anything there.
  expect(await send('pier', 'edited', { kind: 'error', message: 'No key' })).toMatchObject({ message: 'No key' })
  expect(await send('pier', 'edited')).toEqual({ kind: 'ok' })
  expect([made.length, sentInto]).toEqual([2, ['t2', 't2']])
  expect(fake.asked('DELETE').map(({ path }) => path)).toEqual(['/v1/threads/t1'])
  await send('pier', 'next')
  expect(sentInto.at(-1)).toBe('t3')
})

test('a session begins where the person chose, else here, and never in another place than the one they see', () => {
  const places = {
    ...{ cloud: ['boat', 'pier'].map((id) => ({ id, name: id, repositories: [{ repo: `ada/${id}` }] })) as never },
    ...{ defaultId: 'pier', canCreate: true, isSignedIn: true, isClosed: false },
  }
  const where = (place: string | null, more: object = {}, repo?: string) => {
    const project = repo ? { id: 'p', name: 'p', defaultRepo: repo, defaultBranch: 'main' } : undefined
    const start = startPlaceFor({ ...places, ...more }, { place, branch: null }, project)
    return [start.place, start.environment?.id ?? null, start.branch]
  }
  expect(where(null)).toEqual(['this-mac', null, null])
  expect(where('cloud:boat')).toEqual(['cloud:boat', 'boat', null])
  expect(where('cloud:gone')).toEqual(['cloud:gone', null, null])
  expect(where('cloud:boat', { isClosed: true })).toEqual(['cloud:boat', null, null])
  expect(where(null, {}, 'Ada/Boat')).toEqual(['cloud:boat', 'boat', 'main'])
  expect(where('this-mac', {}, 'ada/other')).toEqual(['cloud:pier', 'pier', null])
})
