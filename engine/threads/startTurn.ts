import type { ThreadSummary, TurnRecord } from '#engine/records.ts'
import type { Store } from '#engine/store/store.ts'
import type { Writing } from '#engine/store/writer.ts'
import { beginTurn, type Message } from './begin.ts'
import { addEvents } from './events.ts'
import type { Start } from './providerTurn.ts'
import type { Runner } from './runner.ts'
import { saveThread } from './threads.ts'

export interface StartNeeds {
  store: Pick<Store, 'alive'>
  runner: Pick<Runner, 'start'>
  /** As `catalog.forNewThreads` says it. */
  usual: Pick<ThreadSummary, 'model' | 'model_provider'> | null
}

/** `workspace`: as `findFolder` has found it. The rest is as the conversation is set. */
export type Starting = Pick<Start, 'workspace'> & Partial<Pick<Start, 'model' | 'provider' | 'effort' | 'kind'>>

/**
 * Begins a turn of this Engine in the write that is under way, after `store.enter`. `go` is to be called once that is kept:
 * only then does anybody work. Null when the conversation is gone.
 */
export function startTurn(
  sql: Writing,
  thread: ThreadSummary,
  message: Message,
  { store, runner, usual, ...given }: StartNeeds & Starting,
  at: string,
): { turn: TurnRecord; go(): void } | null {
  store.alive.sign(sql, at)
  if (usual && !thread.model && !thread.model_provider && !thread.executor) keepModel(sql, thread, usual, at)
  const turn = beginTurn(sql, thread.id, store.alive.id, message, at)
  if (!turn) return null
  const model = given.model ?? thread.model ?? null
  const effort = given.effort ?? thread.reasoning_effort ?? null
  const start = { threadId: thread.id, turnId: turn.id, ...message, ...given, model, effort }
  return { turn, go: () => runner.start(start) }
}

/** A conversation goes on with the model that it has begun with, whatever others begin with later. */
function keepModel(sql: Writing, thread: ThreadSummary, usual: NonNullable<StartNeeds['usual']>, at: string) {
  const kept = { ...thread, ...usual }
  saveThread(sql, kept)
  addEvents(sql, thread.id, [{ event: 'thread.updated', payload: { thread: kept, changes: usual } }], at)
}
