/** What a person does with cloud computers: starting them, which can take minutes, stopping and erasing them. */
import { z } from '#core/schema.ts'
import { type Clock, pause, systemClock } from '#core/clock.ts'
import { anything, isRecord, orNull, read, record, words } from '#core/records/open.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { codeOf, isDone } from '#renderer/foundation/failure/failure.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type {
  CloudComputers,
  ComputerWait,
  ComputerWaitReason,
} from '#renderer/foundation/thread/commands/cloudComputers.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import { RemoteOperationResult } from '#renderer/foundation/wire/remote.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { askPlatform, type PlatformHost, readPlatformRefusal } from './call.ts'
import { type ComputerUsage, platformCode, readComputerTrouble, readComputerUsage } from './records.ts'

/**
 * The id is encoded, `rest` is not: it must be a fixed path that brings its own slash.
 */
const pathTo = (computerId: string, rest = '') => `/api/computers/${encodePathSegment(computerId)}${rest}`

/** Says nothing when it can't be read. */
export async function loadComputerUsage(host: PlatformHost, computerId: string): Promise<ComputerUsage> {
  const answer = await askPlatform(host, 'GET', pathTo(computerId, '/usage'))
  // Silence and any status but 200 both reach the reader as null.
  return readComputerUsage(answer?.status === 200 ? answer.body : null, computerId)
}

type Refused = { kind: 'refused'; code: string | null } | { kind: 'reauth' }

/**
 * Just for an answer that is a clear no. Callers first sort out silence, 404 and the statuses that
 * leave open what has happened.
 */
function refusedBy(answer: RequestResult): Refused {
  const code = platformCode(readPlatformRefusal(answer).code)
  return code === 'reauth_required' ? { kind: 'reauth' } : { kind: 'refused', code }
}

const flag = z.boolean().optional()
const Erased = record(() => ({ deleted: flag, archived: flag, computerId: words.optional() }))

/** With all files that are only there. 'pending': the platform still works on it. */
export async function eraseComputer(
  host: PlatformHost,
  computerId: string,
): Promise<{ kind: 'erased' | 'pending' | 'unknown' } | Refused> {
  const answer = await askPlatform(host, 'DELETE', pathTo(computerId), { body: { discardFiles: true } })
  // After silence or a server error the computer may or may not be gone, so this is no refusal.
  // 501 is left out: it says that the server can't do this at all, which is one.
  if (!answer?.status || (answer.status >= 500 && answer.status !== 501)) return { kind: 'unknown' }
  // Erasing again what is already gone ends well.
  if (answer.status === 404) return { kind: 'erased' }
  if (!isDone(answer)) return refusedBy(answer)
  const told = read(Erased, answer.body)
  // An answer may leave the id out, but one that names another computer isn't believed.
  if (!told || (told.computerId !== undefined && told.computerId !== computerId)) return { kind: 'unknown' }
  // A success that confirms neither stays 'unknown'.
  return { kind: told.deleted ? 'erased' : told.archived ? 'pending' : 'unknown' }
}

const Paused = record(() => ({
  pending: orNull(z.string().max(80)),
  computer: orNull(
    record(() => ({
      id: words,
      status: words.optional(),
      holdReasons: z.array(z.unknown()).optional().catch(undefined),
    })),
  ),
}))

/** 'waiting': it stops by itself as soon as nothing runs there. */
export async function pauseComputer(
  host: PlatformHost,
  computerId: string,
): Promise<{ kind: 'stopped' | 'waiting' | 'gone' | 'unconfirmed' } | Refused> {
  const answer = await askPlatform(host, 'POST', pathTo(computerId, '/pause'), { body: {} })
  // A timeout or a rate limit doesn't tell whether the computer still runs, so both go with the
  // server errors and not with the refusals.
  if (!answer?.status || answer.status >= 500 || answer.status === 408 || answer.status === 429)
    return { kind: 'unconfirmed' }
  if (answer.status === 404) return { kind: 'gone' }
  if (!isDone(answer)) return refusedBy(answer)
  const { pending, computer } = read(Paused, answer.body) ?? {}
  // Stricter than erasing: the answer must name this computer. An unreadable body ends here too,
  // as it yields no computer.
  if (computer?.id !== computerId) return { kind: 'unconfirmed' }
  if (pending === 'awaiting_provider_idle' && computer.status === 'running') return { kind: 'waiting' }
  const isOff = computer.status === 'suspended' || computer.status === 'failed'
  // Stopped takes three things at once: nothing pending, a status that means off, and no reason to
  // hold it. A suspended computer held for 'terminal' is still unconfirmed.
  return { kind: !pending && isOff && !computer.holdReasons?.length ? 'stopped' : 'unconfirmed' }
}

// Starting ---------------------------------------------------------------------------------------------------------------

export const START_WAIT_LIMIT_MS = 600_000

export interface StartOptions {
  operationKey?: OperationKey
  accountId?: string
}

/**
 * 'waiting' alone makes waitForComputer ask again; the other kinds end it. A single start gives up
 * only over 'setup', the other reasons come from a wait that ran out.
 */
export type ComputerStartResult =
  | { kind: 'started'; workLost: boolean }
  | { kind: 'waiting'; reason: ComputerWaitReason; retryAfterSeconds: number }
  | { kind: 'gave_up'; reason: ComputerWaitReason }
  | { kind: 'failed' }

/**
 * A flag that can't be read counts as missing and doesn't spoil the rest. The seconds are let
 * through as they are, because each use below checks them in its own way.
 */
const Starting = record(() => ({
  queued: flag.catch(undefined),
  workLost: flag.catch(undefined),
  details: orNull(record(() => ({ code: words.optional(), retryAfterSeconds: anything, autoRetry: flag }))),
}))

/**
 * Rounds first, then keeps within 5 and 120: 7.6 gives 8, and 1 gives 5. What is no finite number
 * gives the fallback.
 */
const clampRetrySeconds = (value: unknown, fallback: number) =>
  typeof value === 'number' && Number.isFinite(value) ? Math.min(120, Math.max(5, Math.round(value))) : fallback

/**
 * Some refusals only mean "not yet". They are recognised by status and code before the general
 * check for success, which would turn them all into 'failed'.
 */
export async function startComputer(
  host: PlatformHost,
  computerId: string,
  options: StartOptions = {},
): Promise<ComputerStartResult> {
  const answer = await askPlatform(host, 'POST', pathTo(computerId, '/start'), { body: {}, ...options })
  if (!answer) return { kind: 'failed' }
  const { status } = answer
  const code = codeOf(answer)
  const waiting = (reason: ComputerWaitReason, retryAfterSeconds: number) =>
    ({ kind: 'waiting', reason, retryAfterSeconds }) as const
  if (status === 409 && code === 'computer_vm_preserving') return waiting('preserving', 10)

  const told = read(Starting, isRecord(answer.body) ? answer.body : {})
  const { code: why, retryAfterSeconds: seconds, autoRetry } = told?.details ?? {}
  const isPaced = status === 429 && code === 'computer_vm_start_rate_limited' && autoRetry === true
  // The platform sets this pace itself, so its number is kept unclamped, even below 5. Without a
  // positive whole number the answer falls through to the cases below.
  if (isPaced && Number.isSafeInteger(seconds) && (seconds as number) > 0) return waiting('pacing', seconds as number)
  if (status === 503 && code === 'computer_vm_capacity_unavailable')
    return waiting('capacity', clampRetrySeconds(seconds, 60))
  // Its log says why; another try would end the same way.
  if (code === 'computer_vm_setup_failed') return { kind: 'gave_up', reason: 'setup' }
  if (!isDone(answer)) return { kind: 'failed' }
  // A success may still only mean a place in the queue, so this must come before 'started'.
  if (told?.queued)
    return waiting(why === 'cloud_vm_limit_reached' ? 'limit' : 'capacity', clampRetrySeconds(seconds, 30))
  return { kind: 'started', workLost: told?.workLost === true }
}

/**
 * A `sleep` given here takes the place of the clock. `onWaiting` is called before each pause, and
 * not when the wait gives up.
 */
export interface WaitOptions extends StartOptions {
  signal?: AbortSignal
  limitMs?: number
  clock?: Clock
  sleep?(ms: number): Promise<void>
  onWaiting?(waiting: Extract<ComputerStartResult, { kind: 'waiting' }>): void
}

/** Whichever comes first. What the promise does afterwards is nobody's business any more. */
function raceAbort<Value>(promise: Promise<Value>, signal?: AbortSignal): Promise<Value | 'aborted'> {
  if (!signal) return promise
  // Once the abort has won, nobody listens to this promise; without a handler its later failure
  // would be reported as an unhandled rejection.
  promise.catch(() => {})
  if (signal.aborted) return Promise.resolve('aborted')
  return new Promise((done, failed) => {
    const abort = () => done('aborted')
    signal.addEventListener('abort', abort, { once: true })
    // One signal serves many rounds of a wait, so each round takes its listener away again.
    promise.then(done, failed).finally(() => signal.removeEventListener('abort', abort))
  })
}

/** Asks until it runs. Only the time between two questions counts against the limit. */
export async function waitForComputer(
  host: PlatformHost,
  computerId: string,
  options: WaitOptions = {},
): Promise<ComputerWait> {
  const { signal, limitMs = START_WAIT_LIMIT_MS, clock = systemClock, onWaiting, ...rest } = options
  const { sleep = (ms) => pause(clock, ms), operationKey, accountId } = rest
  // Picked out by hand, because startComputer spreads its options into the request: `sleep` must
  // not get in there, nor a key that is undefined.
  const start = { ...(operationKey && { operationKey }), ...(accountId && { accountId }) }
  for (let waited = 0; ; ) {
    if (signal?.aborted) return { kind: 'cancelled' }
    const result = await raceAbort(startComputer(host, computerId, start), signal)
    // The abort can come just as the answer does; asking the signal once more lets it win even
    // over a computer that has started.
    if (result === 'aborted' || signal?.aborted) return { kind: 'cancelled' }
    if (result.kind !== 'waiting') return result
    const waitMs = result.retryAfterSeconds * 1000
    // Checked before the pause, so nobody waits for a question that won't be asked. With the usual
    // limit of 600 seconds and waits of 120, five fit exactly, and the sixth 'waiting' gives up.
    if (waited + waitMs > limitMs) return { kind: 'gave_up', reason: result.reason }
    onWaiting?.(result)
    // An abort cuts the pause short, and the check at the top of the loop then ends it.
    await raceAbort(sleep(waitMs), signal)
    waited += waitMs
  }
}

/**
 * As a Record over all reasons it makes the type check fail for a new reason until both its texts
 * are there.
 */
const waitTexts: Record<ComputerWaitReason, { waiting: TextKey; gave_up: TextKey }> = {
  pacing: { waiting: 'environment.starting_computer', gave_up: 'environment.start_failed' },
  limit: { waiting: 'environment.waiting_computer', gave_up: 'environment.wait_gave_up' },
  capacity: { waiting: 'environment.waiting_capacity', gave_up: 'environment.capacity_gave_up' },
  preserving: { waiting: 'environment.preserving_wait', gave_up: 'environment.preserving_gave_up' },
  setup: { waiting: 'environment.starting_computer', gave_up: 'environment.setup_failed' },
}

export const startWaitText: CloudComputers['startWaitText'] = (reason, phase = 'waiting') => waitTexts[reason][phase]

/** What the person must know after a start: work of earlier may be gone. */
export async function workLossNotice(
  host: PlatformHost,
  computerId: string,
  { workLost }: { workLost: boolean },
  accountId?: string | null,
): Promise<string | null> {
  // When the start itself has told of the loss, nothing more need be asked.
  if (workLost) return translate('env.work_lost')
  const answer = await askPlatform(host, 'GET', pathTo(computerId, '/usage'), { ...(accountId && { accountId }) })
  const trouble = answer?.status === 200 ? readComputerTrouble(answer.body, computerId) : null
  if (trouble?.kind === 'work_lost') return translate('env.work_lost')
  // Other troubles give no notice here, and neither does usage that can't be had.
  return trouble?.kind === 'save_failed' ? translate('env.save_failed') : null
}

/** Null when there is none, or nobody says. */
export async function cloudThreadComputer(
  host: PlatformHost,
  conversationId: string,
  accountId?: string | null,
): Promise<string | null> {
  const path = `/v1/threads/${encodePathSegment(conversationId)}/computer`
  const answer = await askPlatform(host, 'GET', path, { ...(accountId && { accountId }) })
  const told = answer?.status === 200 ? read(RemoteOperationResult, answer.body) : null
  // The answer may leave the conversation out, but must not name another. An empty computer id
  // counts as none.
  return told && (!told.threadId || told.threadId === conversationId) ? told.computerId || null : null
}
