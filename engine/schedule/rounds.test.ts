/*
 * Tests how the rounds begin scheduled work, with a store on disk and the actual routines and
 * beginnings, but a stubbed catalog and a runner that does no more than end turns. Each test sets
 * the time, lets one or more Engines look, and reads tasks and routines back from the store. That
 * store, the folder and the time are what the Engines of a test share. An Engine also plans rounds
 * of its own on real timers, so each test stops those it has opened.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { pause, systemClock } from '#core/clock.ts'
import { openStore, type Store } from '#engine/store/store.ts'
import { endTurn, endTurns } from '#engine/threads/endings.ts'
import { newThread } from '#engine/threads/newThread.ts'
import { listThreads, loadThread, saveThread } from '#engine/threads/threads.ts'
import { createBeginnings } from './begin.ts'
import { allRoutines, latestTasks } from './kept.ts'
import { createRoutines, type NewRoutine } from './routines.ts'
import { createRounds } from './rounds.ts'

let folder: string
let store: Store
/**
 * One time for all Engines of a test. It stands still until the test moves it, however long the
 * test really takes.
 */
let now: number
const { TZ } = process.env
beforeEach(async () => {
  // Node takes up a change of TZ while it runs, so times without a zone are Berlin's: noon on 14
  // March is 11:00 UTC, noon on 11 April is 10:00 UTC.
  process.env.TZ = 'Europe/Berlin'
  // The rounds compare folders as real paths, and the temporary folder can lie behind a symbolic
  // link, as it does on macOS.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'ridavuz-schedule-')))
  store = await openStore({ folder: join(folder, 'runtime'), clock: systemClock })
})
afterEach(() => {
  store.stop()
  rmSync(folder, { recursive: true })
  // Assigning undefined would leave the text "undefined" in the environment, so a variable that
  // was not there has to be deleted.
  if (TZ === undefined) delete process.env.TZ
  else process.env.TZ = TZ
})

/**
 * Only the time of day is set by hand. Delays still run on real timers, so moving the time fires
 * nothing by itself.
 */
const clock = { ...systemClock, now: () => now }
/** Nobody wants to wait for those who wait. */
const hasty: typeof clock = { ...clock, after: (ms, act) => systemClock.after(ms / 50, act) }
/** By the clock on the wall. */
const at = (time: string) => {
  now = new Date(time).getTime()
}

/** An Engine of this folder, whose turns end at once, or never. */
function open({
  ends = true,
  hooks = undefined as object | undefined,
  workspace = folder,
  isTrusted = async () => true,
} = {}) {
  // The writes that end turns. The runner doesn't wait for them, so look has to.
  const ending: Promise<unknown>[] = []
  // With hooks, delays shrink to a fiftieth: the 2000 ms that a round waits for a slow beginning
  // become 40 ms, and a hook that hangs doesn't hold up the test.
  const needs = {
    ...{ store, clock: hooks ? hasty : clock, workspace: folder, isTrusted, log: () => {}, hooks },
    settings: { value: () => 'auto' },
    catalog: {
      forNewThreads: () => null,
      mindFor: async () => 'guide' as const,
      routeTo: async () => ({ refusal: '' }),
    },
    runner: {
      // With ends set to false nothing is written, and the turn stays running until a test ends it
      // through endTurns.
      start: ({ threadId, turnId }: { threadId: string; turnId: string }) =>
        ends &&
        void ending.push(
          store.write((sql) =>
            endTurn(sql, threadId, turnId, { status: 'completed', at: new Date(now).toISOString() }),
          ),
        ),
    },
  } as unknown as Parameters<typeof createBeginnings>[0] & Parameters<typeof createRoutines>[0]
  // Only the rounds get the other workspace. Routines and beginnings keep the test's folder, so an
  // Engine can be opened that doesn't work where its routines do.
  const rounds = createRounds({ ...needs, workspace, log: () => {}, beginnings: createBeginnings(needs) })
  const { prepare, add, edit, mayRun } = createRoutines(needs)
  return {
    ...{ stop: rounds.stop, mayRun },
    async make(given: Partial<NewRoutine>) {
      const routine = await prepare({ name: 'A', prompt: 'Look', rrule: 'FREQ=DAILY', folder, ...given })
      await store.write((sql) => add(sql, routine))
      return routine.id
    },
    // The null stands for no expected revision: the change applies whatever the routine's revision
    // is.
    async edit(id: string, given: Partial<NewRoutine>) {
      const change = await edit(id, null, () => given)
      await store.write(change)
    },
    // The first round begins what is due, which pushes the ends of its turns. Once these are
    // written, a second round can settle the tasks, so a run reads as completed when this returns.
    async look() {
      await rounds.now()
      await Promise.all(ending)
      // Notes what has ended.
      await rounds.now()
    },
  }
}

/**
 * Gives month, day and hour in the zone set at the time: 2026-03-20T08:00Z becomes "03-20 09:00"
 * in Berlin.
 */
const shown = (time: string) => {
  const date = new Date(time)
  const [day, hour] = [date.toLocaleDateString('en-CA').slice(5), date.toLocaleTimeString('en-GB').slice(0, 5)]
  return `${day} ${hour}`
}
const owed = () => store.read(allRoutines).map(({ name, owed }) => `${name} ${owed ? shown(owed.due_at) : '–'}`)

it('runs each time once, at its hour, through four weeks with the change to summer time, closed twice for days', async () => {
  const closed = [
    ['2026-03-17T12:00', '2026-03-20T12:00'],
    ['2026-04-01T12:00', '2026-04-04T12:00'],
  ] as const
  // A Saturday. The steps below are half an hour, so 02:30 and 09:00 are both met exactly and
  // nothing is late while the Engines are open.
  at('2026-03-14T12:00')
  let engines = [open(), open()]
  await engines[0]!.make({ name: 'Day', rrule: 'FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR;BYHOUR=9;BYMINUTE=0' })
  await engines[0]!.make({ name: 'Night', rrule: 'FREQ=DAILY;BYHOUR=2;BYMINUTE=30' })
  const missed: string[][] = []
  const end = new Date('2026-04-11T12:00').getTime()
  while (now < end) {
    now += 30 * 60_000
    const pause = closed.find(([from]) => now === new Date(from).getTime())
    if (pause) {
      // A restart: the new Engines find only what the store holds. Of the times that passed
      // meanwhile only the newest is kept as owed: for Day, closed from Tuesday to Friday noon,
      // that is Friday's 09:00, not Wednesday's or Thursday's.
      for (const engine of engines) engine.stop()
      at(pause[1])
      engines = [open(), open()]
    }
    // Both Engines look at the same moment at the same store, so a time that both of them began
    // would show up twice below.
    await Promise.all(engines.map((engine) => engine.look()))
    if (pause) missed.push(owed())
  }
  for (const engine of engines) engine.stop()
  expect(missed).toEqual([
    ['Day 03-20 09:00', 'Night 03-20 02:30'],
    ['Day 04-03 09:00', 'Night 04-04 02:30'],
  ])
  // Newest first as read, hence the reverse. There are 37 runs, 22 of Night and 15 of Day, well
  // within the 100 asked for.
  const runs = store.read((sql) => latestTasks(sql, undefined, 100)).reverse()
  expect(new Set(runs.map(({ status }) => status))).toEqual(new Set(['completed']))
  const of = (name: string) => runs.filter((run) => run.name === name).map(({ due }) => shown(due))
  const days = (from: number, to: number, month: string, hour: string) =>
    Array.from({ length: to - from + 1 }, (_, n) => `${month}-${String(from + n).padStart(2, '0')} ${hour}`)
  // A date alone is read as midnight UTC. In Berlin that is 01:00 or 02:00 of the same day, so
  // getDay gives the right weekday.
  const isWorkday = (day: string) => ![0, 6].includes(new Date(`2026-${day.slice(0, 5)}`).getDay())
  expect(of('Night')).toEqual([
    ...days(15, 17, '03', '02:30'),
    ...days(21, 28, '03', '02:30'),
    '03-29 03:30',
    ...days(30, 31, '03', '02:30'),
    ...days(1, 1, '04', '02:30'),
    ...days(5, 11, '04', '02:30'),
  ])
  // Weekends are still in these lists; the filter below takes them out. 18 to 20 March and 2 to 4
  // April are left out, as what is owed doesn't begin by itself.
  const openDays = [...days(15, 17, '03', '09:00'), ...days(21, 31, '03', '09:00'), ...days(1, 1, '04', '09:00')]
  expect(of('Day')).toEqual([...openDays, ...days(5, 11, '04', '09:00')].filter(isWorkday))
})

/**
 * Looks at most three hours apart, which don't count as sleep. Without them the next look comes 19
 * hours and 55 minutes after the last, which does.
 */
const night = ['02T15:00', '02T18:00', '02T21:00', '03T00:00', '03T03:00', '03T06:00']

it.each([
  ['nothing that could have begun the day before', night, '2026-03-02T12:05', 'E 03-02 12:05'],
  ['what has waited for its turn all night', night, '2026-03-03T08:00', 'E –'],
  ['nothing that waited when the computer fell asleep', [], '2026-03-03T08:00', 'E 03-02 12:05'],
])('begins %s', async (_, awake, ended, last) => {
  at('2026-03-02T12:00')
  // No turn ends by itself, so the four that begin first keep E waiting in the queue.
  const engine = open({ ends: false })
  for (const name of ['A', 'B', 'C', 'D', 'E']) await engine.make({ name, rrule: 'FREQ=ONCE;AT=2026-03-02T12:05' })
  at('2026-03-02T12:05')
  await engine.look()
  // E has been noted in time and is queued, so nothing is owed yet. Only the look next morning
  // decides whether it still begins or goes back to the person.
  expect(owed()).toEqual(['A –', 'B –', 'C –', 'D –', 'E –'])
  for (const time of awake) {
    at(`2026-03-${time}`)
    await engine.look()
  }
  // That of the four others.
  await store.write((sql) => endTurns(sql, null, { status: 'failed', at: new Date(ended).toISOString() }))
  at('2026-03-03T08:00')
  await engine.look()
  engine.stop()
  expect(owed()).toEqual(['A –', 'B –', 'C –', 'D –', last])
})

it('counts only the newest time of what waits behind an answer', async () => {
  at('2026-03-02T08:00')
  const engine = open({ ends: false })
  const session = newThread({ title: 'Notes', workspace: folder }, new Date(now).toISOString())
  await store.write((sql) => saveThread(sql, session))
  // A begins first and never ends, so B, which goes to the same session, can only queue behind it.
  await engine.make({ name: 'A', rrule: 'FREQ=ONCE;AT=2026-03-02T08:05', destination_thread_id: session.id })
  await engine.make({ name: 'B', rrule: 'FREQ=DAILY;BYHOUR=9;BYMINUTE=0', destination_thread_id: session.id })
  const runs = () => store.read((sql) => latestTasks(sql, undefined, 9)).map((run) => `${run.status} ${shown(run.due)}`)
  for (const time of ['02T08:05', '02T09:00', '03T09:00']) {
    at(`2026-03-${time}`)
    await engine.look()
  }
  // One task for B, not two: when 3 March fell due, the task queued for 2 March was moved to the
  // new time.
  expect(runs()).toEqual(['queued 03-03 09:00', 'running 03-02 08:05'])
  engine.stop()
  at('2026-03-05T12:00')
  const again = open()
  await again.look()
  again.stop()
  // At noon on 5 March the newest time of B is 09:00, three hours past and so beyond the two
  // minutes allowed. The queued task is canceled, and 5 March is owed in place of 3 and 4 March.
  expect([runs()[0], owed()]).toEqual(['canceled 03-03 09:00', ['A –', 'B 03-05 09:00']])
})

it('waits as long as the person does with an answer in its session, and hands that to no agent program', async () => {
  at('2026-03-02T12:00')
  const busy = open({ ends: false })
  const session = newThread({ title: 'Notes', workspace: folder }, new Date(now).toISOString())
  await store.write((sql) => saveThread(sql, session))
  await busy.make({ name: 'A', rrule: 'FREQ=ONCE;AT=2026-03-02T12:05', destination_thread_id: session.id })
  await busy.make({ name: 'B', rrule: 'FREQ=ONCE;AT=2026-03-02T12:06', destination_thread_id: session.id })
  // B is still queued after almost six hours. Waiting for an answer in its own session doesn't
  // make it owed, unlike waiting for room among other runs.
  for (const time of ['12:05', '12:06', '15:00', '18:00']) {
    at(`2026-03-02T${time}`)
    await busy.look()
  }
  busy.stop()
  const runs = () => store.read((sql) => latestTasks(sql, undefined, 9)).map(({ name, status }) => `${name} ${status}`)
  expect(runs()).toEqual(['B queued', 'A running'])
  // The thread is loaded after its turn has ended, within the same write, so the spread keeps
  // whatever that has changed in it.
  await store.write((sql) => {
    endTurns(sql, null, { status: 'failed', at: new Date(now).toISOString() })
    // Its specialist has got another brain meanwhile.
    saveThread(sql, {
      ...loadThread(sql, session.id)!,
      executor: { kind: 'acp', agent_id: 'other', agent_name: 'Other', transport: 'acp' },
    })
  })
  const engine = open()
  await engine.look()
  engine.stop()
  // B gets its turn once the session is free, but fails because an agent program now answers
  // there. It is not owed either: it was tried.
  expect([runs(), owed()]).toEqual([
    ['B failed', 'A failed'],
    ['A –', 'B –'],
  ])
})

it('tells a run what is new since the last one that came to its end', async () => {
  at('2026-03-02T08:00')
  const ends = open()
  await ends.make({ rrule: 'FREQ=DAILY;BYHOUR=9;BYMINUTE=0' })
  at('2026-03-02T09:00')
  await ends.look()
  ends.stop()
  const fails = open({ ends: false })
  at('2026-03-03T09:00')
  await fails.look()
  fails.stop()
  // The run of 3 March fails while no Engine is open, so the next one finds it ended.
  await store.write((sql) => endTurns(sql, null, { status: 'failed', at: new Date(now).toISOString() }))
  const again = open()
  at('2026-03-04T09:00')
  await again.look()
  again.stop()
  const runs = store.read((sql) => latestTasks(sql, undefined, 9)).reverse()
  // The first run has none before it. The third names 2 March again, since the failed run of 3
  // March doesn't count.
  expect(runs.map(({ last_done_at: last }) => last && shown(last))).toEqual([undefined, '03-02 09:00', '03-02 09:00'])
})

it('pauses a routine that has no time left, and lets one follow the computer to another zone', async () => {
  at('2026-03-01T12:00')
  const engine = open()
  await engine.make({ name: 'Once', rrule: 'FREQ=ONCE;AT=2026-03-02T12:05' })
  await engine.make({ name: 'Daily', rrule: 'FREQ=DAILY;BYHOUR=9;BYMINUTE=0' })
  at('2026-03-02T12:05')
  await engine.look()
  engine.stop()
  // 12:05 in Berlin is 06:05 in New York. The new Engine sees that Daily was timed for another
  // zone and times it anew: 09:00 there is still to come that day, at 14:00 UTC.
  process.env.TZ = 'America/New_York'
  const there = open()
  await there.look()
  there.stop()
  expect(store.read(allRoutines)).toMatchObject([
    { name: 'Once', status: 'paused' },
    { name: 'Daily', status: 'active', next_run_at: '2026-03-02T14:00:00.000Z' },
  ])
  // Daily has no thread: at 12:05 its 09:00 was more than two minutes past, so it became owed and
  // did not begin.
  expect(store.read((sql) => listThreads(sql, { limit: 9 }, '9')).map(({ title, origin }) => [title, origin])).toEqual([
    ['Once', { kind: 'automation' }],
  ])
})

it('does what it is told by the time that it begins, and notes what falls due while a hook thinks', async () => {
  at('2026-03-02T12:00')
  const asked: string[] = []
  // Does nothing until the hook is asked about "Delete it"; from then on it lets that hook answer.
  let answer = (_: null) => {}
  const admit = ({ prompt }: { prompt: string }) => {
    asked.push(prompt)
    if (prompt === 'Broken') throw new Error('This hook can’t be read.')
    return prompt === 'Delete it' ? new Promise<null>((done) => (answer = done)) : null
  }
  const engine = open({ hooks: { admit: async (about: { prompt: string }) => admit(about) } })
  const first = await engine.make({ name: 'A', prompt: 'Delete it', rrule: 'FREQ=ONCE;AT=2026-03-02T12:05' })
  await engine.make({ name: 'B', prompt: 'Broken', rrule: 'FREQ=ONCE;AT=2026-03-02T12:06' })
  await engine.make({ name: 'C', rrule: 'FREQ=ONCE;AT=2026-03-02T12:07' })
  // The hook hangs on A from the first look on. B and C are noted at their own minute all the
  // same, which is why they can begin at 12:30 without being late.
  for (const time of ['12:05', '12:06', '12:07']) {
    at(`2026-03-02T${time}`)
    await engine.look()
  }
  await engine.edit(first, { prompt: 'Keep it' })
  at('2026-03-02T12:30')
  answer(null)
  const runs = () => store.read((sql) => latestTasks(sql, undefined, 9)).map(({ name, status }) => `${name} ${status}`)
  // The beginnings go on in the background after a look has given up waiting, so this looks again
  // until all three have ended.
  await vi.waitFor(async () => {
    await engine.look()
    expect(runs()).toEqual(['C completed', 'B failed', 'A completed'])
  })
  engine.stop()
  // The hook hears of A twice, since the prompt it first agreed to is no longer the one that would
  // run. That B's hook throws fails B alone, and C still begins.
  expect([owed(), asked]).toEqual([
    ['A –', 'B –', 'C –'],
    ['Delete it', 'Keep it', 'Broken', 'Look'],
  ])
  const threads = store.read((sql) => listThreads(sql, { limit: 9 }, '9'))
  expect(threads.find(({ title }) => title === 'A')).toMatchObject({ preview: 'Keep it' })
})

it('runs nowhere once the person has taken their trust back, be it while a hook thinks', async () => {
  at('2026-03-02T12:00')
  let isTrusted = true
  // Trust goes only when the hook is called. A check made solely before the hook would let this
  // run through.
  const admit = async () => {
    isTrusted = false
    return null
  }
  const engine = open({ hooks: { admit }, isTrusted: async () => isTrusted })
  const id = await engine.make({ rrule: 'FREQ=DAILY;BYHOUR=12;BYMINUTE=5' })
  await engine.mayRun(id)
  at('2026-03-02T12:05')
  await vi.waitFor(async () => {
    await engine.look()
    expect(store.read((sql) => latestTasks(sql, id, 9))).toMatchObject([{ status: 'failed' }])
  })
  engine.stop()
  await expect(engine.mayRun(id)).rejects.toThrow('trust this folder')
})

it('lets one Engine alone get ready what is due in a folder that none has open', async () => {
  at('2026-03-02T12:00')
  // A real 100 ms, longer than the 40 ms a look waits here, so the other Engines look while the
  // hook is still thinking.
  const admit = vi.fn(() => pause(systemClock, 100).then(() => null))
  const engines = [1, 2, 3].map(() => open({ hooks: { admit }, workspace: '/' }))
  await engines[0]!.make({ rrule: 'FREQ=ONCE;AT=2026-03-02T12:05' })
  at('2026-03-02T12:05')
  await engines[0]!.look()
  // None of the three works in this folder, and the task has been queued for 0 ms of the 5000 that
  // are left to an Engine that does.
  expect(admit).not.toHaveBeenCalled()
  // After six seconds any of them may take it. The one that does stamps the task with the present
  // time, so to the others it looks freshly queued, and this time stands still until the end.
  at('2026-03-02T12:05:06')
  await vi.waitFor(async () => {
    await Promise.all(engines.map((engine) => engine.look()))
    expect(store.read((sql) => latestTasks(sql, undefined, 9))).toMatchObject([{ status: 'completed' }])
  })
  for (const engine of engines) engine.stop()
  expect(admit).toHaveBeenCalledTimes(1)
})

it('runs nothing twice, and leaves nothing out, when the clock is set back by an hour', async () => {
  at('2026-03-02T08:20')
  const engine = open()
  await engine.make({ name: 'Nine', rrule: 'FREQ=DAILY;BYHOUR=9;BYMINUTE=0' })
  await engine.make({ name: 'Half', rrule: 'FREQ=HOURLY;BYMINUTE=30' })
  const first = ['02T08:30', '02T09:00', '02T09:10']
  // From 09:10 back to 08:10 both routines are timed anew, to 08:30 and 09:00 of the same day.
  // These fall due a second time but add no second run, while 09:30, which had not come yet, still
  // does.
  for (const time of [...first, '02T08:10', '02T08:30', '02T09:00', '02T09:30', '03T08:30', '03T09:00']) {
    at(`2026-03-${time}`)
    await engine.look()
  }
  engine.stop()
  const runs = store.read((sql) => latestTasks(sql, undefined, 9)).reverse()
  expect(runs.map(({ name, due }) => `${name} ${shown(due)}`)).toEqual([
    ...['Half 03-02 08:30', 'Nine 03-02 09:00', 'Half 03-02 09:30', 'Half 03-03 08:30', 'Nine 03-03 09:00'],
  ])
})
