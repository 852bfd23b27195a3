/*
 * Runs scheduled automations against a clock that the tests move by hand, and compares what ran
 * with what was due. The first test takes two routines through four weeks with closed stretches, a
 * change to summer time and a short sleep, stepping from one due time to the next. The second lets
 * forty fall due at one moment among eight Engines and kills three that are at work. In both, the
 * clock's environment must be in place before an application or Engine starts, since that is how
 * they come to follow it.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Automation, AutomationRun, MissedRun } from '#core/engine/automations.ts'
import { createMovableTime } from '#engine/testing/time.ts'
import { engineAfterLines, startEngine } from '../helpers/engine.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { pointer } from '../helpers/hands.ts'
import { until } from '../helpers/processes.ts'
import { windowOf } from '../helpers/window.ts'
import { choose, openProject } from '../stories/steps.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'

const rights = { allow_shell: false, trust_mode: false, auto_approve: false }

/** The same moment, as a clock in Berlin shows it. */
const inBerlin = (at: string | null | undefined) =>
  new Date(at!).toLocaleString('sv', { timeZone: 'Europe/Berlin' }).slice(5, 16)

test('two routines keep their hours for four weeks, whatever is closed or asleep', { timeout: 240_000 }, async () => {
  const place = placeForTest()
  const time = createMovableTime(place.root)
  // Used again after each closing. The Engine gets the movable clock through NODE_OPTIONS, and TZ
  // makes the hours in the rules Berlin's, whatever zone the machine is in.
  const start = async () => {
    const application = await startForTest(place, {
      environment: {
        ...engineAfterLines(place, `export NODE_OPTIONS='${time.environment.NODE_OPTIONS}'`),
        TZ: 'Europe/Berlin',
      },
    })
    return { application, engine: await application.engine() }
  }
  time.set('2025-03-15T12:00+01:00')
  let { application, engine } = await start()
  // No window shows this one.
  const elsewhere = join(place.root, 'elsewhere')
  mkdirSync(elsewhere)
  // The thread comes first because the automation names it as its destination. Each routine thus
  // keeps to one thread, in the folder it was given.
  const make = async (name: string, folder: string, rrule: string) => {
    const thread = await engine.begin(folder)
    await engine.request('PATCH', `/v1/threads/${thread}`, { title: name })
    const given = { name, prompt: 'list', rrule, destination_thread_id: thread, ...rights }
    return (await engine.request<Automation>('POST', '/v1/automations', given)).id
  }
  const day = await make('Day', place.folder, 'FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR;BYHOUR=9;BYMINUTE=0')
  const night = await make('Night', elsewhere, 'FREQ=DAILY;BYHOUR=2;BYMINUTE=30')
  const routines = () => engine.request<Automation[]>('GET', '/v1/automations')
  // One line for each routine that is owed a run. inBerlin cuts "2025-03-21 02:30:00" down to
  // "03-21 02:30".
  const missed = async () =>
    (await engine.request<MissedRun[]>('GET', '/v1/automations/missed')).map(
      ({ name, owed }) => `${name} ${inBerlin(owed?.due_at)}`,
    )

  /** From one due time to the next. */
  async function live(end: string) {
    // Takes whichever routine is due soonest, moves the clock there and waits for its run before
    // looking again. From Saturday 15 March to noon on the 18th that gives Night on the 16th,
    // Night and Day on the 17th and again on the 18th. Night on the 19th lies past the end, so the
    // loop stops.
    for (;;) {
      const [next] = (await routines()).sort((a, b) => (a.next_run_at! < b.next_run_at! ? -1 : 1))
      const due = Date.parse(next!.next_run_at!)
      if (due > Date.parse(end)) break
      // Where no Engine has its folder open, another one begins it a little later.
      for (const at of [due, due + 6000]) {
        time.set(at)
        // Who changes anything makes the Engine look at once.
        await engine.request('PATCH', `/v1/automations/${day}`, {})
      }
      // Compares with the due time read before the clock moved, so the completed run of the day
      // before can't be taken for this one.
      await until(`${next!.name} has run`, async () => {
        const run = (await routines()).find(({ id }) => id === next!.id)!.latest_run
        return run?.scheduled_for === next!.next_run_at && run?.status === 'completed'
      })
    }
    time.set(end)
  }
  // The clock moves only once the application has quit, so nobody is there when the hours pass.
  // Both variables are then set anew, because the helpers above reach the Engine through them. In
  // here, until is the date and not the imported function.
  async function stayClosed(until: string) {
    expect(await application.quit()).toBe(0)
    time.set(until)
    ;({ application, engine } = await start())
    await application.page.getByText('2 automations didn’t run', { exact: true }).waitFor()
  }

  await live('2025-03-18T12:00+01:00')
  await stayClosed('2025-03-21T12:00+01:00')
  // Three nights and three weekdays went by, yet each routine is owed one run, the latest.
  expect(await missed()).toEqual(['Day 03-21 09:00', 'Night 03-21 02:30'])
  await live('2025-04-02T12:00+02:00')
  await stayClosed('2025-04-05T12:00+02:00')
  // 5 April is a Saturday, so the last that Day missed is Friday's, while Night missed one that
  // same morning.
  expect(await missed()).toEqual(['Day 04-04 09:00', 'Night 04-05 02:30'])
  // Ends on a Monday between Night's hour and Day's, so that Day's 09:00 is the next to come.
  await live('2025-04-07T06:00+02:00')

  // Five minutes of sleep over its hour. Two windows ask what is to become of that, and both answer.
  const here = windowOf(application.page)
  await here.ready()
  const there = windowOf(await application.openWindow(here.page))
  await openProject(pointer, application, there)
  const both = [here.page, there.page]
  for (const page of both) await choose(page, 'Control+K', 'automations', 'Open automations')
  const asleep = [application.pid, engine.pid]
  // Both processes stand still while the clock jumps past 09:00 and wake at 09:05, as after a
  // computer's sleep. Moving the clock before the stop would let the Engine begin the run on time.
  for (const pid of asleep) process.kill(pid, 'SIGSTOP')
  time.set('2025-04-07T09:05+02:00')
  for (const pid of asleep) process.kill(pid, 'SIGCONT')
  // Both buttons are in hand before either is pressed, and the clicks go straight to the elements.
  // Otherwise the first answer could take the button away from the second window.
  const ways = await Promise.all(both.map((page) => page.getByRole('button', { name: 'Run now: Day' }).elementHandle()))
  await Promise.all(ways.map((way) => way!.evaluate((button) => (button as HTMLElement).click())))
  await until('it has run', async () => {
    // The run counts for the moment it was asked for, 09:05, not for the hour that was slept
    // through.
    const run = (await routines()).find(({ id }) => id === day)!.latest_run
    return inBerlin(run?.scheduled_for) === '04-07 09:05' && run!.status === 'completed'
  })
  await live('2025-04-12T12:00+02:00')

  // The runs come newest first, so they are turned round to read like a calendar.
  const runs = async (id: string) => {
    const all = await engine.request<AutomationRun[]>('GET', `/v1/automations/${id}/runs?limit=100`)
    return all.map(({ scheduled_for: due }) => inBerlin(due)).reverse()
  }
  // Both ends are included: days('03', 16, 18, '02:30') gives 03-16, 03-17 and 03-18, each at
  // 02:30.
  const days = (month: string, from: number, to: number, hour: string) =>
    Array.from({ length: to - from + 1 }, (_, n) => `${month}-${`${from + n}`.padStart(2, '0')} ${hour}`)
  // On 30 March clocks in Berlin go from 02:00 straight to 03:00, so there is no 02:30 and that
  // night's run comes at 03:30. The gaps, 19 to 21 March and 3 to 5 April, are when the
  // application was closed: what was missed isn't run afterwards.
  expect(await runs(night)).toEqual([
    ...days('03', 16, 18, '02:30'),
    ...days('03', 22, 29, '02:30'),
    '03-30 03:30',
    '03-31 02:30',
    ...days('04', 1, 2, '02:30'),
    ...days('04', 6, 12, '02:30'),
  ])
  // Weekends are left out besides the closed days. A single entry for 7 April shows that the
  // answers from two windows made one run.
  expect(await runs(day)).toEqual([
    ...days('03', 17, 18, '09:00'),
    ...days('03', 24, 28, '09:00'),
    '03-31 09:00',
    ...days('04', 1, 2, '09:00'),
    '04-07 09:05',
    ...days('04', 8, 11, '09:00'),
  ])
})

test('of forty that are due together each runs once, four at a time, though three of eight Engines are killed', {
  timeout: 240_000,
}, async () => {
  const place = placeForTest()
  const service = await startModelService()
  onTestFinished(service.end)
  const time = createMovableTime(place.root)
  // Put into the shared environment before anything starts, so that the application's Engine and
  // the seven others follow the same clock.
  Object.assign(place.environment, time.environment)
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
  const application = await startForTest(place)
  const { page, trust } = windowOf(application.page)
  await trust()
  const engine = await application.engine()
  const others = await Promise.all(Array.from({ length: 7 }, () => startEngine(place, place.folder)))

  // One rule for all forty, due once, an hour from now. That leaves time to create them all before
  // the clock is moved there.
  const rrule = `FREQ=ONCE;AT=${new Date(time.now() + 3_600_000).toISOString()}`
  const names = Array.from({ length: 40 }, (_, n) => `Number ${n}`)
  for (const name of names) {
    await engine.request('POST', '/v1/automations', { name, prompt: 'play\nwait 800\nsay Done.', rrule, ...rights })
  }
  time.set(time.now() + 3_600_000)
  // Goes round the seven extra Engines until three have been killed with a thread running. The
  // application's own Engine isn't among them, so it is there to answer afterwards. A killed one
  // leaves the list, as it can't be asked again.
  for (let killed = 0; killed < 3; ) {
    for (const other of others) {
      const isAtWork = (await other.request<unknown[]>('GET', '/v1/threads/running')).length > 0
      if (!isAtWork || killed === 3) continue
      process.kill(other.pid, 'SIGKILL')
      others.splice(others.indexOf(other), 1)
      killed++
    }
  }
  const ended = await until(
    'all have ended',
    async () => {
      const runs = (await engine.request<Automation[]>('GET', '/v1/automations')).map(({ latest_run: run }) => run!)
      // An automation whose run hasn't been recorded yet has no latest_run, which counts as not
      // ended.
      return runs.every((run) => run && !['queued', 'running'].includes(run.status)) ? runs : null
    },
    120_000,
  )
  const failed = ended.filter(({ status }) => status === 'failed')
  // At least one run must have been cut off, or the kills would have proved nothing. All the
  // others must be completed, with no third way to end.
  expect(failed.length).toBeGreaterThan(0)
  expect(ended.filter(({ status }) => status === 'completed').length).toBe(40 - failed.length)
  const threads = await engine.threads()
  // One thread for each name: a run that another Engine had taken up a second time would show as
  // an extra title.
  expect(threads.map(({ title }) => title).sort()).toEqual(names.sort())
  const turns = await Promise.all(threads.map(async ({ id }) => (await engine.thread(id)).turns[0]!))
  // For each turn, counts those under way at the moment it starts, itself included. The number
  // under way rises only when one starts, so the largest count is the true peak. A turn that ends
  // at that very moment is not counted.
  const together = turns.map(
    ({ started_at: at }) => turns.filter((one) => one.started_at! <= at! && one.ended_at! > at!).length,
  )
  expect(Math.max(...together)).toBeLessThanOrEqual(4)

  await choose(page, 'Control+K', 'automations', 'Open automations')
  const cut = page.locator(`[data-routine="${failed[0]!.automation_id}"]`)
  await cut.getByText('Ridavuz was closed before this was done.').waitFor()
  await pointer.press(cut.getByRole('button', { name: 'Try again' }))
  await cut.getByText('Done').waitFor()
})
