/*
 * Runs the cloud code against a fake host that answers as each test says and notes what was sent
 * and when. The first tests call single functions with tables of answers and compare what they
 * make of them. The later ones sign a person in, let the stores ask by themselves, and look at the
 * store states and the noted requests. Time passes through the fake clock, so a test moves it with
 * `wait` before it looks. The stores are shared by all tests, which is why signIn unbinds them at
 * the end.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createFakeHost, lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { pauseComputer, eraseComputer, startComputer, waitForComputer } from './computers.ts'
import { readComputerTrouble } from './records.ts'
import { checkEnvironmentForm, type EnvironmentForm, readEnvironmentRefusal } from './environments.ts'
import { bindCloud, ComputersStore, createCloudSession, PlacesStore, refreshComputers } from './stores.ts'

const answering = (answer: ReturnType<typeof ok>) => createFakeHost(() => answer).host
/**
 * The code stands in both places where a refusal may carry it; further details can be laid over
 * it.
 */
const coded = (status: number, code: string, details: object = {}) => ({
  status,
  body: { error: { code }, details: { code, ...details } },
})

test('a start says whether the computer runs, is waited for, or failed', async () => {
  // One second is less than the shortest wait, so 5 is expected; likewise 999 comes down to 120,
  // and a missing number becomes 30 for a queued start. The 3 of a paced start stays as it is.
  const limit = { queued: true, details: { code: 'cloud_vm_limit_reached', retryAfterSeconds: 1 } }
  for (const [answer, result] of [
    [ok(), { kind: 'started', workLost: false }],
    [ok({ workLost: true }), { kind: 'started', workLost: true }],
    [ok(limit), { kind: 'waiting', reason: 'limit', retryAfterSeconds: 5 }],
    [ok({ queued: true }), { kind: 'waiting', reason: 'capacity', retryAfterSeconds: 30 }],
    [coded(409, 'computer_vm_preserving'), { kind: 'waiting', reason: 'preserving', retryAfterSeconds: 10 }],
    [
      coded(503, 'computer_vm_capacity_unavailable', { retryAfterSeconds: 999 }),
      { kind: 'waiting', reason: 'capacity', retryAfterSeconds: 120 },
    ],
    [
      coded(429, 'computer_vm_start_rate_limited', { autoRetry: true, retryAfterSeconds: 3 }),
      { kind: 'waiting', reason: 'pacing', retryAfterSeconds: 3 },
    ],
    [coded(429, 'computer_vm_start_rate_limited', { retryAfterSeconds: 3 }), { kind: 'failed' }],
    [coded(500, 'computer_vm_setup_failed'), { kind: 'gave_up', reason: 'setup' }],
    [lost, { kind: 'failed' }],
  ] as const)
    expect(await startComputer(answering(answer), 'c1'), JSON.stringify(answer)).toEqual(result)
})

test('a start is waited for under one name, until it runs, the time is over or the person has enough', async () => {
  const fake = createFakeHost(() => ok({ queued: true, details: { retryAfterSeconds: 60 } }))
  const options = { clock: fake.clock, operationKey: 'op-start', limitMs: 150_000 } as const
  const tired = waitForComputer(fake.host, 'c1', options)
  // Questions go out at 0, 60 and 120 seconds. Another pause would make 180, above the limit of
  // 150, so the third answer ends it at once.
  await fake.wait(120_000)
  expect(await tired).toEqual({ kind: 'gave_up', reason: 'capacity' })
  // The same key each time marks the three as one operation.
  expect(fake.sent.map(({ at, operationKey }) => [at, operationKey])).toEqual(
    [0, 60_000, 120_000].map((at) => [at, 'op-start']),
  )

  const lucky = waitForComputer(fake.host, 'c1', options)
  // The answer changes one second before the next question is due, so the second question finds
  // the computer running.
  await fake.wait(59_000)
  fake.answers = () => ok()
  await fake.wait(1000)
  expect(await lucky).toEqual({ kind: 'started', workLost: false })

  const stop = new AbortController()
  // This answer never comes, so nothing but the abort can end the wait.
  fake.answers = () => new Promise(() => {})
  const left = waitForComputer(fake.host, 'c1', { ...options, signal: stop.signal })
  await fake.wait()
  stop.abort()
  expect(await left).toEqual({ kind: 'cancelled' })
})

test('a computer counts as erased or stopped only when the platform has said so of this one', async () => {
  // A success isn't enough: one that names another computer proves nothing about c1. A 404 does,
  // since what isn't there needs no erasing.
  for (const [answer, kind] of [
    [ok({ deleted: true }), 'erased'],
    [refusal(404), 'erased'],
    [ok({ archived: true }), 'pending'],
    [ok({ deleted: true, computerId: 'other' }), 'unknown'],
    [lost, 'unknown'],
    [refusal(403, 'reauth_required'), 'reauth'],
    [refusal(409, 'busy'), 'refused'],
  ] as const)
    expect(await eraseComputer(answering(answer), 'c1'), JSON.stringify(answer)).toMatchObject({ kind })

  const told = (status: string, more: object = {}, id = 'c1') => ok({ computer: { id, status, ...more } })
  // Waiting takes both: the pending word and a computer that still runs.
  const idle = { pending: 'awaiting_provider_idle', computer: { id: 'c1', status: 'running' } }
  for (const [answer, kind] of [
    [told('suspended'), 'stopped'],
    [told('suspended', { holdReasons: ['terminal'] }), 'unconfirmed'],
    [told('suspended', {}, 'other'), 'unconfirmed'],
    [ok(idle), 'waiting'],
    [refusal(404), 'gone'],
    [refusal(429), 'unconfirmed'],
    [refusal(409, 'busy'), 'refused'],
  ] as const)
    expect(await pauseComputer(answering(answer), 'c1'), JSON.stringify(answer)).toMatchObject({ kind })
})

test('what is lost for good is told before what can be tried again', () => {
  const lastFailure = { code: 'computer_vm_failed', retryable: true }
  const savedWork = { lost: { code: 'gone' }, failure: { code: 'full' } }
  // Each of the first three rows drops the worst of the row before, so the next in rank comes out.
  // In the last one the code is no proper code, yet the failure still counts.
  for (const [usage, kind] of [
    [{ lastFailure: { ...lastFailure, diskLost: true }, savedWork }, 'files_lost'],
    [{ lastFailure, savedWork }, 'work_lost'],
    [{ lastFailure }, 'retry'],
    [{ lastFailure: { code: 'x' } }, 'failed'],
    [{ savedWork: { failure: { code: 'Not a code!' } } }, 'save_failed'],
  ] as const)
    expect(readComputerTrouble(usage, 'c1')?.kind, JSON.stringify(usage)).toBe(kind)
  // Usage that names another computer says nothing of this one; the rows above name none and are
  // taken.
  expect(readComputerTrouble({ lastFailure, computerId: 'other' }, 'c1')).toBeNull()
})

test('a refusal names its reason, and whatever is sure to be refused is not sent', () => {
  // Two rows share the status 404, so the code must decide. 'constructor' is a name that plain
  // objects inherit: a careless lookup by code would find something there instead of 'other'.
  for (const [status, code, gate] of [
    [409, 'environment_revision_conflict', 'changed'],
    [422, 'environment_name_invalid', 'invalid'],
    [404, 'environment_not_found', 'gone'],
    [404, 'not_found', 'not_available'],
    [500, 'constructor', 'other'],
  ] as const)
    expect(readEnvironmentRefusal(coded(status, code)).gate, code).toBe(gate)

  const form: EnvironmentForm = {
    ...{ name: ' Mine ', repositories: [{ repo: ' ada/boat ', branch: ' ' }], script: 'make' },
    ...{ domains: [], set: {}, clear: [] },
  }
  // Outer blanks are gone, a blank branch has become null, and the empty list of domains leaves no
  // value.
  expect(checkEnvironmentForm(form)).toEqual({
    ...{ name: 'Mine', repositories: [{ repo: 'ada/boat', branch: null }] },
    ...{ setup: { script: 'make' }, variables: { set: {}, clear: [] } },
  })
  // 'ü' takes two bytes in UTF-8, so this value weighs 40,000 bytes and the script below 80,000,
  // twice what their lengths say.
  const tooLong = { value: 'ü'.repeat(20_000), secret: true }
  // Each case spoils one field of a form that passed above, so the null can come from that field
  // alone.
  for (const wrong of [{ name: ' ' }, { script: 'a\0b' }, { script: 'ü'.repeat(40_000) }, { set: { KEY: tooLong } }])
    expect(checkEnvironmentForm({ ...form, ...wrong }), Object.keys(wrong).join()).toBeNull()
})

/** The cloud of Ada, until the test ends. */
function signIn(answers: Parameters<typeof createFakeHost>[0]) {
  // Fixed, so that no result hangs on how the test environment reports the page.
  vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('visible')
  const fake = createFakeHost(answers)
  bindCloud(fake.host, 'ada', fake.clock)
  onTestFinished(() => bindCloud(fake.host, null))
  return fake
}

const computer = (id: string, status = 'running') => ({ id, name: id, status })

test('what was asked for one person never shows to the next one', async () => {
  // Keeps the means to answer instead of answering, so the test can choose a moment after the next
  // person has come.
  const late: ((answer: ReturnType<typeof ok>) => void)[] = []
  const { host, clock, wait } = signIn(() => new Promise((answer) => late.push(answer)))
  bindCloud(host, 'bo', clock)
  // The first two questions were Ada's, and one body serves for both. Bo's stay open, so anything
  // but null in the stores would have come from hers.
  for (const answer of late.splice(0, 2)) answer(ok({ computers: [computer('secret')], environments: [] }))
  await wait()
  expect([ComputersStore.getState(), PlacesStore.getState()]).toMatchObject([
    { person: 'bo', computers: null, loaded: false },
    { person: 'bo', cloud: null, canCreate: false },
  ])
})

test('nothing is asked for nobody, and nothing done', async () => {
  const fake = signIn(() => ok())
  bindCloud(fake.host, null)
  // Counted after the unbinding, so what signing in has asked doesn't matter; neither focus, a new
  // session nor ten minutes may add to it.
  const before = fake.sent.length
  dispatchEvent(new Event('focus'))
  expect(await createCloudSession({ environmentId: 'e1' })).toMatchObject({ ok: false })
  await fake.wait(600_000)
  expect(fake.sent).toHaveLength(before)
})

test('computers are asked about while one starts, ever more seldom while nobody answers, and else left alone', async () => {
  // Looked up at each request, so the test can change the answer midway.
  let list = ok({ computers: [computer('c1', 'creating')] })
  const fake = signIn((_, line) => (line === 'GET /api/computers' ? list : ok({ environments: [] })))
  const asked = () => fake.asked('/api/computers').map(({ at }) => at / 1000)
  await fake.wait(2000)
  expect(asked()).toEqual([0, 2])
  list = lost
  await fake.wait(33_000)
  // The question at 4 seconds is the first to get no answer. From there the gaps grow: 10 seconds
  // to 14, then 20 to 34.
  expect(asked()).toEqual([0, 2, 4, 14, 34])
  // What was known stays on show while nobody answers.
  expect(ComputersStore.getState()).toMatchObject({ offline: true, computers: [{ id: 'c1' }] })
  list = ok({ computers: [computer('c1')] })
  await refreshComputers()
  await fake.wait(600_000)
  // The sixth is the refresh by hand. With c1 running there is nothing to wait for, and ten
  // minutes add no other.
  expect(asked()).toHaveLength(6)
  expect(ComputersStore.getState()).toMatchObject({ offline: false, computers: [{ heat: 'hot' }] })
})

test('environments that nobody could read are asked for again by themselves', async () => {
  let list = lost
  const fake = signIn((_, line) => (line === 'GET /api/environments' ? list : ok({ computers: [] })))
  await fake.wait()
  expect(PlacesStore.getState().offline).toBe(true)
  list = ok({ environments: [] })
  await fake.wait(600_000)
  expect(PlacesStore.getState()).toMatchObject({ offline: false, cloud: [] })
  // Only the list that failed is asked for again; the computers were read at the first try.
  expect([fake.asked('/api/environments').length, fake.asked('/api/computers').length]).toEqual([2, 1])
})
