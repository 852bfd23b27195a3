/**
 * What the application costs while nobody does anything: signed in, each window on a folder of its own with a quiet
 * conversation open.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright'
import type { PageGlobals } from '#core/bridge/hostApi.ts'
import { askAgain } from '#core/routes/line.ts'
import { slotKey } from '#main/windows/slots.ts'
import { saveOpenWindowList } from '#main/windows/windowFile.ts'
import { startPlatform } from '#platform/platform.ts'
import { signIn, withPlatform } from '#tests/helpers/account.ts'
import { startApplication } from '#tests/helpers/application.ts'
import { engineAfterLines } from '#tests/helpers/engine.ts'
import { makePlace, type Place } from '#tests/helpers/place.ts'
import { commandOf, until } from '#tests/helpers/processes.ts'
import { type Figure, settleMs } from './figure.ts'

const minuteMs = 60_000

export async function measureIdle(
  display: string,
  windows: number,
  most: { requests: number; core: number },
): Promise<Figure[]> {
  const place = makePlace()
  const platform = await startPlatform()
  try {
    const folders = Array.from({ length: windows }, (_, at) => join(place.root, `project-${at}`))
    for (const folder of folders) mkdirSync(folder)
    saveOpenWindowList(
      place.userData,
      folders.map((workspace) => ({ slot: slotKey(workspace), workspace })),
    )
    const counter = installCounter(place)
    const environment = { ...withPlatform(place, platform.url), ...counter.environment }
    const application = await startApplication(place, { display, environment, words: [] })
    await until('all windows', () => application.pages().length === windows, minuteMs)
    for (const page of application.pages()) await openConversation(page)
    if (!(await signIn(application.page, place, 'Ada')).signedIn) throw new Error('Nobody is signed in')
    await wait(settleMs)

    const engines = place.processes().filter((pid) => commandOf(pid).includes(' app-server '))
    if (engines.length !== windows) throw new Error(`${engines.length} Engines run for ${windows} windows`)
    if (counter.count('process') < windows) throw new Error('The counter has missed the start of the Engines')
    // It makes each page think that it has the focus, and the browser draw those that are covered.
    await application.context.browser()!.close()
    const read = () => ({
      requests: counter.count('request'),
      processes: counter.count('process'),
      busyMs: [application.pid, ...engines].reduce((sum, pid) => sum + busyMs(pid), 0),
      browser: new Map(browserProcesses(place).map((pid) => [pid, busyMs(pid)])),
    })
    await untilBetweenSeconds()
    const before = read()
    await wait(minuteMs)
    const after = read()
    await application.quit()

    const idle = `idle, ${windows === 1 ? '1 window' : `${windows} windows`}`
    const share = (ms: number) => (ms / minuteMs) * 100
    // Its helpers come and go.
    const browserMs = [...after.browser].reduce((sum, [pid, ms]) => sum + ms - (before.browser.get(pid) ?? 0), 0)
    return [
      { what: `${idle}: requests a minute`, value: after.requests - before.requests, most: most.requests, unit: '' },
      { what: `${idle}: processes started`, value: after.processes - before.processes, most: 0, unit: '' },
      {
        what: `${idle}: host and Engines, of a core`,
        value: share(after.busyMs - before.busyMs),
        most: most.core,
        unit: '%',
      },
      { what: `${idle}: browser, of a core`, value: share(browserMs), most: null, unit: '%' },
    ]
  } finally {
    await place.clear()
    await platform.stop()
  }
}

/** Questions come on the full second: a minute that began on one would count it twice. */
const untilBetweenSeconds = () => wait(1500 - (Date.now() % 1000))

/** Two applications side by side, each with a local conversation open; in one of them somebody is signed in. */
export async function measureSignedIn(): Promise<Figure[]> {
  const platform = await startPlatform()
  const places = { out: makePlace(), in: makePlace() }
  try {
    const start = async (place: Place) => {
      const counter = installCounter(place)
      const environment = { ...withPlatform(place, platform.url), ...counter.environment }
      const application = await startApplication(place, { environment })
      await openConversation(application.page)
      return { application, count: () => counter.count('request') }
    }
    const sides = { out: await start(places.out), in: await start(places.in) }
    if (!(await signIn(sides.in.application.page, places.in, 'Ada')).signedIn) throw new Error('Nobody is signed in')
    await wait(20_000)
    for (const { application } of Object.values(sides)) await application.context.browser()!.close()
    await untilBetweenSeconds()
    const read = () => [sides.out.count(), sides.in.count()] as const
    const before = read()
    await wait(minuteMs)
    const after = read()
    for (const { application } of Object.values(sides)) await application.quit()
    const signedOut = after[0] - before[0]
    return [
      { what: 'signed out, one window: requests a minute', value: signedOut, most: null, unit: '' },
      { what: '… signed in, more by', value: after[1] - before[1] - signedOut, most: 2, unit: '' },
    ]
  } finally {
    for (const place of Object.values(places)) await place.clear()
    await platform.stop()
  }
}

/** Host and Engines load a few lines before their own, which note each request, on a line too, and each program. */
export function installCounter(place: Place) {
  const [script, notes] = [join(place.root, 'counter.cjs'), join(place.root, 'counted')]
  writeFileSync(
    script,
    `const { subscribe } = require('node:diagnostics_channel')
    const { openSync, writeSync } = require('node:fs')
    const notes = openSync(${JSON.stringify(notes)}, 'a')
    const note = (what) => writeSync(notes, what + '\\n')
    const noteRequest = ({ request }) => note('request ' + request.path)
    subscribe('undici:request:create', noteRequest)
    subscribe('http.client.request.start', noteRequest)
    subscribe('child_process', () => note('process'))
    const { prototype } = require('node:net').Socket
    const { write } = prototype
    prototype.write = function (...given) {
      if (given[0] === ${JSON.stringify(askAgain)}) note('request')
      return write.apply(this, given)
    }`,
  )
  const NODE_OPTIONS = `--require=${script}`
  const noted = (what: 'request' | 'process') =>
    readFileSync(notes, 'utf8')
      .split('\n')
      .filter((line) => line.startsWith(what))
  return {
    // The host keeps this variable from its Engines.
    environment: { NODE_OPTIONS, ...engineAfterLines(place, `export NODE_OPTIONS='${NODE_OPTIONS}'`) },
    count: (what: 'request' | 'process') => noted(what).length,
    /** Where each request went; empty for those on a line. */
    paths: () => noted('request').map((line) => line.slice('request '.length)),
  }
}

/** Without keys or pointer: the window may lie behind the others, where the browser draws nothing. */
async function openConversation(page: Page) {
  await until('the window has its Engine', () =>
    page.evaluate(async () => (await (globalThis as Partial<PageGlobals>).ridavuz?.state())?.engine.state === 'ready'),
  )
  await page.evaluate(async (operation_key) => {
    const host = (globalThis as unknown as PageGlobals).ridavuz
    const body = { operation_key, workspace: (await host.state()).workspace }
    const made = await host.request({ target: 'engine', method: 'POST', path: '/v1/threads', body })
    location.hash = `#/c/${(made.body as { thread: { id: string } }).thread.id}`
  }, `vl-${randomUUID()}`)
}

/** The browser and all its helpers. */
const browserProcesses = (place: Place) =>
  place.processes().filter((pid) => / --(type=|remote-debugging-pipe)/.test(commandOf(pid)))

/** The processor time of all its threads so far. Linux counts it in hundredths of a second. */
export function busyMs(pid: number) {
  const stat = readFileSync(`/proc/${pid}/stat`, 'utf8')
  const [own, system] = stat
    .slice(stat.lastIndexOf(')') + 2)
    .split(' ')
    .slice(11, 13)
  return (Number(own) + Number(system)) * 10
}
