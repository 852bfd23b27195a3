import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { fill, parseVuzezRegistry, removeVuzezIdentity, upsertVuzezIdentity } from '#renderer/foundation/slots.ts'
import { crewKey, mergeCrew, readCrew, updateCrew } from './crew.ts'
import { type AccountAgent, type CrewRegistry, emptyCrew, type VuzezIdentity } from './crewTypes.ts'
import { wantsReadySound } from './desktop.ts'
import { playCue, setSoundscape } from './sounds.ts'

beforeEach(() => localStorage.clear())

test('an older choice about sounds moves to the host, once', async () => {
  localStorage.setItem('ridavuz.notify.ready_sound', '1')
  let prefs = { finishedSound: false }
  const set = vi.fn(async (patch: object) => (prefs = { ...prefs, ...patch }))
  const api = { notificationPrefs: { get: async () => prefs, set } } as unknown as HostApi
  expect([await wantsReadySound(api), await wantsReadySound(api), set.mock.calls.length]).toEqual([true, true, 1])
  expect(localStorage.getItem('ridavuz.notify.ready_sound')).toBeNull()
  prefs = { finishedSound: false }
  expect([await wantsReadySound(api), set.mock.calls.length]).toEqual([false, 1])
})

test('sounds are for who wants them', () => {
  const started: number[] = []
  const start = vi.spyOn(OscillatorNode.prototype, 'start').mockImplementation((when = 0) => void started.push(when))
  const stop = vi.spyOn(OscillatorNode.prototype, 'stop').mockImplementation(() => {})
  onTestFinished(() => {
    start.mockRestore()
    stop.mockRestore()
  })
  playCue('done')
  expect(started).toEqual([])
  playCue('done', true)
  expect(started[1]! - started[0]!).toBeCloseTo(0.075)
  setSoundscape(true)
  playCue('send')
  expect(started).toHaveLength(3)
})

const key = crewKey('ann', '/work')
const identity = (id: string, more: Partial<VuzezIdentity> = {}): VuzezIdentity => ({
  ...{ id, name: id, purpose: '', color: 'scout' },
  ...more,
})
const agent = (id: string, more: Partial<AccountAgent> = {}): AccountAgent => ({
  ...{
    id,
    name: null,
    about: null,
    color: 'patch',
    model: 'cloud',
    isMain: false,
    revision: 1,
    homeConversationId: 'c',
  },
  ...more,
})

function fillCrew() {
  fill(parseVuzezRegistry, (text: string | null) => (text === null ? emptyCrew : (JSON.parse(text) as CrewRegistry)))
  fill(upsertVuzezIdentity, (crew: CrewRegistry, one: VuzezIdentity) => {
    if (one.name.length > 60) throw new Error('too long')
    const isKnown = crew.ossels.some(({ id }) => id === one.id)
    return {
      ...crew,
      ossels: isKnown ? crew.ossels.map((old) => (old.id === one.id ? one : old)) : [...crew.ossels, one],
    }
  })
  fill(removeVuzezIdentity, (crew: CrewRegistry, id: string) => ({
    ...crew,
    ossels: crew.ossels.filter((one) => one.id !== id),
  }))
}

test('a crew that can’t be read stays as it is', () => {
  const add = (name: string) => updateCrew(key, (crew) => upsertVuzezIdentity(crew, identity(name)))
  localStorage.setItem(`ridavuz.${key}`, '{"version":1,"ossels":[{"id":"x"}]}')
  expect([add('a'), localStorage.getItem(`ridavuz.${key}`)], 'without its rules').toEqual([
    false,
    '{"version":1,"ossels":[{"id":"x"}]}',
  ])
  fillCrew()
  localStorage.setItem(`ridavuz.${key}`, '{')
  expect([readCrew(key), add('a'), localStorage.getItem(`ridavuz.${key}`)]).toMatchObject([{ error: true }, false, '{'])
  localStorage.removeItem(`ridavuz.${key}`)
  expect([add('a'), add('b'.repeat(61)), readCrew(key).crew.ossels.length]).toEqual([true, false, 1])
  expect(readCrew(key)).toBe(readCrew(key))
})

test('Engine and account tell what changed in the crew', () => {
  fillCrew()
  const crew: CrewRegistry = {
    ...emptyCrew,
    ossels: [
      identity('a', { model: 'own' }),
      identity('b', { model: 'own' }),
      identity('main', { accountAgentId: 'x' }),
    ],
  }
  const merged = mergeCrew(
    crew,
    [{ id: 'default' }, { id: 'a', name: 'Ada', homeThreadId: 'h' }, { id: 'b', model: null }],
    [agent('x', { isMain: true }), agent('b', { about: 'tests' }), agent('new')],
  )
  expect(merged.ossels).toMatchObject([
    { id: 'a', name: 'Ada', model: 'own', homeThreadId: 'h', pendingEngineHome: false },
    { id: 'b', model: null, purpose: 'tests', homeThreadId: 'c', accountAgentId: 'b' },
    { id: 'new', name: 'Vuzez', model: 'cloud', color: 'patch' },
  ])
})
