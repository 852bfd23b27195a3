/** Asks the Engine for whoever has to tell the person, or the next step, how it has failed. */
import type { Read } from '#core/engine/line.ts'
import type { EngineLines, LineName } from '#core/engine/table.ts'
import { record, words, wordsOrNone } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { ask, type EngineHost, lookAs, type More } from '#renderer/foundation/failure/ask.ts'
import type { Answer } from '#renderer/foundation/failure/failure.ts'

export interface EngineFailure {
  ok: false
  /** The answer's. 0: nobody answered, and it may have been done. -1: it was never sent. */
  status: number
  /** For comparing, not for showing. "unreadable": a yes that nobody can make anything of. */
  code: string | null
  /** Empty when nobody gave a reason. */
  message: string
  /** Which files it is about. */
  files: readonly string[]
}

export type EngineResult<Value> = { ok: true; value: Value } | EngineFailure

export const failed = (status: number, code: string | null, files: readonly string[] = []): EngineFailure => ({
  ...{ ok: false, status, code, message: '', files },
})

/** Refused here, before anything was sent. */
export const notSent = (code: string, files?: readonly string[]) => failed(-1, code, files)

export async function engineCall<Name extends LineName>(
  host: EngineHost,
  name: Name,
  ...more: More<Name>
): Promise<EngineResult<Read<EngineLines[Name]>>> {
  const told = await ask(host, name, ...more)
  if (told.kind !== 'done') return engineFailure(told.answer)
  const value = told.body
  return value === null ? failed(told.answer.status, 'unreadable') : { ok: true, value }
}

const Failure = record(() => ({
  error: z.union([words, record(() => ({ message: words.optional(), code: words.optional() }))]).optional(),
  message: words.optional(),
  code: words.optional(),
  files: z.array(words).default([]),
}))

export function engineFailure(answer: Answer): EngineFailure {
  if (!answer) return failed(0, null)
  const read = Failure.safeParse(answer.body)
  const { error, message = '', code, files = [] } = read.success ? read.data : {}
  const told = typeof error === 'string' ? { message: error } : error
  return {
    ...failed(answer.status, code ?? (typeof error === 'object' ? error.code : null) ?? null, files),
    message: told?.message ?? message,
  }
}

const Store = record(() => ({
  capabilities: record(() => ({ job_operations: z.literal(true) })),
  job_operation_store_id: words.min(1),
}))

/** Where the Engine keeps what was started under a key; null when it keeps nothing. */
export const readJobOperationStoreId = async (host: EngineHost): Promise<string | null> =>
  (await lookAs(host, Store, 'GET /v1/runtime/info'))?.job_operation_store_id ?? null

const Trusted = record(() => ({ workspace_trusted: z.boolean().nullish(), workspace: wordsOrNone }))

/** Of the folder in which the conversation works, else of the window's. */
export async function isWorkspaceTrusted(host: EngineHost, threadId: string | null = null): Promise<boolean> {
  const read = await lookAs(host, Trusted, 'GET /v1/workspace/status', { query: { thread_id: threadId } })
  return read?.workspace_trusted === true
}
