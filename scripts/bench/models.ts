/** What it takes to hand on what a model says, to readers and to the page, and what an hour of work leaves behind. */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { EngineEvent } from '#engine/records.ts'
import { startApplication } from '#tests/helpers/application.ts'
import { type Engine, startEngine } from '#tests/helpers/engine.ts'
import { makePlace } from '#tests/helpers/place.ts'
import { startModelService } from '#tests/modelService/service.ts'
import { nameInSettings } from '#tests/modelService/settings.ts'
import { windowOf } from '#tests/helpers/window.ts'
import { type Figure, median } from './figure.ts'
import { busyMs } from './idle.ts'

/**
 * Says nothing of whose turn has ended. Callers compare `turn_id` as well, or the end of another
 * turn in the thread would do.
 */
const isEnd = ({ event }: EngineEvent) => event === 'turn.completed'

/** The service says the time every 20 ms. What each reader finds is so old. */
const clock = 'play\npace 20\nclock 300'

export async function measureModels(display: string): Promise<Figure[]> {
  // Runs first and cleans up after itself, so that the window and its Engine are gone before the
  // one measured below starts.
  const onPage = await measurePage(display)
  const place = makePlace()
  const service = await startModelService({ window: 60_000, tellsWindow: true })
  try {
    nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat', 'messages', 'responses'])
    const engine = await startEngine(place, place.folder)
    const begin = () => engine.begin(place.folder)
    const thread = await begin()
    // Its time is thrown away, so that loading doesn't count as delay.
    await say(engine, thread, 'play\nsay The first turn loads what speaks to models.')

    const late = median(await delays(engine, thread, clock))
    const stops: number[] = []
    for (let time = 0; time < 10; time++) stops.push(await stop(engine, thread))

    // 2,000 pieces a second, for ten seconds.
    const threads = await Promise.all([begin(), begin(), begin()])
    // Readings of processor time and of the clock are taken together, after the conversations
    // exist, so that making them isn't counted.
    const before = busyMs(engine.pid)
    const began = Date.now()
    // One piece every 1.5 ms is about 667 a second for each of the three threads, and 6,667 pieces
    // take some ten seconds.
    await Promise.all(threads.map((one) => say(engine, one, 'play\npace 1.5\nclock 6667')))
    // Processor time over time passed: 3,000 ms of work in 10,000 ms are 30 % of one core. With
    // several cores at work it can exceed 100.
    const share = ((busyMs(engine.pid) - before) / (Date.now() - began)) * 100

    await hourOfWork(engine, place.folder, await begin())
    // Memory is read a minute after the last turn, because the figure is about the Engine at rest
    // and not about its peak.
    await wait(60_000)
    return [
      { what: 'model: word from the service to the page', value: onPage, most: 100, unit: 'ms' },
      { what: 'model: word from the service to readers', value: late, most: 100, unit: 'ms' },
      { what: 'model: stop in the middle of a word', value: median(stops), most: 200, unit: 'ms' },
      { what: 'model: 2,000 pieces a second, of a core', value: share, most: 50, unit: '%' },
      { what: 'model: Engine at rest after an hour of work', value: megabytes(engine.pid), most: 200, unit: 'MB' },
    ]
  } finally {
    await place.clear()
    await service.end()
  }
}

/**
 * Unlike `engine.say`, this waits until the turn has ended. The function given to `events` ends
 * the reading when it answers true.
 */
async function say(engine: Engine, thread: string, prompt: string) {
  const turn = await engine.say(thread, prompt)
  return engine.events(thread, (event) => isEnd(event) && event.turn_id === turn)
}

/** How old a word is when it shows in the window. */
async function measurePage(display: string): Promise<number> {
  const place = makePlace()
  const service = await startModelService()
  try {
    nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
    const application = await startApplication(place, { display })
    const window = windowOf(application.page)
    await window.trust()
    await window.send('play\nsay The first turn loads what speaks to models.')
    await window.answered()
    // Answers a handle and not a copy: the map stays in the page, where the observer goes on
    // filling it during the reply. A word may be seen in many changes, so only its first sight
    // counts. A time of 1700000000000 first seen at 1700000000045 is 45 ms old.
    const found = await window.transcript.evaluateHandle((transcript) => {
      const ages = new Map<string, number>()
      new MutationObserver(() => {
        const now = Date.now()
        const shown = [...transcript.querySelectorAll('[data-growing]')].at(-1)?.textContent ?? ''
        for (const [time] of shown.matchAll(/\d{13}/g)) if (!ages.has(time)) ages.set(time, now - Number(time))
      }).observe(transcript, { subtree: true, childList: true, characterData: true })
      return ages
    })
    await window.send(clock)
    // Waiting for work to begin comes first, since a window that hasn't started yet is idle, too.
    await window.working()
    await window.idle()
    // Copies the ages out while the page still lives. After the quit the handle leads nowhere.
    const ages = await found.evaluate((ages) => [...ages.values()])
    await application.quit()
    return median(ages)
  } finally {
    await place.clear()
    await service.end()
  }
}

async function delays(engine: Engine, thread: string, prompt: string): Promise<number[]> {
  const turn = await engine.say(thread, prompt)
  const found: number[] = []
  // Works as a listener as much as a condition: it notes the age of each time on the way and
  // answers true at the end of this turn. The service and this process run on one computer, so
  // their clocks agree.
  await engine.events(thread, (event) => {
    const words = event.turn_id === turn && event.event === 'item.delta' ? String(event.payload['delta']) : ''
    for (const [time] of words.matchAll(/\d{13}/g)) found.push(Date.now() - Number(time))
    return isEnd(event) && event.turn_id === turn
  })
  return found
}

async function stop(engine: Engine, thread: string): Promise<number> {
  const turn = await engine.say(thread, 'play\npace 10\nlong 2000')
  // Zero means that nothing has been asked yet, which keeps later pieces from sending the
  // interrupt again or moving the start of the measurement.
  let asked = 0
  await engine.events(thread, (event) => {
    if (event.turn_id !== turn) return false
    if (event.event === 'item.delta' && !asked) {
      asked = Date.now()
      // Not awaited, so that reading goes on while the request is under way. What counts is the
      // event that ends the turn, not the answer to this request.
      void engine.request('POST', `/v1/threads/${thread}/turns/${turn}/interrupt`, {})
    }
    return isEnd(event)
  })
  return Date.now() - asked
}

/** 40 turns with 200 calls of tools, and at least one summary. */
async function hourOfWork(engine: Engine, folder: string, thread: string) {
  // Fails if the folder exists, so this can run once for a place.
  mkdirSync(join(folder, 'src'))
  for (let at = 0; at < 20; at++) {
    writeFileSync(join(folder, 'src', `part${at}.ts`), `export const part${at} = ${at}\n`.repeat(150))
  }
  // Five calls a turn, to read, search, write, run and list, make the 200.
  for (let turn = 0; turn < 40; turn++) {
    // Twenty files for forty turns, so each is read twice. The pattern below ends at a word's
    // edge, so that part1 doesn't find part10.
    const path = JSON.stringify({ path: `src/part${turn % 20}.ts` })
    // A new file each turn, so what the folder lists grows from 20 files to 60.
    const text = { path: `src/new${turn}.ts`, content: `export const one = ${turn}\n`.repeat(40) }
    await say(
      engine,
      thread,
      [
        'play',
        'think I read it and who uses it.',
        ...[`call read_file ${path}`, `call grep_files {"pattern":"part${turn % 20}\\\\b"}`, 'then'],
        ...[`call write_file ${JSON.stringify(text)}`, 'then'],
        ...['call exec_shell {"command":"ls src | wc -l"}', 'call list_dir {"path":"src"}', 'then'],
        'long 200',
      ].join('\n'),
    )
  }
}

/**
 * Linux gives VmRSS in kB, so 153,600 becomes 150. It is the memory held at this moment, and there
 * is no such file on other systems.
 */
const megabytes = (pid: number) =>
  Number(/^VmRSS:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))![1]) / 1024
