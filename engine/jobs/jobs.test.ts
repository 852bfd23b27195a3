/*
 * Drives jobs over HTTP with real shell commands, in Engines started for the tests. Each test gets
 * a fresh folder and a running Engine, whose store id is read first because every start has to
 * name the store it means. A start is answered as soon as the command has begun, so tests wait
 * through `ended` or by polling before they look at an outcome. Some start a second Engine, which
 * sees the jobs of the first and can end them.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeEach, expect, it } from 'vitest'
import { jobRequestFingerprint } from '#core/engine/jobFingerprint.ts'
import type { Job, JobOperation, JobPurpose, JobStartAnswer } from '#core/engine/jobs.ts'
import { isEnd } from '#engine/testing/client.ts'
import { createEngines, type TestEngine } from '#engine/testing/engines.ts'

const engines = await createEngines()
afterAll(() => engines.end())

let folder: string
let engine: TestEngine
let store: string
beforeEach(async () => {
  // The real path, since the temporary folder may lie behind a symbolic link and one test compares
  // it with what `pwd` prints.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'ridavuz-jobs-')))
  engine = await engines.start()
  store = String((await engine.ask('GET', '/v1/runtime/info')).body.job_operation_store_id)
})
afterEach(async () => {
  await engine.stop()
  rmSync(folder, { recursive: true, force: true })
})

let count = 0
/**
 * A key used twice would answer the earlier job instead of running a new one, so the process
 * number keeps test processes apart and the counter the calls within one.
 */
const newKey = () => `key-${process.pid}-${++count}`

interface Request {
  key?: string
  purpose?: JobPurpose
  timeout?: number
  env?: Record<string, string>
  place?: string
  workspace?: string
}

/**
 * The defaults make a request that fits. `place` and `workspace` let a test name a store or folder
 * that is not the right one.
 */
const start = (thread: string, command: string, given: Request = {}, by = engine) =>
  by.ask<JobStartAnswer>('POST', `/v1/threads/${thread}/jobs`, {
    command,
    timeout_ms: given.timeout ?? 30_000,
    env: given.env ?? {},
    operation_key: given.key ?? newKey(),
    purpose: given.purpose ?? 'command',
    expected_store_id: given.place ?? store,
    expected_workspace: given.workspace ?? folder,
  })

const read = async (thread: string, key: string, by = engine) =>
  (await by.ask<JobStartAnswer>('GET', `/v1/threads/${thread}/job-operations/${key}`)).body

/**
 * `completed` says only that the operation is over. How the job ended, be it failed, timed out or
 * killed, stands in `job_status`.
 */
const ended = (thread: string, key: string, by = engine) =>
  expect.poll(async () => (await read(thread, key, by)).operation.status).toBe('completed')

const jobs = async (path = '/v1/jobs', by = engine) => (await by.ask<{ jobs: Job[] }>('GET', path)).body.jobs
const operations = async (by = engine) =>
  (await by.ask<{ operations: JobOperation[] }>('GET', '/v1/job-operations')).body.operations

/**
 * Signal 0 reaches nobody; `kill` merely throws when there is no such process. The newline after
 * an echoed number does no harm to `Number`.
 */
const isRunning = (pid: string) => {
  try {
    return process.kill(Number(pid), 0)
  } catch {
    return false
  }
}

it('runs a command once for its key, and binds the key to the request', async () => {
  const thread = await engine.createThread({ workspace: folder })
  const key = newKey()
  const env = { PORT: '1', path: 'b', GH_PROMPT_DISABLED: '1', GH: "it's" }
  // It appends to a file and prints the whole of it, so a second run would show `it's` twice.
  const line = ' echo "$GH" >> said; cat said; pwd >&2; exit 3\n'
  // Sent together, so neither can count on the other being noted already. The key is looked up and
  // the job added within one write, which lets only one of them begin.
  const both = await Promise.all([start(thread, line, { key, env }), start(thread, line, { key, env })])
  await ended(thread, key)
  const answer = await read(thread, key)
  expect(answer.job).toMatchObject({
    ...{ command: line.trim(), status: 'Failed', exit_code: 3, stale: false },
    ...{ stdout_tail: "it's\n", stderr_tail: `${folder}\n` },
  })
  expect(answer.operation).toMatchObject({ id: key, store_id: store, cwd: folder, job_status: 'Failed', exit_code: 3 })
  const request = { threadId: thread, workspace: folder, command: line, env, timeoutMs: 30_000 }
  const fingerprint = await jobRequestFingerprint(key, { ...request, purpose: 'command' })
  for (const { status, body } of both) {
    expect([status, body.request_fingerprint, body.job?.job_id]).toEqual([200, fingerprint, answer.job?.job_id])
  }
})

it('keeps all that a command says, for the next Engine too, and shows lists the end of it', async () => {
  const thread = await engine.createThread({ workspace: folder })
  const [key, setup] = [newKey(), newKey()]
  await start(thread, 'seq 1 300000', { key })
  await start(thread, 'seq 1 300000; printf "\\033[31mred\\033[0m\\n"', { key: setup, purpose: 'setup' })
  for (const one of [key, setup]) await ended(thread, one)
  // The next Engine has nothing of these jobs in memory, so what it answers comes from the store.
  await engine.stop()
  engine = await engines.start()
  const { job } = await read(thread, key)
  // Each number takes its digits and a newline: 18 + 270 + 3,600 + 45,000 + 540,000 for those of
  // one to five digits, and 200,001 × 7 = 1,400,007 for the rest. That is 1,988,895, below the 4
  // MiB that are kept of a `command`.
  expect([job?.stdout_tail?.length, job?.stdout_tail?.slice(0, 4)]).toEqual([1_988_895, '1\n2\n'])
  const listed = (await jobs()).find(({ thread_id }) => thread_id === thread)
  expect(listed).toMatchObject({ status: 'Completed', background: true, cwd: folder, owner: 'client', here: false })
  // The setup, cut to its end. The colour codes around `red` are gone because only the output of a
  // `command` is kept as it came.
  expect(listed?.stdout_tail).toMatch(/^[\d\n]{1990,}red\n$/)
})

it.each([
  ['another store', { place: 'jobs_other' }],
  ['another folder', { workspace: '/' }],
])('never runs what was meant for %s', async (_, given) => {
  const thread = await engine.createThread({ workspace: folder })
  // The refusal is noted under the key, so asking again with that key would give the same answer
  // and still run nothing.
  const { body } = await start(thread, 'echo', given)
  expect(body).toMatchObject({ job: null, operation: { status: 'rejected', job_id: null } })
  expect(await jobs(`/v1/threads/${thread}/jobs`)).toEqual([])
})

it('says why a command could not begin', async () => {
  const thread = await engine.createThread({ workspace: folder })
  const key = newKey()
  // More than the system lets a new process take along, so the start itself fails with E2BIG.
  // `begin` makes that the error text of a failed job, not an HTTP error.
  await start(thread, 'echo', { key, env: { LONG: 'x'.repeat(3_000_000) } })
  await ended(thread, key)
  expect(await read(thread, key)).toMatchObject({
    job: { status: 'Failed', stderr_tail: expect.stringContaining('E2BIG') },
  })
})

it('runs the scripts of a folder only where the person trusts it', async () => {
  const strange = join(folder, 'work-of-a-stranger')
  mkdirSync(strange)
  const thread = await engine.createThread({ workspace: strange })
  const refused = await start(thread, 'echo', { purpose: 'setup', workspace: strange })
  expect(refused).toMatchObject({ status: 403, body: { error: { code: 'workspace_untrusted' } } })
  // The same folder, but a `command` needs no trust.
  expect((await start(thread, 'echo', { workspace: strange })).status).toBe(200)
})

it('ends a job when its time is over, but no server, and one when somebody says so through another Engine', async () => {
  const thread = await engine.createThread({ workspace: folder })
  const [late, server] = [newKey(), newKey()]
  await start(thread, 'echo so far; sleep 600', { key: late, timeout: 300 })
  // The same 300 ms as above, but `begin` sets no time limit for the purpose `run`. The shell
  // prints its own process number, which is looked for further down.
  const { body } = await start(thread, 'echo $$; sleep 600 & wait', { key: server, purpose: 'run', timeout: 300 })
  await ended(thread, late)
  expect(await read(thread, late)).toMatchObject({
    operation: { job_status: 'TimedOut', exit_code: null },
    job: { stdout_tail: 'so far\n' },
  })
  const other = await engines.start()
  const mine = await jobs(`/v1/threads/${thread}/jobs`)
  // Only the server is listed; the `command` that timed out is not.
  expect(mine).toMatchObject([{ status: 'Running', here: true, stdout_tail: expect.stringMatching(/^\d+\n$/) }])
  const path = `/v1/threads/${thread}/jobs/${body.job?.job_id}/kill`
  // `other` has no hold on the process. It notes the wish in the store, the Engine that runs the
  // job sees the change and stops it, and `kill` looks again every 50 ms, for up to ten seconds,
  // until the runner is gone from the job. So the answer can already say `Killed`.
  expect((await other.ask('POST', path)).body).toMatchObject({ job: { status: 'Killed', job_id: body.job?.job_id } })
  await expect.poll(() => isRunning(mine[0]!.stdout_tail!)).toBe(false)
  expect((await other.ask('POST', `/v1/threads/${thread}/jobs/none/kill`)).status).toBe(404)
  await other.stop()
})

it('ends all jobs with their Engine, even a killed one, and the others know', async () => {
  const thread = await engine.createThread({ workspace: folder })
  const [server, setup] = [newKey(), newKey()]
  await start(thread, 'echo $$; sleep 600', { key: server, purpose: 'run' })
  await start(thread, 'echo $$; sleep 600 & wait', { key: setup, purpose: 'setup' })
  const pids = async () => (await jobs(`/v1/threads/${thread}/jobs`)).map((job) => job.stdout_tail)
  // Both numbers have to be out before the Engine dies, or there would be no processes to look for
  // afterwards.
  await expect.poll(pids).toEqual([expect.stringMatching(/\d\n/), expect.stringMatching(/\d\n/)])
  const running = await pids()
  const other = await engines.start()
  expect((await operations(other)).filter(({ status }) => status === 'running')).toHaveLength(2)
  // It does not come to note how its jobs ended. That falls to `other`, which finds their runner
  // dead.
  await engine.kill()
  for (const key of [server, setup]) {
    expect((await read(thread, key, other)).operation).toMatchObject({ status: 'completed', job_status: 'Killed' })
  }
  await expect.poll(() => running.filter((pid) => isRunning(pid!))).toEqual([])
  // `afterEach` stops whatever stands in `engine`, so the survivor has to take that place.
  engine = other
  // Nothing is left in the way.
  expect((await start(thread, 'sleep 600', { purpose: 'setup' })).body.operation.status).toBe('running')
  // An orderly stop this time: the Engine notes its running jobs as killed itself, and the next
  // one reads that.
  await engine.stop()
  engine = await engines.start()
  expect((await operations()).at(-1)).toMatchObject({ thread_id: thread, job_status: 'Killed' })
})

it('ends a job whose conversation is deleted', async () => {
  const thread = await engine.createThread({ workspace: folder })
  await start(thread, 'echo $$; sleep 600', { purpose: 'run' })
  const pid = async () => (await jobs(`/v1/threads/${thread}/jobs`))[0]?.stdout_tail ?? ''
  await expect.poll(pid).toMatch(/\d\n/)
  const running = await pid()
  // The Engine follows the changes of the conversation. Once the job is deleted with it,
  // `isStopping` no longer answers false, and the process is stopped.
  await engine.ask('DELETE', `/v1/threads/${thread}`)
  await expect.poll(() => isRunning(running)).toBe(false)
  expect(await operations()).not.toContainEqual(expect.objectContaining({ thread_id: thread }))
})

it('lists a command of the agent while it runs, and not while the person is asked about it', async () => {
  const thread = await engine.createThread({ workspace: folder })
  const asked = (await engine.run(thread, 'approve ls\nwork one two', 'approval.required')).at(-1)
  const list = () => jobs(`/v1/threads/${thread}/jobs`)
  // The turn runs, but a command whose approval has no answer yet is left out of the list.
  expect(await list()).toEqual([])
  await engine.ask('POST', `/v1/approvals/${asked?.payload.approval_id}`, { decision: 'allow' })
  const running = { command: 'one two', status: 'Running', owner: 'agent', cwd: folder, stdout_tail: 'two' }
  await expect.poll(list).toMatchObject([running])
  await engine.ask('POST', `/v1/threads/${thread}/turns/${asked?.turn_id}/interrupt`)
  // The interrupt only asks for the end. The list is read after the turn's last event, when no
  // runner is left that would keep the command in it.
  await engine.eventsUntil(thread, isEnd)
  expect(await list()).toEqual([])
})
