/** What the Engine knows of the open conversation beside its transcript: turns, who runs it, how full its context is. */
import { createContext, useContext, useEffect, useMemo, useState } from 'react'
import type { ContextUsage } from '#core/engine/threads.ts'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { type OutsideAgent, parseExecutor } from '#renderer/foundation/state/summaries/executor.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { remembered } from '#renderer/foundation/thread/identity.ts'
import type { ThreadState } from '#renderer/foundation/thread/types.ts'
import { parseTurnRecord, type TurnUsageRecord } from './turnUsage.ts'

export interface ContextFill {
  /** 0 to 100. */
  percent: number
  pressure: string | null
}

export interface ThreadInfo {
  turns: ReadonlyMap<string, TurnUsageRecord>
  /** Null where the Engine's own agent does the work. */
  agent: OutsideAgent | null
  context: ContextFill | null
  turnOf(entryId: string): string | null
}

const unknown: ThreadInfo = { turns: new Map(), agent: null, context: null, turnOf: () => null }

/** Every message reads it: give it a new value only when something in it is new. */
export const ThreadInfoContext = createContext(unknown)

export const useThreadInfo = (): ThreadInfo => useContext(ThreadInfoContext)

/**
 * Of the open conversation; without `threadId`, as for a shared one, nothing is known. Turns and agent come with the
 * conversation itself, which is far too long to be read again for them. The context is asked for whenever no turn runs
 * and `reloadKey` is another.
 */
export function useThreadInfoLoader(
  api: EngineHost,
  threadId: string | null | undefined,
  reloadKey: string,
  idle: boolean,
): Omit<ThreadInfo, 'turnOf'> {
  const turns = useConversationPart(({ state }) => (state.threadId === threadId ? recordsOf(state.turns) : null))
  const executor = useConversationPart(({ state }) => (state.threadId === threadId ? state.executor : null))
  const agent = useMemo(() => parseExecutor(executor), [executor])
  const context = useContextFill(api, threadId, reloadKey, idle)
  return useMemo(() => ({ turns: turns ?? unknown.turns, agent, context }), [turns, agent, context])
}

const recordOf = remembered((told: object) => parseTurnRecord(told))

const recordsOf = remembered((turns: ThreadState['turns']): ThreadInfo['turns'] => {
  const records = new Map<string, TurnUsageRecord>()
  for (const { told } of turns.values()) {
    const record = told && recordOf(told)
    if (record) records.set(record.id, record)
  }
  return records
})

function useContextFill(api: EngineHost, threadId: string | null | undefined, reloadKey: string, idle: boolean) {
  const [known, setKnown] = useState<{ threadId: string; fill: ContextFill | null } | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another key is a reason to ask again
  useEffect(() => {
    if (!threadId || !idle) return
    let isOver = false
    void look(api, 'GET /v1/threads/{id}/context', { params: { id: threadId } }).then((context) => {
      if (!isOver && context) setKnown({ threadId, fill: fillOf(context) })
    })
    return () => {
      isOver = true
    }
  }, [api, threadId, reloadKey, idle])
  return known && known.threadId === threadId ? known.fill : null
}

const fillOf = ({ usage_percent: percent, pressure = null }: ContextUsage): ContextFill | null =>
  typeof percent === 'number' ? { percent: Math.min(100, Math.max(0, percent)), pressure } : null
