/*
 * Runs the keep-awake watcher against a fake shell and one scripted Engine, on a clock that moves
 * only when a test advances it. The tests change what the Engine answers, what the person chose or
 * what power the computer runs on, and then advance to the next look. Counting the requests beside
 * the awake state shows whether a look took place at all.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { KeepAwakePrefs } from '#core/records/preferences.ts'
import { createFakeShell, type Lack } from '#desktop/fake/fakeShell.ts'
import { readOwnFile } from '#main/files/files.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import { sendByFetch } from '#main/engine/send.ts'
import { createKeepAwake } from './awake.ts'

/** `threads`: what the one Engine says of its running work; null when it doesn't answer. */
function createWorld(lacks: Lack[] = []) {
  const shell = createFakeShell({ lacks })
  const userData = temporaryFolder()
  const world = { threads: [] as object[] | null, asked: 0, connected: true }
  const engine = {
    connection: () => (world.connected ? { endpoint: new URL('http://127.0.0.1:7000/'), token: 'token' } : null),
  }
  const awake = createKeepAwake({
    shell,
    clock: shell.clock,
    userData,
    send: sendByFetch(async () => {
      world.asked++
      return new Response(JSON.stringify(world.threads), { status: world.threads ? 200 : 500 })
    }),
    engines: { allEngines: () => [engine, { connection: () => null }] },
  })
  awake.initKeepAwake()
  return Object.assign(world, {
    shell,
    userData,
    awake,
    // Exactly one hold: a second one taken while the first still stands would read as not awake.
    isAwake: () => shell.seen.awakeFor.length === 1,
    after: (ms: number) => shell.clock.advance(ms),
  })
}

test('the computer stays awake while somebody works, and not for who waits for the person', async () => {
  const world = createWorld()
  await world.after(1_500)
  expect([world.asked, world.isAwake()]).toEqual([1, false])

  // The look at 1,500 ms found nobody working, so the next comes 60 seconds later, at 61,500 ms.
  // Work that begins without a poke goes unnoticed until then.
  world.threads = [{ id: 'a', pending_attention_count: 0 }]
  await world.after(59_999)
  expect([world.asked, world.isAwake()]).toEqual([1, false])
  await world.after(1)
  expect([world.asked, world.isAwake()]).toEqual([2, true])

  // Too busy to answer isn't idle.
  world.threads = null
  await world.after(15_000)
  expect([world.asked, world.isAwake()]).toEqual([3, true])
  world.threads = [{ id: 'a', pending_attention_count: 1 }]
  await world.after(15_000)
  expect([world.asked, world.isAwake()]).toEqual([4, false])
})

test('work that begins is noticed soon', async () => {
  const world = createWorld()
  await world.after(10_000)
  world.threads = [{ id: 'a' }]
  // The poke at 10,000 ms replaces the look planned for 61,500 ms with one at 11,500 ms.
  world.awake.pokeKeepAwake()
  await world.after(1_499)
  expect(world.isAwake()).toBe(false)
  await world.after(1)
  expect(world.isAwake()).toBe(true)
  // An Engine without a connection counts as having no work, unlike one that answers with an
  // error, so the hold ends.
  world.connected = false
  await world.after(15_000)
  expect(world.isAwake()).toBe(false)
})

test('the person decides, for the battery apart, and it ends with the application', async () => {
  const world = createWorld()
  const { shell, awake } = world
  const choose = async (prefs: KeepAwakePrefs) => {
    expect(awake.writeKeepAwake(prefs)).toEqual(prefs)
    await world.after(1_500)
    return world.isAwake()
  }
  expect(awake.readKeepAwake()).toEqual({ on: true, battery: true })
  // A thread that names no pending count still counts as working.
  world.threads = [{}]
  expect(await choose({ on: false, battery: true })).toBe(false)
  expect(await choose({ on: true, battery: false })).toBe(true)
  expect(readOwnFile(join(world.userData, 'keep-awake.json'))).toBe('{"on":true,"battery":false}\n')

  await shell.computer.runsOnBattery(true)
  await world.after(1_500)
  expect(world.isAwake()).toBe(false)
  await shell.computer.runsOnBattery(false)
  await world.after(1_500)
  expect(world.isAwake()).toBe(true)

  await shell.app.exit(0)
  await world.after(120_000)
  // No timer may be left after quitting, else a later look could take the hold again.
  expect([world.isAwake(), world.shell.clock.waiting]).toEqual([false, 0])
})

test('where nothing keeps the computer awake, nobody is asked for it again and again', async () => {
  const world = createWorld(['suspension'])
  world.threads = [{}]
  await world.after(1_500)
  // The first look learned that the system offers no hold, which ends the looking for good; a poke
  // must not start it again.
  world.awake.pokeKeepAwake()
  await world.after(120_000)
  expect(world.asked).toBe(1)
})
