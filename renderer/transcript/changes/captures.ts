/** What the Engine has recorded of each call. It is asked once for each: what a call has done doesn't change any more. */
import { systemClock } from '#core/clock.ts'
import type { CallChanges } from '#core/engine/git.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { runWithConcurrencyLimit } from '#renderer/foundation/state/list/running.ts'

export interface CallRef {
  turn: string
  call: string
}

interface Capture {
  changes: CallChanges
  at: number
}

type Captures = Map<string, Capture>

/** Conversations that are remembered. */
const mostThreads = 3
const askedAtOnce = 6
/** After so long, one that nobody could tell is asked for again. */
const unavailableMs = 15_000

const known = new WeakMap<EngineHost, Map<string, Captures>>()

function capturesOf(host: EngineHost, thread: string): Captures {
  const threads = known.get(host) ?? new Map<string, Captures>()
  known.set(host, threads)
  const captures = threads.get(thread) ?? new Map<string, Capture>()
  // The one that was used last stands last.
  threads.delete(thread)
  threads.set(thread, captures)
  for (const old of threads.keys()) if (threads.size > mostThreads) threads.delete(old)
  return captures
}

const keyOf = ({ turn, call }: CallRef) => `${turn}/${call}`

export function readCaptures(host: EngineHost, thread: string, calls: readonly CallRef[]): (CallChanges | null)[] {
  const captures = capturesOf(host, thread)
  return calls.map((call) => captures.get(keyOf(call))?.changes ?? null)
}

const unread: CallChanges = { state: 'unavailable', reason: 'unread', files: [], truncated: false }

/** The Engine didn't say what a call has done, or nobody could read it. */
export const isUnread = ({ reason }: CallChanges): boolean => reason === 'unread'

/** Asks for those that nobody knows yet. Answers whether some call is still being worked out. */
export async function captureCallChanges(
  host: EngineHost,
  thread: string,
  calls: readonly CallRef[],
): Promise<boolean> {
  const captures = capturesOf(host, thread)
  const isSettled = (call: CallRef) => {
    const old = captures.get(keyOf(call))
    if (!old || old.changes.state === 'pending') return false
    const { state, reason } = old.changes
    // Nobody will ever know more of a call that can't be told from others.
    return state === 'captured' || reason === 'call_not_bounded' || systemClock.elapsed() - old.at < unavailableMs
  }
  const missing = calls.filter((call) => !isSettled(call))
  await runWithConcurrencyLimit(missing, askedAtOnce, async (call) => {
    const params = { id: thread, turn: call.turn, call: call.call }
    const told = await ask(host, 'GET /v1/threads/{id}/turns/{turn}/calls/{call}/changes', {
      params,
      query: { limit: 1000 },
    })
    captures.set(keyOf(call), { changes: told.body ?? unread, at: systemClock.elapsed() })
  })
  return missing.some((call) => captures.get(keyOf(call))?.changes.state === 'pending')
}

/** These are asked for again, if there is still something to learn about them. */
export function forgetUnavailable(host: EngineHost, thread: string, calls?: readonly CallRef[]): void {
  const captures = capturesOf(host, thread)
  const keys = calls?.map(keyOf) ?? [...captures.keys()]
  for (const key of keys) if (captures.get(key)?.changes.state !== 'captured') captures.delete(key)
}
