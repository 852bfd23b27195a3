import { expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { createFakeHost, lost, ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { keepPluginSettings } from './settings.ts'

/** An Engine that keeps the settings of one plugin. */
function createEngine(value: Record<string, unknown>) {
  const engine = { value, revision: 1, isAway: false }
  const { host } = createFakeHost(({ method, body }) => {
    if (engine.isAway) return lost
    if (method === 'GET') return ok({ value: engine.value, writable: true, revision: `${engine.revision}` })
    const { value, expected_revision } = body as { value: Record<string, unknown>; expected_revision: string }
    if (expected_revision !== `${engine.revision}`) return ok({ written: false, conflict: true, revision: null })
    engine.value = value
    return ok({ written: true, conflict: false, revision: `${++engine.revision}` })
  })
  return { engine, host }
}

test('two frames of one plugin keep what each has changed, again and again', async () => {
  const clock = createTestClock()
  const { engine, host } = createEngine({ old: 1, gone: 1 })
  const [one, other] = [keepPluginSettings(host, 'notes', clock), keepPluginSettings(host, 'notes', clock)]
  await Promise.all([one.open(), other.open()])
  one.save({ old: 1, a: 1 })
  await clock.advance(0)
  other.save({ old: 1, gone: 1, b: 1 })
  await clock.advance(0)
  // Its copy still has what the first took away, and lacks what that added.
  other.save({ old: 1, gone: 1, b: 2 })
  one.save({ old: 2, a: 1 })
  await clock.advance(0)
  await expect.poll(() => engine.value).toEqual({ old: 2, a: 1, b: 2 })
})

test('what is written while the Engine is away is kept once it is back', async () => {
  const clock = createTestClock()
  const { engine, host } = createEngine({})
  const kept = keepPluginSettings(host, 'notes', clock)
  await kept.open()
  engine.isAway = true
  kept.save({ a: 1 })
  await clock.advance(3000)
  kept.save({ a: 2, b: 1 })
  engine.isAway = false
  await clock.advance(3000)
  await expect.poll(() => engine.value).toEqual({ a: 2, b: 1 })
  expect(clock.waiting).toBe(0)
})
