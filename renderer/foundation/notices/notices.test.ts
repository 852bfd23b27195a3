/*
 * Checks three things: how an older sound choice moves from the pages' storage to the host, when
 * cues start their tones, and that a stored crew which can't be read is never overwritten. Each
 * test begins with empty `localStorage`, but what modules hold in memory lives on between tests.
 * In the crew test the order counts, because `fill` supplies the parser halfway through.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { fill, parseVuzezRegistry } from '#renderer/foundation/slots.ts'
import { crewKey, readCrew, updateCrew } from './crew.ts'
import { type CrewRegistry, emptyCrew } from './crewTypes.ts'
import { wantsReadySound } from './desktop.ts'
import { playCue, setSoundscape } from './sounds.ts'

beforeEach(() => localStorage.clear())

test('an older choice about sounds moves to the host, once', async () => {
  localStorage.setItem('ridavuz.notify.ready_sound', '1')
  let prefs = { finishedSound: false }
  // Merges the patch into `prefs`, so the next `get` sees what was set, as with a real host.
  const set = vi.fn(async (patch: object) => (prefs = { ...prefs, ...patch }))
  const api = { notificationPrefs: { get: async () => prefs, set } } as unknown as HostApi
  // The array is worked out from left to right: the second call finds the move already made, and
  // the count is read after both.
  expect([await wantsReadySound(api), await wantsReadySound(api), set.mock.calls.length]).toEqual([true, true, 1])
  expect(localStorage.getItem('ridavuz.notify.ready_sound')).toBeNull()
  // Switched off at the host afterwards, it stays off, since the old key is gone and can't switch
  // it on again.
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
  // Both tones of a cue are reckoned from one reading of the clock, so their distance is exactly
  // the second tone's `at`.
  expect(started[1]! - started[0]!).toBeCloseTo(0.075)
  setSoundscape(true)
  playCue('send')
  // Two tones of the forced `done` and one of `send`.
  expect(started).toHaveLength(3)
})

test('a crew that can’t be read stays as it is', () => {
  const key = crewKey('ann', '/work')
  const add = () => updateCrew(key, (crew) => ({ ...crew, assignments: { ...crew.assignments, work: 'a' } }))
  // No parser is filled in yet, so even well-formed JSON counts as unreadable and must stay
  // untouched.
  localStorage.setItem(`ridavuz.${key}`, '{}')
  expect([add(), localStorage.getItem(`ridavuz.${key}`)], 'without its rules').toEqual([false, '{}'])
  fill(parseVuzezRegistry, (text: string | null) => (text === null ? emptyCrew : (JSON.parse(text) as CrewRegistry)))
  // Cut off in the middle, so `JSON.parse` throws; the read reports an error and the update
  // refuses to write.
  localStorage.setItem(`ridavuz.${key}`, '{')
  expect([readCrew(key), add(), localStorage.getItem(`ridavuz.${key}`)]).toMatchObject([{ error: true }, false, '{'])
  localStorage.removeItem(`ridavuz.${key}`)
  expect([add(), readCrew(key).crew.assignments]).toEqual([true, { work: 'a' }])
  // `toBe` compares identity: two reads with no change between them must give the same object.
  expect(readCrew(key)).toBe(readCrew(key))
})
