/*
 * Plays out the life of a command against a fake Engine and a clock moved by hand: started, lost
 * sight of, found by its key, ended or given up. The fake signs its answers from what was posted,
 * so the checks of thread, store, command and fingerprint run for real, and a case fails them by
 * changing what is told. Answers are used up in the order of the requests, so their order in a
 * case matters. Fingerprints, folders and shell words are checked without it.
 */
import { expect, it } from 'vitest'
import { jobRequestFingerprint, trimCommand } from '#core/engine/jobFingerprint.ts'
import type { JobOperation, JobRecord } from '#core/engine/jobs.ts'
import type { RequestEnvelope } from '#core/records/requests.ts'
import { createFakeHost, lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { isInTheWay } from './active.ts'
import { type JobOptions, listJobOperations, runJobOperation } from './operations.ts'
import { isSafeRefArgument, shellQuote } from './shell.ts'

/**
 * With store and workspace given, startJobOperation asks for neither, so the first request the
 * fake sees is the POST.
 */
const known = { storeId: 's', workspace: '/w', operationKey: 'k' }

const operation = {
  ...{ id: 'k', store_id: 's', thread_id: 't', workspace: '/w', cwd: '/w', purpose: 'command' },
  ...{ created_at_ms: 1, updated_at_ms: 1, status: 'running', job_id: 'j', job_status: null, exit_code: null },
} as JobOperation
const over = { status: 'completed', job_status: 'Completed', exit_code: 0 }

/** An Engine that has taken the job. What it answers then is changed by `more`, one after the other; the last one stays. */
function engine(...more: { operation?: object; job?: object | null; print?: string; answer?: object }[]) {
  let sent: { command: string; env: Record<string, string>; timeout_ms: number } | undefined
  return createFakeHost(async ({ method, body }: RequestEnvelope) => {
    if (method === 'POST') sent = body as typeof sent
    const now = (more.length > 1 ? more.shift() : more[0]) ?? {}
    if (now.answer) return now.answer as never
    const state = { ...operation, ...now.operation }
    const request = { threadId: 't', workspace: '/w', purpose: 'command', timeoutMs: sent!.timeout_ms } as const
    // The job follows the operation unless a case says otherwise: a null job_status makes it
    // 'Running', and an ended operation shares its status and exit code, as isAbout demands. The
    // command is trimmed because isAbout compares it with the trimmed one.
    const job: JobRecord = {
      ...{ job_id: 'j', thread_id: 't', command: trimCommand(sent!.command), stale: false, stdout_tail: 'out' },
      ...{ status: state.job_status ?? 'Running', exit_code: state.exit_code },
    }
    return ok({
      operation: state,
      job: now.job === null ? null : { ...job, ...now.job },
      request_fingerprint: now.print ?? (await jobRequestFingerprint('k', { ...request, ...sent! })),
    })
  })
}

async function run({ host, clock }: ReturnType<typeof engine>, options: JobOptions = {}) {
  const result = runJobOperation(host, 't', 'ls\n', { ...known, clock, ...options })
  let isOver = false
  void result.then(() => (isOver = true))
  // A turn of the real timer lets pending promises settle, then the fake clock jumps; the pauses
  // between two looks end only by that jump.
  while (!isOver) {
    await new Promise((done) => setTimeout(done))
    await clock.advance(500)
  }
  return result
}

it('waits until the job has ended, also when it can’t be asked in between', async () => {
  // The POST hears that it runs, the first look by key is lost and merely skipped, the second
  // still finds it running, the third finds the end.
  const fake = engine({}, { answer: lost }, {}, { operation: over })
  expect(await run(fake)).toMatchObject({ ok: true, value: { stdout: 'out', exitCode: 0, jobId: 'j' } })
  expect(fake.sent[0]?.body).toMatchObject({ command: 'ls\n', operation_key: 'k', expected_store_id: 's' })
})

it('finds by its key what was started though the answer was lost', async () => {
  expect(await run(engine({ answer: lost }, { operation: over }))).toMatchObject({ ok: true })
  // What is found has ended well, but its fingerprint isn't the one signed before sending, so the
  // first failure, 503, stays the answer.
  const other = engine({ answer: lost }, { operation: over, print: 'a'.repeat(64) })
  expect(await run(other)).toMatchObject({ ok: false, status: 503, operationKey: 'k' })
})

// 'unreadable' counts as retryable, so such an answer is followed by a look by key, which here
// hears the same again. 'no_shell' with its 400 isn't, and comes back at once.
it.each([
  ['another conversation', { operation: { thread_id: 'x' } }, 'unreadable'],
  ['another store', { operation: { store_id: 'x' } }, 'unreadable'],
  ['another command', { job: { command: 'rm' } }, 'unreadable'],
  ['another request', { print: 'a'.repeat(64) }, 'unreadable'],
  ['a job that nobody watches', { job: { stale: true } }, 'unreadable'],
  ['no job, though it runs', { job: null }, 'unreadable'],
  ['another end than the job’s', { operation: over, job: { exit_code: 1 } }, 'unreadable'],
  ['a refusal', { operation: { status: 'rejected', job_id: null }, job: null }, 'job_operation_rejected'],
  ['that it doesn’t know', { operation: { status: 'unknown', job_id: null }, job: null }, 'job_operation_unconfirmed'],
  ['nothing of the kind', { answer: refusal(400, 'no_shell') }, 'no_shell'],
])('doesn’t take an answer for its own that tells of %s', async (_, answer, code) =>
  expect(await run(engine(answer))).toMatchObject({ ok: false, code, operationKey: 'k' }),
)

it('gives up a job that doesn’t end, and one that turns into another', async () => {
  // 1000 ms and 5000 of grace: from 6000 on the clock the loop gives up, with the job's id as
  // message.
  expect(await run(engine(), { timeoutMs: 1000 })).toMatchObject({ status: 0, code: 'job_timeout', message: 'j' })
  // Only created_at_ms differs, 2 for 1; the operation handed back is the first one.
  expect(await run(engine({}, { operation: { created_at_ms: 2 } }))).toMatchObject({ code: 'unreadable', operation })
})

it('sends nothing that wasn’t written down before', async () => {
  const fake = engine()
  const bound: string[] = []
  // push answers with the new length, 1, and `1 < 0` is false: the fingerprint is noted and the
  // binding refused at once.
  const onBinding = (fingerprint: string) => bound.push(fingerprint) < 0
  expect(await run(fake, { onBinding })).toMatchObject({ code: 'job_operation_persistence_failed' })
  expect([fake.sent, bound]).toEqual([[], [expect.stringMatching(/^[0-9a-f]{64}$/)]])
})

it('signs what is asked for, in whatever order its variables come', async () => {
  const request = { threadId: 't', workspace: '/w', timeoutMs: 1, purpose: 'run' } as const
  const print = (command: string, env: Record<string, string>) =>
    jobRequestFingerprint('k', { ...request, command, env })
  const [first, second] = [
    { path: '1', PORT: '2', GH_X: '3', GH: '4' },
    { GH: '4', GH_X: '3', PORT: '2', path: '1' },
  ]
  // JavaScript's own trim leaves U+0085 in place, so a plain trim() would make the two differ.
  expect(await print(' a\u0085\n', first)).toBe(await print('a', second))
  // As `openssl dgst -sha256 -hmac k` has it.
  expect(await print('a "b"\n', { B: 'ü', A: '' })).toBe(
    '9bd543a120fb606ed7413557c9ae02aa1dc753e4037fcbc07405a0f90adc994e',
  )
})

it('takes a list with a job of others in it for none', async () => {
  const { host } = createFakeHost(() => ok({ operations: [operation, { ...operation, store_id: 'x' }] }))
  expect(await listJobOperations(host, { threadId: 't' })).toMatchObject({ ok: true })
  // One entry from store 'x' spoils the whole list; it isn't just left out.
  expect(await listJobOperations(host, { storeId: 's' })).toMatchObject({ ok: false, code: 'unreadable' })
})

/**
 * Lies inside /r, so the cases can tell a folder from its parent, and from `${copy}b`, which
 * merely starts with the same letters.
 */
const copy = '/r/.ridavuz/worktrees/a'

it.each<[string, object, string, boolean]>([
  ['a server in the same copy', { purpose: 'run', cwd: `${copy}/web` }, copy, true],
  ['a server in the repository', { purpose: 'run', cwd: '/r' }, copy, false],
  ['a setup in another copy', { purpose: 'setup', cwd: `${copy}b` }, copy, false],
  ['a server in a part of the repository', { purpose: 'run', cwd: '/r/web' }, '/r', true],
  ['a look-up', { cwd: copy }, copy, false],
  ['what has ended', { ...over, purpose: 'setup', cwd: copy }, copy, false],
  ['its own archive', { ...over, purpose: 'archive', cwd: copy }, copy, true],
  [
    'the archive of one that had the same name',
    { ...over, purpose: 'archive', cwd: copy, thread_id: 'x' },
    copy,
    false,
  ],
])('knows whether %s is in the way', (_, job, workspace, isSo) =>
  expect(isInTheWay({ ...operation, workspace: '/else', ...job } as JobOperation, { threadId: 't', workspace })).toBe(
    isSo,
  ),
)

it('quotes words for the shell, and takes no option for a branch', () => {
  expect(shellQuote("it's $x")).toBe(`'it'\\''s $x'`)
  // ' -x' is trimmed before its dash is looked for; a space within a name passes, a line break
  // doesn't.
  expect(['feat/a b', ' -x', ' ', 'a\nb'].map(isSafeRefArgument)).toEqual([true, false, false, false])
})
