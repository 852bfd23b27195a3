/*
 * Runs the opening and recycling of a specialist's home against a fake host and checks which
 * conversation comes back, what the crew then holds and what was asked. `start` ties one host, one
 * mutable state and a crew of one together, and its `open` and `recycle` run the real code over
 * them. `startInAccount` puts an account's agent behind the same setup. Tests change the state or
 * the agent between calls, or while a request is being answered, so the order of those steps
 * matters.
 */
import { expect, test, vi } from 'vitest'
import type { HostState } from '#core/records/hostState.ts'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { createFakeHost, lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { type CrewRegistry, emptyCrew, type VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { type HomeNeeds, recycleToastKey } from './homeResult.ts'
import { openVuzezHome, recycleVuzezHome } from './homes.ts'
import './register.ts'
import { upsertVuzezIdentity } from './registry.ts'

const ada: VuzezIdentity = { id: 'ada', name: 'Ada', purpose: '', color: 'scout' }

function start(answer: (line: string, request: RequestEnvelope) => RequestResult, one = ada, person = 'ann') {
  const fake = createFakeHost((request, line) => answer(line, request))
  let crew: CrewRegistry = upsertVuzezIdentity(emptyCrew, one)
  const account = { signedIn: true, person: { id: person } }
  // With a folder set, `moveToEngine` hands the needs back untouched; a test has to clear
  // `workspace` to reach `hasEngine` and the sync.
  const state = { account, workspace: '/work', engine: { state: 'ready' } } as unknown as HostState
  const app = {
    ...{ openResumed: vi.fn(), adopt: vi.fn(), setHome: vi.fn(), waiting: () => () => true },
    hasEngine: vi.fn(async () => true),
  }
  // `once` remembers attempts by this object, so a new one for each `start` keeps operation keys
  // apart between tests. `state()` answers the very object in `needs`, so a later change shows in
  // both.
  const api = { ...fake.host, state: async () => state }
  const needs = {
    ...{ api, app, state },
    updateCrew(change: (crew: CrewRegistry) => CrewRegistry) {
      crew = change(crew)
      return true
    },
  } as unknown as HomeNeeds
  // The member goes in as it was at the start, even after the crew has learnt of another home.
  const recycle = () => recycleVuzezHome({ ...needs, member: one })
  return { fake, app, state, open: () => openVuzezHome(needs, one), recycle, one: () => crew.ossels[0]! }
}

test('two clicks make one home, and so does a click after a lost answer', async () => {
  let isLost = true
  const { fake, app, open, one } = start(() => (isLost ? lost : ok({ home_thread_id: 'home' })))
  expect(await Promise.all([open(), open()])).toEqual([null, null])
  expect(app.openResumed).not.toHaveBeenCalled()
  isLost = false
  expect(await Promise.all([open(), open()])).toEqual(['home', 'home'])
  // Four clicks, two requests: each pair shares one running promise, and the null id of the first
  // pair leaves the attempt in place, so the second pair sends the same key.
  const keys = fake.asked('recycle').map(({ operationKey }) => operationKey)
  expect([keys.length, new Set(keys).size]).toEqual([2, 1])
  expect(one()).toMatchObject({ homeThreadId: 'home', engineHomeThreadId: 'home' })
})

// A listing without `vuzez_id` counts as the specialist's own, so the first row turns on
// `archived` alone.
test.each([
  ['is put away', { archived: true }, 'fresh'],
  ['is somebody else’s', { vuzez_id: 'eve' }, 'fresh'],
  ['is there', { vuzez_id: 'ada' }, 'old'],
])('a home that %s', async (_, listing, opened) => {
  const own = { ...ada, homeThreadId: 'old', engineHomeThreadId: 'old' }
  const { open } = start(
    (line) => (line.includes('summary') ? ok([{ id: 'old', ...listing }]) : ok({ home_thread_id: 'fresh' })),
    own,
  )
  expect(await open()).toBe(opened)
})

test('an Engine that has never heard of a specialist is told before it makes a home', async () => {
  const kept: string[] = []
  const { open, recycle } = start((line, { body }) => {
    if (line === 'POST /v1/ossels') return ok({ ...(body as object), revision: `${kept.push('ada')}` })
    // The code matters: a bare 404 would lead to `beginPlainHome` instead of `missing`. Opening
    // answers `missing` by introducing the specialist and asking again; recycling just reports it.
    return kept.length ? ok({ home_thread_id: 'home' }) : refusal(404, 'saved_vuzez_not_found')
  })
  expect(recycleToastKey(await recycle())).toBe('vuzez.saved_profile_missing')
  expect(await open()).toBe('home')
})

test('from a window without a folder one finds a specialist in the scratch folder, at home', async () => {
  const { fake, app, state, open } = start((line) => {
    if (line === 'GET /v1/ossels')
      return ok([{ id: 'ada', name: 'Ada', soul: '', revision: '1', home_thread_id: 'home' }])
    return line.includes('summary') ? ok([{ id: 'home', vuzez_id: 'ada' }]) : refusal(404)
  })
  Object.assign(state, { workspace: null })
  app.hasEngine.mockResolvedValueOnce(false)
  expect(await open()).toBeNull()
  // The folder appears while `hasEngine` runs, as `moveToEngine` reads the state again only
  // afterwards. `Object.assign` returns the state, which makes the answer true.
  app.hasEngine.mockImplementation(async () => Boolean(Object.assign(state, { workspace: '/scratch' })))
  expect(await open()).toBe('home')
  // The home came with the list of specialists, so none had to be made.
  expect(fake.asked('recycle')).toEqual([])
})

/** An account whose agent is at home in `agent.homeConversationId`. */
function startInAccount(recycled: (agent: { revision: number; homeConversationId: string }) => RequestResult) {
  const agent = { id: 'cloud', name: 'Ada', revision: 1, homeConversationId: 'c1' }
  // `homeThreadId` differs from the unset `engineHomeThreadId`, which sends `recycleVuzezHome`
  // down the account's path.
  const member = { ...ada, accountAgentId: 'cloud', homeThreadId: 'c1', accountHomeConversationId: 'c1' }
  return start((line, { method }) => {
    if (line.endsWith('/recycle')) return recycled(agent)
    const [, conversation] = /threads\/(.+)$/.exec(line) ?? []
    if (!conversation) return method === 'GET' ? ok(agent) : refusal(404)
    return ok({ thread: { id: conversation, userId: 'ann' }, membership: { role: 'owner', revision: 1 } })
  }, member)
}

const begin = (agent: { revision: number; homeConversationId: string }) => {
  // Read before the agent is changed, or it would be `c2` as well.
  const previousConversationId = agent.homeConversationId
  Object.assign(agent, { revision: agent.revision + 1, homeConversationId: 'c2' })
  return ok({ agent: { ...agent, id: 'cloud' }, previousConversationId, conversationId: 'c2' })
}

test('a home in the account that was begun anew is found though the answer was lost', async () => {
  const { recycle, app, one } = startInAccount((agent) => {
    begin(agent)
    return lost
  })
  expect(await recycle()).toEqual({ id: null })
  // The agent already stands at revision 2 with `c2`, while the member passed in still says `c1`.
  expect(await recycle()).toEqual({ id: 'c2', current: true })
  expect([app.adopt.mock.calls, one().homeThreadId, one().revision]).toEqual([[['c2']], 'c2', 2])
})

test('nothing is taken over for somebody who has signed out, or that was changed elsewhere', async () => {
  const left = startInAccount((agent) => {
    // Signs out after the request went off and before its answer arrives.
    Object.assign(left.state.account, { signedIn: false })
    return begin(agent)
  })
  expect([await left.recycle(), left.app.adopt.mock.calls]).toEqual([{ id: null }, []])
  const other = startInAccount(() => refusal(409))
  expect(recycleToastKey(await other.recycle())).toBe('vuzez.rotate_conflict')
})
