/**
 * Commands that a page has the Engine run, each once: the page makes a key, and whatever becomes of the answer or of the
 * page, by the key it finds out what has come of the command.
 */
import { type Clock, pause, systemClock } from '#core/clock.ts'
import { jobRequestFingerprint, trimCommand } from '#core/engine/jobFingerprint.ts'
import type { JobOperation, JobPurpose, JobStartAnswer } from '#core/engine/jobs.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { readThreadWorkspace } from '#renderer/foundation/state/useThreadFolder.ts'
import {
  type EngineFailure,
  type EngineResult,
  engineCall,
  failed,
  readJobOperationStoreId,
} from '#renderer/foundation/workspace/engineCall.ts'

export interface JobOptions {
  env?: Readonly<Record<string, string>>
  /** After it the Engine ends the command; not one that is there to run on. */
  timeoutMs?: number
  purpose?: JobPurpose
  /** That of an earlier try. Then all the rest must be the same too. */
  operationKey?: string
  /** What is known already needn't be asked for. */
  storeId?: string
  workspace?: string
  /** Writes down what the key stands for, before anything is sent. On false nothing is. */
  onBinding?(fingerprint: string): boolean | Promise<boolean>
  clock?: Clock
}

export type JobFailure = EngineFailure & {
  operationKey: string
  /** How it stood when it was last heard of. */
  operation?: JobOperation
}
export type JobResult<Value> = { ok: true; value: Value } | JobFailure

export interface JobRunResult {
  jobId: string | null
  status: JobOperation['job_status']
  exitCode: number | null
  /** The ends of what it has written. */
  stdout: string
  stderr: string
  operation: JobOperation
}

export const newJobOperationKey = (): string => crypto.randomUUID()

const maybeDone = ['unreadable', 'job_timeout', 'job_operation_pending', 'job_operation_unconfirmed']

/** Nobody knows whether it has run: the key must be kept, and asked for later. */
export const isRetryableJobFailure = ({ status, code }: EngineFailure): boolean =>
  status === 0 || status === 408 || status === 429 || status >= 500 || maybeDone.includes(code ?? '')

const unreadable = () => failed(200, 'unreadable')

// Reading ----------------------------------------------------------------------------------------------------------------

interface Expected {
  threadId: string
  storeId?: string | undefined
  command?: string
}

/** Operation and job must tell the same, and of what was asked about. */
function isAbout({ job, operation }: JobStartAnswer, { threadId, storeId, command }: Expected): boolean {
  if (operation.thread_id !== threadId || (storeId && operation.store_id !== storeId)) return false
  if (!job) return operation.status !== 'running'
  if (job.stale || job.thread_id !== threadId || job.job_id !== operation.job_id) return false
  if (command !== undefined && job.command !== trimCommand(command)) return false
  if (operation.status === 'running') return job.status === 'Running'
  const hasSameEnd = job.status === operation.job_status && (job.exit_code ?? null) === operation.exit_code
  return operation.status !== 'completed' || hasSameEnd
}

const check = (told: EngineResult<JobStartAnswer>, expected: Expected): EngineResult<JobStartAnswer> =>
  !told.ok || isAbout(told.value, expected) ? told : unreadable()

const readByKey = async (host: EngineHost, key: string, expected: Expected) =>
  check(
    await engineCall(host, 'GET /v1/threads/{id}/job-operations/{key}', { params: { id: expected.threadId, key } }),
    expected,
  )

export const readJobOperation = (host: EngineHost, threadId: string, key: string, storeId?: string) =>
  readByKey(host, key, { threadId, storeId })

/** Of one conversation, or of all. */
export async function listJobOperations(
  host: EngineHost,
  { threadId, storeId }: { threadId?: string; storeId?: string } = {},
): Promise<EngineResult<JobOperation[]>> {
  const told = threadId
    ? await engineCall(host, 'GET /v1/threads/{id}/job-operations', { params: { id: threadId } })
    : await engineCall(host, 'GET /v1/job-operations')
  if (!told.ok) return told
  const { operations } = told.value
  const isOther = ({ thread_id, store_id }: JobOperation) =>
    (threadId && thread_id !== threadId) || (storeId && store_id !== storeId)
  return operations.some(isOther) ? unreadable() : { ok: true, value: operations }
}

// Running ----------------------------------------------------------------------------------------------------------------

const usualMs = 120_000

export async function startJobOperation(
  host: EngineHost,
  threadId: string,
  command: string,
  options: JobOptions = {},
): Promise<JobResult<JobStartAnswer>> {
  const { env = {}, timeoutMs = usualMs, purpose = 'command', operationKey = newJobOperationKey() } = options
  const fail = (failure: EngineFailure, operation?: JobOperation): JobFailure => ({
    ...{ ...failure, operationKey },
    ...(operation && { operation }),
  })
  const storeId = options.storeId ?? (await readJobOperationStoreId(host))
  if (!storeId) return fail(failed(400, 'job_operations_unavailable'))
  const workspace = options.workspace ?? (await readThreadWorkspace(host, threadId))
  if (!workspace) return fail(failed(400, 'job_workspace_unavailable'))

  const request = { threadId, workspace, command, env: { ...env }, timeoutMs, purpose }
  const fingerprint = await jobRequestFingerprint(operationKey, request).catch(() => null)
  if (!fingerprint) return fail(failed(400, 'job_operation_binding_unavailable'))
  const isBound = !options.onBinding || (await options.onBinding(fingerprint))
  if (!isBound) return fail(failed(400, 'job_operation_persistence_failed'))

  const expected = { threadId, storeId, command }
  const body = {
    ...{ command, timeout_ms: timeoutMs, env: request.env, operation_key: operationKey, purpose },
    ...{ expected_store_id: storeId, expected_workspace: workspace },
  }
  let told = check(await engineCall(host, 'POST /v1/threads/{id}/jobs', { params: { id: threadId }, body }), expected)
  if (!told.ok && isRetryableJobFailure(told)) {
    const found = await readByKey(host, operationKey, expected)
    if (found.ok && found.value.request_fingerprint === fingerprint) told = found
  }
  if (!told.ok) return fail(told)
  const { operation, request_fingerprint } = told.value
  if (request_fingerprint !== fingerprint || operation.purpose !== purpose) return fail(unreadable())
  if (operation.status === 'rejected') return fail(failed(409, 'job_operation_rejected'), operation)
  if (operation.status === 'unknown') return fail(failed(200, 'job_operation_unconfirmed'), operation)
  return told
}

const identity = [
  ...(['id', 'store_id', 'thread_id', 'workspace', 'cwd'] as const),
  ...(['purpose', 'job_id', 'created_at_ms'] as const),
]

/** Runs a command to its end. What it has written and its exit code are the caller's to judge. */
export async function runJobOperation(
  host: EngineHost,
  threadId: string,
  command: string,
  options: JobOptions = {},
): Promise<JobResult<JobRunResult>> {
  const { clock = systemClock, timeoutMs = usualMs, operationKey = newJobOperationKey() } = options
  const started = await startJobOperation(host, threadId, command, { ...options, operationKey })
  if (!started.ok) return started
  const first = started.value
  const endsAt = clock.elapsed() + timeoutMs + 5000
  const fail = (failure: EngineFailure, operation: JobOperation) => ({ ...failure, operationKey, operation })

  let { operation, job } = first
  for (let wait = 150; operation.status === 'running'; wait = Math.min(1000, wait * 2)) {
    if (clock.elapsed() >= endsAt) return fail({ ...failed(0, 'job_timeout'), message: operation.job_id }, operation)
    await pause(clock, wait)
    const told = await readByKey(host, operationKey, { threadId, storeId: first.operation.store_id })
    if (!told.ok) continue
    const now = told.value
    const isSame =
      now.request_fingerprint === first.request_fingerprint &&
      identity.every((field) => now.operation[field] === first.operation[field])
    if (!isSame) return fail(unreadable(), first.operation)
    operation = now.operation
    job = now.job
  }
  if (operation.status !== 'completed') return fail(failed(200, 'job_operation_unconfirmed'), operation)
  return {
    ok: true,
    value: {
      ...{ jobId: operation.job_id, status: operation.job_status, exitCode: operation.exit_code, operation },
      ...{ stdout: job?.stdout_tail ?? '', stderr: job?.stderr_tail ?? '' },
    },
  }
}
