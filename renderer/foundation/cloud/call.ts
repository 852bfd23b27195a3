/** One request to the platform, and what came of it: what was asked for, or why there is none. Nothing here throws. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { isRecord, read } from '#core/records/open.ts'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import type { z } from '#core/schema.ts'
import { codeOf, isDone } from '#renderer/foundation/failure/failure.ts'

export type PlatformHost = Pick<HostApi, 'request'>

export interface PlatformRefusal {
  /** 0 when nobody has answered, or nothing was sent. */
  status: number
  /** Only ever compared. 'invalid': not sent, for what stands in it. 'unreadable': it was done, and the answer makes no sense. */
  code: string | null
  /** Meant for people. */
  message: string | null
}

/** `etag`: the revision of what was read, where a change must name it. */
export type PlatformResult<Value> =
  { ok: true; value: Value; etag?: string | undefined } | { ok: false; refusal: PlatformRefusal }

export type CallOptions = Pick<
  RequestEnvelope,
  'body' | 'operationKey' | 'ifMatch' | 'accountId' | 'accountIncarnation'
>

/** Who is signed in, and since when: what comes for anybody else comes too late. */
export type Account = Required<Pick<CallOptions, 'accountId' | 'accountIncarnation'>>

type Method = RequestEnvelope['method']

export const invalidRefusal = { ok: false, refusal: { status: 0, code: 'invalid', message: null } } as const

/** The answer is meant for them alone: if somebody else has signed in meanwhile, it isn't asked for. */
export const asPerson = (person: string | null | undefined) => (person ? { accountId: person } : {})

/** Asks all that it is given to ask for one person alone. */
export const asAccount = (host: PlatformHost, person: string): PlatformHost => ({
  request: (envelope) => host.request({ accountId: person, ...envelope }),
})

const firstWords = (values: readonly unknown[]) =>
  values.find((value): value is string => typeof value === 'string' && value !== '') ?? null

export function readPlatformRefusal(answer: RequestResult | null): PlatformRefusal {
  const body = isRecord(answer?.body) ? answer.body : {}
  const details = isRecord(body.details) ? body.details : {}
  const error = isRecord(body.error) ? body.error : {}
  return {
    status: answer?.status ?? 0,
    code: firstWords([body.code, details.code, error.code]),
    message: firstWords([body.message, error.message]),
  }
}

/** Null when nobody has answered. */
export const askPlatform = (
  host: PlatformHost,
  method: Method,
  path: string,
  options: CallOptions = {},
): Promise<RequestResult | null> => host.request({ target: 'platform', method, path, ...options }).catch(() => null)

export async function platformCall<Schema extends z.ZodType>(
  host: PlatformHost,
  method: Method,
  path: string,
  schema: Schema,
  options: CallOptions = {},
): Promise<PlatformResult<z.output<Schema>>> {
  const answer = await askPlatform(host, method, path, options)
  if (!answer || !isDone(answer)) return { ok: false, refusal: readPlatformRefusal(answer) }
  const value = read(schema, answer.body ?? {})
  if (value === null) return { ok: false, refusal: { status: answer.status, code: 'unreadable', message: null } }
  return { ok: true, value, ...(answer.etag && { etag: answer.etag }) }
}

/** There are no cloud computers for this person. */
export const isComputerRuntimeUnavailable = (answer: RequestResult | null): boolean =>
  answer?.status === 503 && codeOf(answer) === 'computer_runtime_unavailable'
