import type { ItemRecord, TurnRecord, TurnStatus } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Writing } from '#engine/store/writer.ts'
import { type Ask, ofTurn, openAsks, saveAsk, waitedFor } from './asks.ts'
import { addEvents, type NewEvent } from './events.ts'
import { waitingIn } from './helpers.ts'
import { newId } from './ids.ts'
import { itemIdsOf, openItems, saveItem } from './items.ts'
import { loadThread, runningIn, saveThread, setRunning } from './threads.ts'
import { loadTurn, saveTurn } from './turns.ts'

export interface Ending {
  status: Extract<TurnStatus, 'completed' | 'failed' | 'interrupted'>
  /** Why it failed, in words for the person. */
  error?: string
  /** How its folder stands now, if that is known. */
  folder?: { branch?: string; dirty: boolean } | null
  /** Items whose work goes on without it. */
  left?: ReadonlySet<string> | undefined
  at: string
}

/**
 * Ends a turn and everything in it that is still open, whoever ran it: its own Engine, or another one after that has
 * died. Texts keep what was written of them.
 */
export function endTurn(sql: Writing, threadId: string, turnId: string, ending: Ending) {
  const { status, error, folder, at } = ending
  const thread = loadThread(sql, threadId)
  const turn = loadTurn(sql, threadId, turnId)
  // Its name was damaged on the disk: nobody works on it all the same.
  if (!thread || !turn) return void setRunning(sql, threadId, null)
  const events: NewEvent[] = [
    ...cancelAsks(
      sql,
      openAsks(sql, threadId).filter((ask) => ask.turn),
      at,
    ),
    ...openItems(sql, threadId, turnId).map((item) => endItem(sql, threadId, item, ending)),
  ]
  if (error) events.push(addError(sql, threadId, turnId, error, at))
  const started = Date.parse(turn.started_at ?? turn.created_at)
  const ended: TurnRecord = {
    ...turn,
    status,
    ended_at: at,
    duration_ms: Math.max(0, Date.parse(at) - started - waitedFor(sql, threadId, turnId)),
    item_ids: itemIdsOf(sql, turnId),
    ...(runningIn(sql, threadId)?.stopping && { was_stopped: true }),
    ...(error ? { error } : {}),
  }
  saveTurn(sql, ended)
  const summary = {
    ...thread,
    latest_turn_status: status,
    pending_attention_count: waitingIn(sql, threadId),
    unread: true,
    updated_at: at,
  }
  saveThread(sql, folder ? { ...summary, branch: folder.branch, dirty: folder.dirty } : summary)
  setRunning(sql, threadId, null)
  events.push({ event: 'turn.completed', turn_id: turnId, payload: { turn: ended } })
  addEvents(sql, threadId, events, at)
}

/**
 * Ends all turns of an Engine, or of all of them. Compares names as they are read: one with a damaged letter is another for
 * the store, and its turn would never end.
 */
export function endTurns(sql: Writing, engine: string | null, ending: Ending) {
  const running = sql.all<{ id: string; runner: string; turn: string }>(
    'select id, runner, turn from threads where runner is not null',
  )
  for (const { id, runner, turn } of running) if ((engine ?? runner) === runner) endTurn(sql, id, turn, ending)
}

/** Takes back what the person was asked. */
export const cancelAsks = (sql: Sql, asks: readonly Ask[], at: string): NewEvent[] =>
  asks.map((ask) => {
    if (ask.kind === 'approval') {
      saveAsk(sql, { ...ask, answered_at: at, answer: { decision: 'deny', scope: 'once', cancelled: true } })
      return {
        event: 'approval.decided',
        turn_id: ask.turn,
        payload: { approval_id: ask.record.id, decision: 'deny', cancelled: true },
      }
    }
    saveAsk(sql, { ...ask, answered_at: at, answer: { cancelled: true } })
    return { event: 'user_input.canceled', ...ofTurn(ask), payload: { input_id: ask.record.input_id } }
  })

function endItem(sql: Sql, threadId: string, item: ItemRecord, { status: turn, left, at }: Ending): NewEvent {
  const said = item.kind === 'user_message'
  const text = item.kind === 'agent_message' || item.kind === 'agent_reasoning'
  const goesOn = left?.has(item.id) === true
  const status = said ? 'canceled' : goesOn || (text && turn === 'completed') ? 'completed' : 'interrupted'
  const metadata = { ...item.metadata, left_running: true }
  const ended: ItemRecord = { ...item, status, ended_at: at, ...(goesOn && { metadata }) }
  saveItem(sql, threadId, ended)
  const about = { turn_id: item.turn_id, item_id: item.id }
  // Words that came too late to be heard go back to the person.
  if (said) {
    return {
      event: 'turn.steer_dropped',
      ...about,
      payload: { turn_id: item.turn_id, input: item.detail ?? '', reason: 'turn_ended', item: ended },
    }
  }
  return { event: `item.${status}`, ...about, payload: { item: ended } }
}

function addError(sql: Sql, threadId: string, turnId: string, error: string, at: string): NewEvent {
  const [words = '', reason] = / ?\(provider stop reason `([^`]+)`\)/.exec(error) ?? []
  const item: ItemRecord = {
    id: newId('item'),
    turn_id: turnId,
    kind: 'error',
    status: 'failed',
    // Pages have words of their own for the reason.
    summary: error.replace(words, ''),
    detail: error,
    ...(reason && { metadata: { stop_reason: reason } }),
    started_at: at,
    ended_at: at,
  }
  saveItem(sql, threadId, item)
  return { event: 'item.failed', turn_id: turnId, item_id: item.id, payload: { item } }
}
