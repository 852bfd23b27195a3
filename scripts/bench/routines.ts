/** What a thousand routines cost while none is due, beside an application that has none, and how soon a run begins. */
import { setTimeout as wait } from 'node:timers/promises'
import type { Automation } from '#core/engine/automations.ts'
import { startApplication } from '#tests/helpers/application.ts'
import type { Engine } from '#tests/helpers/engine.ts'
import { makePlace } from '#tests/helpers/place.ts'
import { until } from '#tests/helpers/processes.ts'
import { windowOf } from '#tests/helpers/window.ts'
import { type Figure, median, settleMs } from './figure.ts'
import { busyMs, installCounter } from './idle.ts'

/**
 * Runs two applications side by side, gives one of them 1,000 daily routines, and compares their
 * requests and processor time over the same three minutes. `sitDown` makes each side and hands out
 * running totals, so a minute's figure is the difference of two reads. The browsers are let go
 * before the counting starts, after which the Engine and the process ids are all that is used.
 * Nine routines that run once come last, so that they do not disturb the minutes at rest.
 */
const minuteMs = 60_000
const hourMs = 60 * minuteMs

export async function measureRoutines(): Promise<Figure[]> {
  const [bare, full] = [await sitDown(), await sitDown()]
  try {
    // None comes due while we look.
    const hour = new Date(Date.now() + 6 * hourMs).getHours()
    // The remainder spreads them over the whole hour: minutes 0 to 39 get 17 routines each and 40
    // to 59 get 16.
    for (let n = 0; n < 1000; n++) await make(full.engine, `FREQ=DAILY;BYHOUR=${hour};BYMINUTE=${n % 60}`)
    await Promise.all([bare.letGo(), full.letGo()])
    await wait(settleMs)

    const minutes: { requests: number; busy: number }[] = []
    // Each minute starts half a second past a full one: at 200 ms the wait is 1,300, at 900 ms it
    // is 600, and both end at 500.
    for (let round = 0; round < 3; round++) {
      // Questions come on the full second: a minute that began on one would count it twice.
      await wait(1500 - (Date.now() % 1000))
      const before = [bare.read(), full.read()] as const
      await wait(minuteMs)
      // `at` pairs each side's new totals with its own earlier ones, in the order bare, full.
      const [less, more] = [bare.read(), full.read()].map(({ requests, busy }, at) => ({
        requests: requests - before[at]!.requests,
        busy: busy - before[at]!.busy,
      })) as [{ requests: number; busy: number }, { requests: number; busy: number }]
      // Requests are subtracted and busy time is divided: 30 beside 30 requests give 0, and 1,200
      // beside 1,000 ms give 1.2.
      minutes.push({ requests: more.requests - less.requests, busy: more.busy / less.busy })
    }
    const delays: number[] = []
    // Each run has begun before the next routine is made. The median is the fifth of the nine
    // delays.
    for (let n = 0; n < 9; n++) delays.push(await delayOfRun(full.engine))
    return [
      {
        ...{ what: '1,000 routines: more requests a minute at rest', most: 0, unit: '' },
        value: median(minutes.map(({ requests }) => requests)),
      },
      {
        ...{ what: '… host and Engines, times as busy', most: 1.3, unit: '×' },
        value: median(minutes.map(({ busy }) => busy)),
      },
      { what: '… a run begins after its time by', value: median(delays), most: 2000, unit: 'ms' },
    ]
  } finally {
    for (const { end } of [bare, full]) await end()
  }
}

async function sitDown() {
  const place = makePlace()
  const counter = installCounter(place)
  // On a display of its own: a window that lies behind another one rests.
  const application = await startApplication(place, { environment: counter.environment })
  await windowOf(application.page).trust()
  const engine = await application.engine()
  return {
    engine,
    /** As a debugger, we would keep the browser awake. */
    letGo: () => application.context.browser()!.close(),
    // Both values come from outside the browser, so they can still be read after `letGo`. The busy
    // time adds up the application's process and its Engine's.
    read: () => ({
      requests: counter.count('request'),
      busy: [application.pid, engine.pid].reduce((sum, pid) => sum + busyMs(pid), 0),
    }),
    async end() {
      await application.quit()
      await place.clear()
    },
  }
}

const make = (engine: Engine, rrule: string) =>
  engine.request<Automation>('POST', '/v1/automations', {
    ...{ name: 'Brief', prompt: 'list', rrule },
    ...{ allow_shell: false, trust_mode: false, auto_approve: false },
  })

async function delayOfRun(engine: Engine): Promise<number> {
  // Three to four seconds ahead leave time to save the routine. The random part puts the due time
  // anywhere within a second, so the delay does not depend on one fixed moment of it.
  const due = Date.now() + 3000 + Math.random() * 1000
  const { id } = await make(engine, `FREQ=ONCE;AT=${new Date(due).toISOString()}`)
  // There is no thread id until the run exists, and `until` goes on asking meanwhile.
  const thread = await until('the run has begun', async () => {
    const { latest_run: run } = await engine.request<Automation>('GET', `/v1/automations/${id}`)
    return run?.thread_id
  })
  const [turn] = (await engine.thread(thread)).turns
  // Uses the time noted on the turn and not the moment when we learned of it, so the pauses
  // between the questions above do not add to the delay.
  return Date.parse(turn!.created_at) - due
}
