/** What several agents cost that work side by side, beside the same work done by itself. */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright'
import { systemClock } from '#core/clock.ts'
import type { FleetRun } from '#core/engine/fleet.ts'
import { type Mission, saveMission } from '#engine/missions/kept.ts'
import { openStore } from '#engine/store/store.ts'
import { startApplication } from '#tests/helpers/application.ts'
import type { Engine } from '#tests/helpers/engine.ts'
import { makePlace, type Place } from '#tests/helpers/place.ts'
import { until } from '#tests/helpers/processes.ts'
import { windowOf } from '#tests/helpers/window.ts'
import { startModelService } from '#tests/modelService/service.ts'
import { nameInSettings } from '#tests/modelService/settings.ts'
import { type Figure, median } from './figure.ts'
import { busyMs, installCounter } from './idle.ts'
import { pictureAfter } from './picture.ts'

/**
 * The loops below run from 0 up to and including this number and drop round 0, so three values of
 * a kind are kept and `median` has a middle one.
 */
const rounds = 3
const workers = 4
/**
 * Five minutes in milliseconds, handed to `until` by `atRest`.
 */
const patienceMs = 300_000

/**
 * Makes one line of a script. The lines are joined with line breaks, and `JSON.stringify` escapes
 * those inside the input, so a content of 'One\nTwo\n' can't break the call in two.
 */
const call = (name: string, input: object) => `call ${name} ${JSON.stringify(input)}`
/**
 * Spoken by the workers of a mission in `measureMissionWork`. The conversations that work alone
 * get the same script without it.
 */
const finish = call('finish_task', { done: true, summary: 'All is there.' })

/** Words, files and commands, as agents work. */
const script = (name: string) =>
  [
    'play',
    ...Array.from({ length: 6 }, (_, step) => [
      'pace 2\nlong 600',
      call('write_file', { path: `${name}/${step}-${randomUUID()}.txt`, content: 'One\nTwo\n' }),
      call('grep_files', { pattern: 'One', path: name }),
      'then',
    ]).flat(),
    'say Done.',
  ].join('\n')

/** Starts a mission of which each worker does what is written for it. Answers its id. */
async function begin(engine: Engine, coordinator_thread_id: string, briefs: readonly string[]) {
  // The ids count from 1, so four briefs become vuzez-1 to vuzez-4. The brief is the worker's
  // instructions, which is how a script reaches the service that plays it.
  const tasks = briefs.map((brief, at) => ({
    ...{ id: `vuzez-${at + 1}`, name: `Worker ${at + 1}`, objective: 'Work', instructions: brief },
    worker: { role: 'general' },
  }))
  // `max_workers` equals the number of tasks, so the limit leaves room for all of them to work at
  // once.
  const { run } = await engine.request<{ run: FleetRun }>('POST', '/v1/fleet/runs', {
    ...{ name: 'Bench', labels: { goal: 'Work' }, target: 'this_computer', coordinator_thread_id },
    ...{ roles: [{ name: 'general' }], max_workers: tasks.length },
    workflow: { id: 'mission-bench', kind: 'parallel', tasks },
  })
  // The first request only makes the run, and its answer brings the id that this one needs.
  // `begin` returns once the start is answered, not when the workers are done, so callers wait
  // with `atRest`.
  await engine.request('POST', `/v1/fleet/runs/${run.id}/start`)
  return run.id
}

/**
 * Asks for the running threads of the whole Engine until the list is empty. It therefore waits for
 * conversations and for the workers of missions alike, without knowing their ids.
 */
const atRest = (engine: Engine) =>
  until(
    'nobody is at work',
    async () => !(await engine.request<unknown[]>('GET', '/v1/threads/running')).length,
    patienceMs,
  )

/** An application whose agents think at a service that plays scripts, in a trusted folder. */
async function open(display: string, place: Place, environment: Record<string, string> = {}) {
  // Two named plays with fixed answers, such as "Here is the first." `openOther` looks for just
  // these words to tell which conversation is shown, so both texts must change together.
  const plays = Object.fromEntries(['first', 'second'].map((name) => [name, `say Here is the ${name}.`]))
  const service = await startModelService({ plays })
  // The settings must name the service before the application starts below.
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
  const application = await startApplication(place, { display, environment })
  const window = windowOf(application.page)
  await window.trust()
  // `end` stops the model service. It is left to the caller, who calls it last, after the place is
  // cleared.
  return { application, window, engine: await application.engine(), end: service.end }
}

export async function measureMissionWork(display: string): Promise<Figure[]> {
  const place = makePlace()
  const { application, engine, end } = await open(display, place)
  try {
    // A function and not a list, because `script` draws new random names for its files. Called
    // anew for each way and round, it keeps a later round from writing the files of an earlier
    // one. Four scripts of six steps with two calls each make 48 calls.
    const briefs = () => Array.from({ length: workers }, (_, at) => script(`part-${at}`))
    const ways = {
      async alone() {
        // `say` answers the id of a turn and doesn't wait for its end, so the four conversations
        // overlap, just as the workers do. What differs is the mission around them.
        for (const brief of briefs()) await engine.say(await engine.begin(place.folder), brief)
      },
      async together() {
        // Puts the call of `finish_task` before the last words. The pattern is tied to the end of
        // the script, so it depends on "say Done." being its last line.
        const done = briefs().map((brief) => brief.replace(/say Done\.$/, `${finish}\nthen\nsay Done.`))
        await begin(engine, await engine.begin(place.folder), done)
      },
    }
    // A running total for both processes, so only the difference of two readings means anything.
    const busy = () => busyMs(application.pid) + busyMs(engine.pid)
    const took = { alone: [] as number[], together: [] as number[] }
    // The first round only loads what is needed.
    for (let round = 0; round <= rounds; round++) {
      for (const way of ['alone', 'together'] as const) {
        // Lets what the way before has left behind settle, so that it isn't counted for this one.
        await wait(2_000)
        const before = busy()
        await ways[way]()
        // Both ways return while their agents still work. Without this the second reading would
        // miss most of what it is for.
        await atRest(engine)
        if (round) took[way].push(busy() - before)
      }
    }
    await application.quit()
    // The other figure is a ratio to this one: with 2,000 ms alone and 2,400 ms together it is
    // 1.2, within the 1.3 of `most`.
    const alone = median(took.alone)
    return [
      { what: 'four conversations at work, in host and Engine', value: alone, most: null, unit: 'ms' },
      {
        what: '… four workers of a mission, times as much',
        value: median(took.together) / alone,
        most: 1.3,
        unit: '×',
      },
    ]
  } finally {
    await place.clear()
    await end()
  }
}

/**
 * An odd number: 13 times "a" and 12 times Backspace in turn. The composer never holds more than
 * one letter, and one is left at the end, which `typed` clears.
 */
const letters = 25

export async function measureMissionTyping(display: string): Promise<Figure[]> {
  const place = makePlace()
  const { application, window, engine, end } = await open(display, place)
  const { page } = application
  try {
    await window.talk('first')
    // The talk above has made the one conversation there is. Its thread serves twice: the reply
    // streams in it, and it coordinates the mission.
    const thread = (await engine.threads())[0]!.id
    // Meant to outlast the typing. The turn is interrupted and the mission stopped once the
    // letters are timed.
    const streams = 'pace 15\nlong 100000'
    async function typed() {
      await wait(2_000)
      await window.composer.focus()
      const times: number[] = []
      for (let at = 0; at < letters; at++) {
        times.push(
          await pictureAfter(page, { selector: 'body' }, () => page.keyboard.press(at % 2 ? 'Backspace' : 'a')),
        )
        // A pause between letters, outside the measured time.
        await wait(120)
      }
      await window.composer.fill('')
      return median(times)
    }
    const took = { reply: [] as number[], workers: [] as number[] }
    for (let round = 0; round <= rounds; round++) {
      const turn = await engine.say(thread, `play\n${streams}`)
      // The tenth word or so must be on the page before the typing starts, or the first letters
      // would be timed without a stream beside them.
      await window.transcript.getByText('word9 ').first().waitFor()
      const reply = await typed()
      // The reply has to be over before the mission begins, or the second half would measure both
      // at once. `atRest` confirms it.
      await engine.request('POST', `/v1/threads/${thread}/turns/${turn}/interrupt`, {})
      await atRest(engine)

      // All four workers get the same endless brief. They write no files, so they can't get in
      // each other's way.
      const mission = await begin(engine, thread, Array<string>(workers).fill(`play\n${streams}`))
      // Opens the board, so that the typing is timed with the four workers in view. The command is
      // gone from the composer before `typed` starts with its own letters.
      await window.composer.fill('/fleet')
      await window.composer.press('Enter')
      const board = page.locator('[data-fleet-board]')
      await board.waitFor()
      const busy = await typed()
      // Beside a reply it would cost its part, too.
      await window.button('Hide side panel').click()
      // The next round times a reply without the board, so the panel must be gone by then.
      await board.waitFor({ state: 'hidden' })
      await engine.request('POST', `/v1/fleet/runs/${mission}/stop`)
      await atRest(engine)
      // Round 0 goes the whole way, with reply, board and stop, and only its times are dropped.
      if (round === 0) continue
      took.reply.push(reply)
      took.workers.push(busy)
    }
    await application.quit()
    const reply = median(took.reply)
    return [
      { what: 'a letter in the composer while a reply streams', value: reply, most: null, unit: 'ms' },
      {
        what: '… while four agents work beside it, times as late',
        value: median(took.workers) / reply,
        most: 1.5,
        unit: '×',
      },
    ]
  } finally {
    await place.clear()
    await end()
  }
}

/**
 * Spread over 50 owners by `n % owners`, this makes 20 missions for each: mission_137 belongs to
 * thr_owner_37.
 */
const ended = 1_000
const owners = 50
/**
 * The loop runs from 0 to 30 and drops the first two, so 29 times are kept for each side.
 */
const switches = 15
const restMs = 60_000

/** Missions that have ended, of conversations that nobody opens. */
async function fill({ environment, folder }: Place) {
  // Writes straight into the folder of the store, with no Engine running. `measureMissionOpening`
  // therefore fills the place before it starts an application there.
  const store = await openStore({ folder: join(environment['RIDAVUZ_HOME']!, 'tasks', 'runtime'), clock: systemClock })
  const at = '2026-01-01T00:00:00.000Z'
  // All missions go into a single write.
  await store.write((sql) => {
    for (let n = 0; n < ended; n++) {
      const mission: Mission = {
        ...{ id: `mission_${n}`, thread: `thr_owner_${n % owners}`, folder, status: 'completed', runner: null },
        ...{ name: `Mission ${n}`, labels: { goal: 'Work' }, workflow: { id: 'mission-bench', kind: 'parallel' } },
        ...{ roles: ['general'], max_workers: workers, agent_id: `agent_${n}`, created_at: at, started_at: at },
        ...{ updated_at: at, completed_at: at, is_told: true },
        tasks: Array.from({ length: workers }, (_, task) => ({
          ...{ id: `vuzez-${task}`, name: `Worker ${task}`, objective: 'Work', instructions: 'Work', role: 'general' },
          status: 'completed',
          attempts: [
            {
              ...{ id: `agent_${n}_${task}`, number: 1, turn: `turn_${n}_${task}`, began_at: at, ended_at: at },
              ...{ outcome: 'completed', report: { is_done: true, summary: 'All is there. '.repeat(20) } },
            },
          ],
        })),
      }
      saveMission(sql, mission)
    }
  })
  // The store is let go before the application opens the same folder.
  store.stop()
}

export async function measureMissionOpening(display: string): Promise<Figure[]> {
  const places = { none: makePlace(), many: makePlace() }
  await fill(places.many)
  const start = async (place: Place) => {
    // Comes before `open`, because the application has to start with the environment of the
    // counter.
    const counter = installCounter(place)
    const opened = await open(display, place, counter.environment)
    // Leaves "second" open at the end, so that the first click of the measurement, on "first", is
    // a real change.
    for (const name of ['first', 'second']) {
      await opened.application.page.keyboard.press('Control+N')
      await opened.window.talk(name)
    }
    return { ...opened, counter }
  }
  const sides = { none: await start(places.none), many: await start(places.many) }
  try {
    const took = { none: [] as number[], many: [] as number[] }
    for (let at = 0; at <= switches * 2; at++) {
      // They take turns, so that a busy computer slows both.
      for (const side of ['none', 'many'] as const) {
        const { page } = sides[side].application
        // Even steps open "first" and odd ones "second", so a click never asks for the
        // conversation that is already open.
        const ms = await openOther(page, at % 2 ? 'second' : 'first')
        if (at > 1) took[side].push(ms)
      }
    }
    // Gives what the last switches set off time to end before the requests at rest are counted.
    await wait(20_000)
    const asked = () => [sides.none, sides.many].map(({ counter }) => counter.count('request')) as [number, number]
    const before = asked()
    await wait(restMs)
    // The figure is the difference of two differences. If one side goes from 40 to 52 and the
    // other from 90 to 103, that is 13 less 12, so 1. A negative result counts as 0.
    const after = asked()
    for (const { application } of Object.values(sides)) await application.quit()
    const none = median(took.none)
    return [
      { what: 'a conversation opens after', value: none, most: null, unit: 'ms' },
      { what: '… with 1,000 ended missions, times as late', value: median(took.many) / none, most: 1.2, unit: '×' },
      {
        what: '… and at rest more is asked in a minute',
        value: Math.max(0, after[1] - before[1] - (after[0] - before[0])),
        // Two windows don't ask in the same second.
        most: 2,
        unit: '',
      },
    ]
  } finally {
    // Both applications have quit by now, unless something failed on the way.
    for (const place of Object.values(places)) await place.clear()
    for (const { end } of Object.values(sides)) await end()
  }
}

/** By its row, as a person does. */
async function openOther(page: Page, name: string) {
  const row = windowOf(page).session(name)
  const shown = { selector: '[data-cell-id]', words: `Here is the ${name}.` }
  // The words tell the wanted conversation from the one that was open before, which has cells of
  // its own under the same selector.
  const ms = await pictureAfter(page, shown, () => row.click())
  await wait(400)
  return ms
}
