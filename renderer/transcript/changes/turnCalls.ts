/** Which calls of a turn may have changed files. */
import type { EngineItem } from '#core/engine/conversation.ts'
import { isDenied, isLive, isPlanTool, toolCategory, toolUseId } from '#renderer/foundation/thread/tools.ts'
import type { ThreadApproval } from '#renderer/foundation/thread/types.ts'
import type { CallRef } from './captures.ts'

export interface TurnCall extends CallRef {
  isWrite: boolean
}

export interface TurnCalls {
  calls: readonly TurnCall[]
  /** Others that the Engine keeps no record of: some of what they wrote may be missing, or nothing. */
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

const harmless = ['read', 'search', 'explore', 'browse']

export function collectTurnCalls(items: readonly EngineItem[], turn: string, denied: ReadonlySet<string>): TurnCalls {
  const calls = new Map<string, TurnCall>()
  let hasOthers = false
  let missesWrite = false
  for (const item of items) {
    const category = toolCategory(item)
    const call = toolUseId(item)
    if (category === null || isLive(item) || isDenied(item) || (call && denied.has(call))) continue
    const isWrite = category === 'write'
    if (!isWrite && category !== 'run') hasOthers ||= !harmless.includes(category) && !isPlanTool(item)
    else if (call) calls.set(call, { turn, call, isWrite: isWrite || calls.get(call)?.isWrite === true })
    else if (isWrite) missesWrite = true
    else hasOthers = true
  }
  return { calls: [...calls.values()], hasOthers, missesWrite }
}
