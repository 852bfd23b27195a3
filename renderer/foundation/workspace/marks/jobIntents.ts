/**
 * The mark of a job that a page is about to start in a folder: without it a page that is lost between deciding and hearing
 * of the job would leave nobody who knows of it. It goes when it is known what became of the job.
 */
import { type JobOperation, JobPurpose } from '#core/engine/jobs.ts'
import { read, record, words } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { readRecord, readRecordsWithPrefix } from '#renderer/foundation/kept/records.ts'
import {
  isRetryableJobFailure,
  type JobResult,
  type JobRunResult,
  readJobOperation,
} from '#renderer/foundation/workspace/jobs/operations.ts'
import { changeMark, holdMark } from './marks.ts'

const Fingerprint = z.string().regex(/^[0-9a-f]{64}$/)

const JobIntent = record(() => ({
  key: words,
  threadId: words,
  workspace: words,
  purpose: JobPurpose,
  /** Without it nothing was sent yet. */
  fingerprint: Fingerprint.optional(),
}))
export type JobIntent = z.infer<typeof JobIntent>

/** Those of another store are about other jobs. */
const marksOf = (storeId: string) => `job-intent:[${JSON.stringify(storeId)},`
const markOf = (storeId: string, workspace: string) => `${marksOf(storeId)}${JSON.stringify(workspace)}]`

const parse = (value: unknown, workspace: string): JobIntent | null => {
  const intent = read(JobIntent, value)
  return intent?.workspace === workspace ? intent : null
}

/** 'unavailable': there may be one, and nobody can read it. It counts all the same. */
export async function readJobIntent(storeId: string, workspace: string): Promise<JobIntent | null | 'unavailable'> {
  try {
    const value = await readRecord(markOf(storeId, workspace))
    return value === undefined ? null : (parse(value, workspace) ?? 'unavailable')
  } catch {
    return 'unavailable'
  }
}

/** Of a conversation, wherever it works. */
export async function jobIntentOfThread(storeId: string, threadId: string): Promise<JobIntent | null> {
  const all = await readRecordsWithPrefix(marksOf(storeId)).catch(() => [])
  const intents = all.map(({ value }) => read(JobIntent, value))
  return intents.find((intent) => intent?.threadId === threadId) ?? null
}

const isSame = (stored: JobIntent, { key, threadId, purpose, fingerprint }: JobIntent) =>
  stored.key === key &&
  stored.threadId === threadId &&
  stored.purpose === purpose &&
  (fingerprint === undefined || stored.fingerprint === fingerprint)

/** Only if it is still this one. */
export async function clearJobIntent(storeId: string, intent: JobIntent): Promise<boolean> {
  return changeMark(markOf(storeId, intent.workspace), (there) => {
    const stored = parse(there, intent.workspace)
    return stored && isSame(stored, intent) ? null : undefined
  })
}

export type Started<Value> = { started: true; value: Value } | { started: false }

/** Writes down what the job's key stands for. The job is sent only on true. */
export type BindFingerprint = (fingerprint: string) => Promise<boolean>

/** Runs with the mark set, unless there is one in that folder already, or another window is at it. */
export async function withJobIntentLock<Value>(
  storeId: string,
  intent: JobIntent,
  run: (bind: BindFingerprint) => Promise<Value>,
): Promise<Started<Value>> {
  const mark = markOf(storeId, intent.workspace)
  const bind: BindFingerprint = (fingerprint) =>
    changeMark(mark, (there) => {
      const stored = parse(there, intent.workspace)
      const isFree = stored && isSame(stored, intent) && (stored.fingerprint ?? fingerprint) === fingerprint
      return isFree && Fingerprint.safeParse(fingerprint).success ? { ...stored, fingerprint } : undefined
    })
  const told = await holdMark(mark, async (): Promise<Started<Value>> => {
    const isSet = await changeMark(mark, (there) => (there === undefined ? intent : undefined))
    return isSet ? { started: true, value: await run(bind) } : { started: false }
  })
  return told.held ? told.value : { started: false }
}

/** Nothing more can come of the job. */
export function isJobResultSettled(result: JobResult<JobRunResult>): boolean {
  const operation = result.ok ? result.value.operation : result.operation
  if (!result.ok && !operation) return !isRetryableJobFailure(result)
  return operation?.status === 'completed' || operation?.status === 'rejected'
}

export async function clearSettledJobIntent(
  storeId: string,
  intent: JobIntent,
  result: JobResult<JobRunResult>,
): Promise<void> {
  if (isJobResultSettled(result)) await clearJobIntent(storeId, intent)
}

const identity = ['store_id', 'thread_id', 'workspace', 'cwd', 'job_id', 'created_at_ms', 'purpose'] as const

/**
 * Takes away a mark that has outlived its page, once it is known what became of the job. `operations` are those of the
 * store, `heard` learns whether the Engine knows the job. Answers whether the mark is gone.
 */
export async function reconcileJobIntent(
  host: EngineHost,
  storeId: string,
  intent: JobIntent,
  operations: readonly JobOperation[],
  heard: (isKnown: boolean) => void = () => {},
): Promise<boolean> {
  const end = (isKnown: boolean, isGone: boolean | Promise<boolean> = false) => {
    heard(isKnown)
    return isGone
  }
  // Nothing is sent before the fingerprint is on the disk.
  if (!intent.fingerprint) return end(false, clearUnsent(storeId, intent))
  const { threadId, key, purpose, fingerprint } = intent
  const told = await readJobOperation(host, threadId, key, storeId)
  if (!told.ok && told.status === 404) return end(false, clearUnsent(storeId, intent))
  if (!told.ok) return end(told.code === 'job_operation_pending')
  const { operation, request_fingerprint } = told.value
  if (request_fingerprint !== fingerprint || operation.purpose !== purpose) return end(false)
  if (operation.status === 'unknown') return end(false)
  const listed = operations.find(({ id }) => id === operation.id)
  if (!listed) return end(true)
  if (identity.some((field) => listed[field] !== operation[field])) return end(false)
  const isOver = listed.status === operation.status && ['completed', 'rejected'].includes(listed.status)
  // From now on the list tells of it. Other commands are too many and too short for that.
  return end(true, (purpose !== 'command' || isOver) && clearJobIntent(storeId, intent))
}

/** When nobody is at it any more, it won't be sent either. */
async function clearUnsent(storeId: string, intent: JobIntent): Promise<boolean> {
  const mark = markOf(storeId, intent.workspace)
  const told = await holdMark(mark, () =>
    changeMark(mark, (there) => {
      const stored = parse(there, intent.workspace)
      return stored && isSame(stored, intent) && stored.fingerprint === intent.fingerprint ? null : undefined
    }),
  )
  return told.held && told.value
}
