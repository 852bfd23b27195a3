import { expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import type { PluginSettings } from '#core/plugins/messages.ts'
import { createFakeHost, lost, ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { type KeptSettings, keepPluginSettings } from './settings.ts'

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

/** A frame of the plugin, as far as it keeps things. */
function openFrame(kept: KeptSettings) {
  const frame = { value: null as PluginSettings | null, change }
  const { save } = kept.open(({ value }) => {
    frame.value = value
  })
  function change(changes: PluginSettings) {
    frame.value = { ...frame.value, ...changes }
    save(frame.value, Object.keys(changes))
  }
  return frame
}

test('frames in two windows keep what each has changed, and show it', async () => {
  const { engine, host } = createEngine({ old: 1 })
  const [here, there] = [keepPluginSettings(host, 'notes'), keepPluginSettings(host, 'notes')]
  const frames = [openFrame(here), openFrame(here), openFrame(there)]
  const expectAll = (value: object) => expect.poll(() => frames.map(({ value }) => value)).toEqual(Array(3).fill(value))
  await expectAll({ old: 1 })
  frames[0]!.change({ a: 1 })
  frames[2]!.change({ b: 1 })
  await expectAll({ old: 1, a: 1, b: 1 })
  frames[1]!.change({ old: undefined, a: 2 })
  await expectAll({ a: 2, b: 1 })
  await expect.poll(() => engine.value).toEqual({ a: 2, b: 1 })
})

test('what is written while the Engine is away shows in the next frame, and is kept once it is back', async () => {
  const clock = createTestClock()
  const { engine, host } = createEngine({ a: 0 })
  const kept = keepPluginSettings(host, 'notes', clock)
  const frame = openFrame(kept)
  await expect.poll(() => frame.value).toEqual({ a: 0 })
  engine.isAway = true
  frame.change({ a: 1 })
  await clock.advance(3000)
  frame.change({ b: 1 })
  engine.isAway = false
  const next = openFrame(kept)
  await clock.advance(3000)
  await expect.poll(() => [engine.value, next.value]).toEqual(Array(2).fill({ a: 1, b: 1 }))
  expect(clock.waiting).toBe(0)
})
