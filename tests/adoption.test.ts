/** What the next start makes of the Engine that a killed host has left, and of the note that names it. */
import { spawn } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type Application, engineRecords } from './helpers/application.ts'
import { engineAfterLines, startEngine } from './helpers/engine.ts'
import { placeForTest, startForTest } from './helpers/forTest.ts'
import type { Place } from './helpers/place.ts'
import { isRunning, until } from './helpers/processes.ts'
import { windowOf } from './helpers/window.ts'

/** Answers the Engine that is left. */
async function killHost(application: Application) {
  // Both processes are asked for before the kill, because afterwards the application can't answer.
  await windowOf(application.page).ready()
  const engine = await application.engine()
  const browser = await application.browserPid()
  // SIGKILL can't be caught, so the host has no chance to stop its Engine or tidy up its note.
  process.kill(application.pid, 'SIGKILL')
  await application.exit
  // The browser ends a little after its host; the next start should not meet it.
  await until('the browser has ended', () => !isRunning(browser))
  return engine
}

function changeRecord(place: Place, change: object) {
  // Takes the first note of the place, so an Engine must have been started there before.
  const { path, record } = engineRecords(place)[0]!
  writeFileSync(path, JSON.stringify({ ...record, ...change }))
}

function otherFolder({ root }: Place) {
  // Throws if the folder exists, so this can be called once for each place.
  mkdirSync(join(root, 'other'))
  return join(root, 'other')
}

test('the Engine of a killed host is taken over in the middle of its work, and ends with the new host', async () => {
  const place = placeForTest()
  const first = await startForTest(place)
  const engine = await first.engine()
  const thread = await engine.begin(place.folder)
  // The command loops until a file `go` appears, which keeps the turn at work through the kill and
  // the second start for as long as the test wants.
  await engine.say(thread, 'run until [ -e go ]; do sleep 0.05; done')
  await killHost(first)

  // The link opens the same thread, so the new window should show it still working.
  const second = await startForTest(place, { words: [place.folder, `ridavuz://c/${thread}`] })
  const window = windowOf(second.page)
  await window.working()
  // The same process number shows that the Engine was taken over and not started anew.
  expect((await second.engine()).pid).toBe(engine.pid)
  writeFileSync(join(place.folder, 'go'), '')
  await window.answered()
  // Asked through the connection made before the kill: the turn ran to its end although its first
  // host was gone.
  expect(await engine.threads()).toMatchObject([{ latest_turn_status: 'completed' }])

  expect(await second.quit()).toBe(0)
  await until('nothing is left running', () => place.processes().length === 0)
})

/**
 * Each entry creates one mismatch between the Engine left behind and the next start, and answers
 * the environment for that start. `folder` alters the note instead, so it has nothing to add.
 */
const strangers: Record<string, (place: Place) => Record<string, string>> = {
  folder(place) {
    changeRecord(place, { workspace: otherFolder(place) })
    return {}
  },
  program: (place) => engineAfterLines(place, ''),
}

test.each(Object.keys(strangers))('one that answers but belongs to another %s is stopped', async (what) => {
  const place = placeForTest()
  const left = await killHost(await startForTest(place))
  const environment = strangers[what]!(place)
  // The Engine still answers here, so its end further down is the work of the next start.
  expect(await left.threads()).toEqual([])

  const next = await startForTest(place, { environment })
  await windowOf(next.page).ready()
  expect((await next.engine()).pid).not.toBe(left.pid)
  expect(isRunning(left.pid)).toBe(false)
})

/** No test can choose the number of a process, so the note is made to name theirs. */
const heirs: Record<string, (place: Place) => Promise<number>> = {
  'some program': async ({ environment }) => spawn('sleep', ['600'], { env: environment, detached: true }).pid!,
  'the Engine of another folder': async (place) => (await startEngine(place, otherFolder(place))).pid,
}

test.each(Object.keys(heirs))('%s that merely got its number is left alone', async (who) => {
  const place = placeForTest()
  const left = await killHost(await startForTest(place))
  // The true Engine must be gone before its note is turned to the heir, as if the system had given
  // its number to another process.
  process.kill(left.pid, 'SIGKILL')
  const heir = await heirs[who]!(place)
  changeRecord(place, { pid: heir })

  const next = await startForTest(place)
  await windowOf(next.page).ready()
  expect((await next.engine()).pid).not.toBe(heir)
  expect(await next.quit()).toBe(0)
  // Checked after quitting too, since neither the start nor the end of the application may stop a
  // process that isn't its own.
  expect(isRunning(heir)).toBe(true)
})
