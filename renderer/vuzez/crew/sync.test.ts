import { beforeEach, expect, test } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import { createFakeHost, lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { crewKey, readCrew, updateCrew } from '#renderer/foundation/notices/crew.ts'
import { emptyCrew, type VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import './register.ts'
import { upsertVuzezIdentity } from './registry.ts'
import { removeSpecialist, saveSpecialist, syncCrew } from './sync.ts'

beforeEach(() => localStorage.clear())

type Kept = Record<string, unknown> & { id: string }

/** An Engine that all folders share, and an account. Each test has specialists of its own: what was changed is kept. */
function createWorld({ agents }: { agents?: Kept[] } = {}) {
  const kept = new Map<string, Kept & { revision: string }>()
  const world = { kept, agents, isAway: false, isSilent: false }
  const put = (one: Kept) => {
    const revision = `${Number(kept.get(one.id)?.revision ?? 0) + 1}`.padStart(64, '0')
    kept.set(one.id, { ...kept.get(one.id), ...one, revision })
    return world.isSilent ? lost : ok(kept.get(one.id))
  }
  const fake = createFakeHost(({ target, method, path, body, ifMatch }) => {
    const id = path.split('/').at(-1)!.split('?')[0]!
    if (target === 'platform') {
      if (!agents) return refusal(404)
      if (path === '/api/agents') return ok({ agents })
      const agent = agents.find((one) => one.id === id)
      if (!agent) return refusal(404)
      if (method === 'PATCH') Object.assign(agent, body, { revision: Number(agent['revision']) + 1 })
      return ok(agent)
    }
    if (world.isAway) return lost
    if (method === 'POST') return put(body as Kept)
    if (path === '/v1/ossels') return ok([...kept.values()])
    if (method === 'DELETE') return ok({ deleted: kept.delete(id) })
    const one = kept.get(id)
    if (!one) return refusal(404, 'saved_vuzez_not_found')
    if (method !== 'PATCH') return ok(one)
    return ifMatch === one.revision ? put({ ...(body as object), id }) : refusal(412)
  })
  const person = agents ? { id: 'ann' } : null
  const state = { engine: { state: 'ready' }, account: { signedIn: person !== null, person } } as unknown as HostState
  const host = { api: fake.host as unknown as HostApi, state }
  const [here, there] = [crewKey(person?.id ?? null, '/here'), crewKey(person?.id ?? null, '/there')]
  const crewOf = (key = here) => readCrew(key).crew.ossels
  return { world, host, here, there, crewOf, sync: (key = here) => syncCrew(host, key) }
}

const one = (id: string, more: Partial<VuzezIdentity> = {}): VuzezIdentity => ({
  ...{ id, name: id, purpose: '', color: 'scout', instructions: 'Be kind.' },
  ...more,
})

test('what is changed while the Engine is away outlives the browser, and reaches it and all folders', async () => {
  const { world, host, here, there, crewOf, sync } = createWorld()
  expect(await saveSpecialist(host, here, one('away', { model: 'small', permissionPosture: 'ask' }), null)).toBe('done')
  await sync(there)
  const before = crewOf()[0]!
  world.isAway = true
  expect(await saveSpecialist(host, here, { ...before, name: 'Eve', instructions: '', model: null }, before)).toBe(
    'waiting',
  )
  // A killed browser loses the last minute.
  localStorage.clear()
  await sync(there)
  expect(crewOf(there)).toMatchObject([{ name: 'Eve' }])
  world.isAway = false
  await sync(here)
  expect(world.kept.get('away')).toMatchObject({ name: 'Eve', soul: '', model: null })
  const [{ name, instructions, model }] = crewOf() as [VuzezIdentity]
  expect([name, instructions, model]).toEqual(['Eve', undefined, undefined])
  // Now the Engine knows best, also that something is no longer said.
  Object.assign(world.kept.get('away')!, { name: 'Zoe', permission_posture: null })
  await sync(there)
  expect([crewOf(there)[0]!.name, crewOf(there)[0]!.permissionPosture]).toEqual(['Zoe', undefined])
})

test('who is removed while the Engine is away stays away in all folders, unless somebody makes it anew', async () => {
  const { world, host, here, there, crewOf, sync } = createWorld()
  await saveSpecialist(host, here, one('gone'), null)
  await sync(there)
  world.isAway = true
  expect(await removeSpecialist(host, here, crewOf()[0]!)).toBe('waiting')
  world.isAway = false
  await sync(here)
  expect([crewOf(), world.kept.size]).toEqual([[], 0])
  await sync(there)
  expect(crewOf(there)).toEqual([])
  world.kept.set('gone', { id: 'gone', name: 'Again', soul: '', revision: '1' })
  await sync(there)
  expect([crewOf(there), world.kept.size]).toMatchObject([[{ name: 'Again' }], 1])
})

test('a change whose answer is lost isn’t undone, and one made to an older text is refused', async () => {
  const { world, host, here, crewOf, sync } = createWorld()
  await saveSpecialist(host, here, one('doubt'), null)
  const before = crewOf()[0]!
  world.isSilent = true
  expect(await saveSpecialist(host, here, { ...before, name: 'Eve' }, before)).toBe('waiting')
  expect(await saveSpecialist(host, here, { ...before, name: 'Zoe' }, before)).toBe('conflict')
  world.isSilent = false
  await sync()
  expect(crewOf()).toMatchObject([{ name: 'Eve' }])
  expect(await saveSpecialist(host, here, one('long', { name: 'x'.repeat(61) }), null)).toBe('failed')
})

test('an account that has changed something else meanwhile takes the new text too', async () => {
  const agent = { id: 'cloud', name: 'Ada', about: '', instructions: 'Old.', isMain: false, revision: 1 }
  const { host, here, crewOf, sync } = createWorld({ agents: [{ id: 'main', isMain: true, name: 'Vuzez' }, agent] })
  await sync()
  const before = crewOf()[0]!
  expect(before).toMatchObject({ name: 'Ada', instructions: 'Old.', accountAgentId: 'cloud' })
  agent.revision = 7
  expect(await saveSpecialist(host, here, { ...before, instructions: 'New.' }, before)).toBe('done')
  await sync()
  expect([agent.instructions, crewOf()[0]!.instructions]).toEqual(['New.', 'New.'])
})

test('the beginning of its instructions is never taken for all of them', async () => {
  const { world, here, crewOf, sync } = createWorld()
  updateCrew(here, () => upsertVuzezIdentity(emptyCrew, one('short')))
  world.kept.set('short', { id: 'short', name: 'Short', soul_preview: 'Be …', revision: '1' })
  await sync()
  expect(crewOf()).toMatchObject([{ name: 'Short', instructions: 'Be kind.' }])
})
