/*
 * Drives running engines through their requests, with a clock that the tests can move. Each test
 * gets new engines and a new clock, makes routines or triggers, sets the time to when they are due
 * and waits until the answers show the expected state. Runs go on by themselves after a request is
 * answered, so their outcome is polled for and not read once. Some tests use two engines at once
 * or start another after the first has stopped, to show that what is kept holds across them.
 */
import { mkdirSync, realpathSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Automation, AutomationRun, EngineTask, MissedRun, Trigger } from '#core/engine/automations.ts'
import { createEngines, type TestEngine } from '#engine/testing/engines.ts'
import { createMovableTime } from '#engine/testing/time.ts'

let engines: Awaited<ReturnType<typeof createEngines>>
let time: ReturnType<typeof createMovableTime>
beforeEach(async () => {
  engines = await createEngines()
  // The clock needs the folder of the engines, so they have to be there first.
  time = createMovableTime(engines.folder)
})
afterEach(() => engines.end())

const start = () => engines.start(time.environment)
const rights = { allow_shell: false, trust_mode: false, auto_approve: false }
/**
 * `given` comes last, so a test can override the rights as well as the name, prompt and rule.
 */
const make = async (engine: TestEngine, given: object) =>
  engine.ask<Automation>('POST', '/v1/automations', {
    ...{ name: 'Brief', prompt: 'say done', rrule: 'FREQ=DAILY;BYHOUR=9;BYMINUTE=0' },
    ...rights,
    ...given,
  })
const all = async (engine: TestEngine) => (await engine.ask<Automation[]>('GET', '/v1/automations')).body
const runsOf = async (engine: TestEngine, id: string) =>
  (await engine.ask<AutomationRun[]>('GET', `/v1/automations/${id}/runs?limit=20`)).body
/** How its newest run stands, once that is so. */
const latest = (engine: TestEngine, wanted: Partial<AutomationRun>, at = 0) =>
  vi.waitFor(
    async () => {
      // `at` is the place in the list of routines. As long as there is no such routine or run this
      // is undefined, the match fails, and `waitFor` tries again.
      const run = (await all(engine))[at]?.latest_run
      expect(run).toMatchObject(wanted)
      return run!
    },
    { timeout: 30_000, interval: 50 },
  )
const patience = { timeout: 60_000, interval: 100 }
/**
 * Counts from the movable clock, so that setting it an hour ahead hits the due moment exactly.
 */
const inAnHour = () => `FREQ=ONCE;AT=${new Date(time.now() + 3_600_000).toISOString()}`

it('runs in a folder that no window shows', async () => {
  const elsewhere = join(engines.folder, 'elsewhere')
  mkdirSync(elsewhere)
  const engine = await start()
  await make(engine, { rrule: inAnHour(), cwds: [elsewhere] })
  time.set(time.now() + 3_600_000)
  const { thread_id } = await latest(engine, { status: 'completed' })
  // The workspace is compared by its real path, since a temporary folder can be reached through a
  // link.
  expect((await engine.snapshot(thread_id!)).thread).toMatchObject({
    workspace: realpathSync(elsewhere),
    title: 'Brief',
  })
})

it('leaves what it has slept through for the person, who settles it once though two windows ask', async () => {
  const both = await Promise.all([start(), start()])
  const [one, two] = both
  const { id } = (await make(one, { rrule: inAnHour() })).body
  // Both processes are frozen while the time moves. Otherwise one of them could begin the run at
  // the moment it is due, and nothing would be missed.
  for (const { process } of both) process.kill('SIGSTOP')
  // Five minutes past the due time is late enough to be left for the person. In the test above,
  // where the clock stops at the due time itself, the run begins unasked.
  time.set(time.now() + 3_600_000 + 300_000)
  for (const { process } of both) process.kill('SIGCONT')
  const missed = async () => (await one.ask<MissedRun[]>('GET', '/v1/automations/missed')).body
  await vi.waitFor(async () => expect(await missed()).toMatchObject([{ automation_id: id, name: 'Brief' }]), patience)
  // A missed time is no run until somebody settles it.
  expect(await runsOf(one, id)).toEqual([])
  const settle = (engine: TestEngine) => engine.ask('POST', `/v1/automations/${id}/missed/run`)
  const answers = await Promise.all([settle(one), settle(two)])
  // Either engine may be the first, so the answers are sorted before they are compared.
  expect(answers.map(({ status }) => status).sort()).toEqual([200, 422])
  await latest(two, { status: 'completed' })
  expect([await missed(), (await runsOf(two, id)).length]).toEqual([[], 1])
  // Once settled nothing is owed any more, so skipping is refused just as a second run would be.
  expect((await two.ask('POST', `/v1/automations/${id}/missed/skip`)).status).toBe(422)
})

it('asks for everything though its conversation may do all, waits for the answer, and holds nobody up', async () => {
  const engine = await start()
  const thread = await engine.createThread({ permission_posture: 'full_access' })
  // The edit is what needs an answer here, although the conversation has full access.
  const waiting = { prompt: 'edit notes.md\nsay done', destination_thread_id: thread }
  const { id } = (await make(engine, waiting)).body
  const version = async () => (await engine.ask('GET', '/v1/runtime/info')).body.schedule
  const before = await version()
  const run = (routine: string) => engine.ask<AutomationRun>('POST', `/v1/automations/${routine}/run`)
  expect((await run(id)).status).toBe(200)
  const asked = await latest(engine, { status: 'running', needs_person: true, thread_id: thread })
  // The version has to change when a run starts to wait. Only the difference counts, not the
  // value.
  expect(await version()).not.toBe(before)
  // A run that waits for an answer is still unfinished, so the routine can't begin another.
  expect(await run(id)).toMatchObject({
    status: 422,
    body: { error: { message: 'This automation is at work already.' } },
  })
  // Together with the first one, five runs now wait for a person. The sixth routine, at place 5,
  // must complete all the same.
  for (const n of [1, 2, 3, 4]) await run((await make(engine, { prompt: 'edit notes.md', name: `Waits ${n}` })).body.id)
  await run((await make(engine, { name: 'Last' })).body.id)
  await latest(engine, { status: 'completed' }, 5)

  const [approval] = (await engine.snapshot(thread)).pending_approvals
  await engine.ask('POST', `/v1/approvals/${approval!.id}`, { decision: 'allow' })
  await latest(engine, { status: 'completed', needs_person: false })
  // What the person stops is no failure.
  const waits = (await all(engine))[1]!.latest_run!
  // Place 1 is "Waits 1", whose edit nobody has answered. Its run has to end as canceled and not
  // as failed.
  await engine.ask('POST', `/v1/tasks/${waits.task_id}/cancel`, {})
  await latest(engine, { status: 'canceled' }, 1)
  // The task that had waited is the one that completed, in the same conversation. Its summary is
  // the first line of the prompt.
  expect((await engine.ask<EngineTask>('GET', `/v1/tasks/${asked.task_id}`)).body).toMatchObject({
    ...{ status: 'completed', thread_id: thread, prompt_summary: 'edit notes.md' },
  })
})

it('sends a message later with the rights of its conversation, even when it is late or has to wait', async () => {
  const engine = await start()
  const thread = await engine.createThread({ permission_posture: 'full_access' })
  const set = (message: string, ahead: number) =>
    engine.ask<Trigger>('POST', '/v1/triggers', {
      ...{ thread_id: thread, message, fire_at: new Date(time.now() + ahead).toISOString() },
    })
  // The first two are due one millisecond apart, so their order is set by their times. The third,
  // due after nearly two hours, is there to be canceled.
  const [first, second, third] = [
    await set('edit a', 3_600_000),
    await set('say b', 3_600_001),
    await set('say c', 7e6),
  ]
  expect(first.body).toMatchObject({
    status: 'pending',
    task_id: null,
    message: 'edit a',
    destination_thread_id: thread,
  })
  await engine.ask('DELETE', `/v1/triggers/${third!.body.trigger_id}`)
  await engine.stop()
  // A day later both remaining messages are overdue before any engine runs again. Unlike a missed
  // routine, they are sent without asking.
  time.set(time.now() + 86_400_000)
  const next = await start()
  const at = (id: string) => next.ask<Trigger>('GET', `/v1/triggers/${id}`)
  await vi.waitFor(async () => {
    expect((await at(second!.body.trigger_id)).body).toMatchObject({
      ...{ status: 'fired', task_status: 'completed', thread_id: thread },
    })
    const { turns } = await next.snapshot(thread)
    // The order shows that the second message waited for the turn of the first. The edit completes
    // without an approval, by the rights of the conversation, and the canceled message left no
    // turn.
    expect(turns.map(({ input_summary: said, status }) => [said, status])).toEqual([
      ['edit a', 'completed'],
      ['say b', 'completed'],
    ])
  }, patience)
  expect((await at(third!.body.trigger_id)).body.status).toBe('canceled')
  // It is too late to take it back, and nobody shall believe that it was.
  expect((await next.ask('DELETE', `/v1/triggers/${first!.body.trigger_id}`)).status).toBe(409)
})

it('stays for no message whose conversation was deleted, and says so at once', async () => {
  const engine = await start()
  const thread = await engine.createThread()
  // Due in thirty days, and the clock is never moved here, so the failure can only come from
  // deleting the conversation.
  const fire_at = new Date(time.now() + 30 * 86_400_000).toISOString()
  await engine.ask('POST', '/v1/triggers', { thread_id: thread, message: 'say b', fire_at })
  const look = async () => [
    (await engine.ask<Trigger[]>('GET', '/v1/triggers')).body.map(({ status }) => status),
    (await engine.ask('GET', '/v1/runtime/info')).body.schedule,
  ]
  const [before, version] = await look()
  await engine.ask('DELETE', `/v1/threads/${thread}`)
  const [after, next] = await look()
  expect([before, after]).toEqual([['pending'], ['failed']])
  expect(next).not.toBe(version)
})

it('refuses what could never run, and changes to what somebody has changed meanwhile', async () => {
  const engine = await start()
  const strange = join(engines.folder, 'folder-of-a-stranger')
  mkdirSync(strange)
  // This folder exists but isn't trusted. The conversation in it also serves for the case where
  // routine and conversation name different folders.
  const elsewhere = await engine.createThread({ workspace: strange })
  const refused: [given: object, why: string][] = [
    [{ name: ' ' }, 'needs a name'],
    [{ prompt: '' }, 'needs instructions'],
    [{ rrule: 'every day' }, 'can’t be read'],
    [{ rrule: 'FREQ=ONCE;AT=2020-01-01T09:00' }, 'never comes due'],
    [{ allow_shell: true }, 'runs no commands'],
    [{ cwds: [strange] }, 'trust this folder'],
    [{ cwds: [join(engines.folder, 'none')] }, 'is not there'],
    [{ destination_thread_id: elsewhere, cwds: [engines.folder] }, 'works in another folder'],
    [{ destination_thread_id: 'thr_gone' }, 'no longer exists'],
    [{ model: 'x', model_provider: 'nobody' }, 'no longer among the model providers'],
  ]
  for (const [given, why] of refused) {
    const { status, body } = await make(engine, given)
    // Status and reason are compared together, so that a case refused for another reason than the
    // one it is about fails too.
    expect([status, JSON.stringify(body)]).toEqual([422, expect.stringContaining(why)])
  }
  const once = { 'idempotency-key': 'vl-1' }
  const given = { name: 'Brief', prompt: 'say done', rrule: 'FREQ=DAILY', ...rights }
  // The same request is sent twice under one key and must leave a single routine, still at
  // revision 0.
  for (const _ of [1, 2]) await engine.ask('POST', '/v1/automations', given, once)
  const [routine, ...others] = await all(engine)
  expect([routine!.revision, others]).toEqual([0, []])
  const place = `/v1/automations/${routine!.id}`
  expect((await engine.ask('POST', `${place}/pause?expected_revision=0`)).body).toMatchObject({
    ...{ status: 'paused', next_run_at: null, revision: 1 },
  })
  // Pausing has raised the revision to 1, so a change based on 0 is refused and the name stays as
  // it was.
  expect((await engine.ask('PATCH', `${place}?expected_revision=0`, { name: 'B' })).status).toBe(422)
  expect((await engine.ask('PATCH', `${place}?expected_revision=1`, { name: 'B' })).body).toMatchObject({
    ...{ name: 'B', status: 'paused', revision: 2 },
  })
  // Resuming works out the next time anew, as a paused routine has none.
  expect((await engine.ask('POST', `${place}/resume?expected_revision=2`)).body.next_run_at).toBeTruthy()
  await engine.ask('DELETE', place)
  expect(await all(engine)).toEqual([])
})
