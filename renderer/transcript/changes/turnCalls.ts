/** Which calls of a turn may have changed files. */
import type { EngineItem } from '#core/engine/conversation.ts'
import { isDenied, isLive, mayChangeFiles, toolCategory, toolUseId } from '#renderer/foundation/thread/tools.ts'
import type { ThreadApproval } from '#renderer/foundation/thread/types.ts'
import type { CallRef } from './captures.ts'

export interface TurnCall extends CallRef {
  isWrite: boolean
}

export interface TurnCalls {
  calls: readonly TurnCall[]
  /** Others, which nobody can ask about: some of what they wrote may be missing, or nothing. */
  hasOthers: boolean
  /** A file was written, and nobody can ask by which call. */
  missesWrite: boolean
}

/** Calls that the person, or the time, has kept from running. They have changed nothing. */
export function deniedCallIds(approvals: ReadonlyMap<string, ThreadApproval>): ReadonlySet<string> {
  const denied = new Set<string>()
  const ran = new Set<string>()
  for (const { state, outcome, toolCallId: call } of approvals.values()) {
    if (!call) continue
    if (state === 'allowed') ran.add(call)
    else if (state === 'denied' || state === 'timed_out' || outcome === 'cancelled') denied.add(call)
  }
  // An agent program can ask more than once for the same one.
  return new Set([...denied].filter((call) => !ran.has(call)))
}

export function collectTurnCalls(items: readonly EngineItem[], turn: string, denied: ReadonlySet<string>): TurnCalls {
  const calls = new Map<string, TurnCall>()
  let hasOthers = false
  let missesWrite = false
  for (const item of items) {
    const call = toolUseId(item)
    if (!mayChangeFiles(item) || isLive(item) || isDenied(item) || (call && denied.has(call))) continue
    const isWrite = toolCategory(item) === 'write'
    if (call) calls.set(call, { turn, call, isWrite: isWrite || calls.get(call)?.isWrite === true })
    else if (isWrite) missesWrite = true
    else hasOthers = true
  }
  return { calls: [...calls.values()], hasOthers, missesWrite }
}
