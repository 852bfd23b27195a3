/** Turns: how they begin and end, how long they take and what they cost, and the notice of one that failed. */
import { costUsd, type EngineTurn } from '#core/engine/conversation.ts'
import type { EngineEvent, Payload } from '#renderer/foundation/wire/events.ts'
import { isRecord, type PersonRef } from '#core/records/open.ts'
import { start } from './clip.ts'
import { addNotice, lastEntryOfTurn, stopStreaming, upsertEntry } from './entries.ts'
import { idle, withTurn } from './state.ts'
import { isRefusalReason } from './tools.ts'
import type { NoticeEntry, Refusal, ThreadEntry, ThreadState, ThreadTurn, TurnEnd, TurnTiming } from './types.ts'
import { closeTurnInputs } from './userInputs.ts'

/**
 * Zero, negative numbers and NaN become null like a missing value, so that a following ?? goes on
 * to the next source instead of stopping at 0.
 */
const positive = (value: number | null | undefined) => (value && value > 0 ? value : null)

/**
 * For most fields the turn's own value comes first, then its usage, then what was known before. A
 * turn told with fewer details thus keeps the sums that turnUsage has gathered.
 */
export function turnTiming(turn: EngineTurn, previous?: TurnTiming): TurnTiming {
  const { usage } = turn
  const startedAt = turn.started_at ?? previous?.startedAt ?? null
  const endedAt = turn.ended_at ?? null
  // From 10:00:00 to 10:00:05 this gives 5000. An unreadable date gives NaN and so null. The
  // earlier duration counts only while the start or the end is missing.
  const measured =
    startedAt && endedAt ? positive(Date.parse(endedAt) - Date.parse(startedAt)) : positive(previous?.durationMs)
  return {
    startedAt,
    endedAt,
    durationMs: positive(turn.duration_ms ?? usage?.duration_ms) ?? measured,
    firstTokenMs: turn.first_token_ms ?? usage?.first_token_ms ?? previous?.firstTokenMs ?? null,
    requestMs: turn.request_ms ?? usage?.request_ms ?? previous?.requestMs ?? null,
    costUsd:
      turn.cost_usd ?? costUsd(turn.cost) ?? usage?.cost_usd ?? costUsd(usage?.cost) ?? previous?.costUsd ?? null,
    reasoningTokens: usage?.reasoning_tokens ?? previous?.reasoningTokens ?? null,
    cacheWriteTokens:
      usage?.prompt_cache_write_tokens ?? usage?.cache_write_tokens ?? previous?.cacheWriteTokens ?? null,
  }
}

/**
 * A list of 1000 passes; one of 1001 is dropped whole, not cut. Undefined means that there is no
 * usable list, while an empty array is a valid one.
 */
const artifactsOf = (artifacts: unknown) =>
  Array.isArray(artifacts) && artifacts.length <= 1000 ? artifacts : undefined

/**
 * The list of ids is left out of the stored record; its first id lives on as initialItemId, which
 * tells the message that opened the turn.
 */
const withoutItems = ({ item_ids, ...turn }: EngineTurn): EngineTurn => turn

/** The record of a turn that the Engine told whole. */
export const turnOf = (turn: EngineTurn, previous: ThreadTurn | undefined, author: PersonRef | null): ThreadTurn => ({
  id: turn.id,
  status: turn.status,
  author,
  initialItemId: turn.item_ids?.[0] ?? previous?.initialItemId,
  artifacts: artifactsOf(turn.artifacts),
  latestCallOutput: previous?.latestCallOutput,
  told: withoutItems(turn),
  ...turnTiming(turn, previous),
})

/**
 * Null means not known yet, which differs from a measured 0: turnUsage leaves a null sum as null
 * until a number arrives.
 */
const untimed: TurnTiming = {
  startedAt: null,
  endedAt: null,
  durationMs: null,
  firstTokenMs: null,
  requestMs: null,
  costUsd: null,
  reasoningTokens: null,
  cacheWriteTokens: null,
}

/**
 * Builds the record without looking at a previous one, so no times or costs are carried over. The
 * untimed fields are spread first because startedAt must overwrite its null. Resetting operations
 * also clears the failure that the turn before left on show.
 */
export const turnStarted = (state: ThreadState, { turn, author }: Payload<'turn.started'>): ThreadState => ({
  ...state,
  // Nobody works on the tasks of an earlier turn until it says so.
  todoRevision: state.todoRevision + 1,
  turns: withTurn(state.turns, {
    ...untimed,
    id: turn.id,
    status: turn.status,
    author: author ?? turn.author ?? null,
    initialItemId: turn.item_ids?.[0],
    startedAt: turn.started_at ?? null,
    told: withoutItems(turn),
  }),
  activeTurnId: turn.id,
  lastOutcome: null,
  operations: idle,
  ended: null,
})

/** Null for a turn that was stopped: nobody needs to be told of that. */
export function endOf(turn: EngineTurn, at: string | null, seq: number): TurnEnd | null {
  const failed = turn.status === 'failed'
  if (!failed && turn.status !== 'completed') return null
  // The event's time stands in only if the turn has no ended_at. A missing or blank error ends up
  // as null, so a reader needs to test for one empty value only.
  return { turn: turn.id, at: turn.ended_at ?? at, failed, reason: start(turn.error?.trim() ?? '', 300) || null, seq }
}

/**
 * Works in steps, each on the state of the one before: record the turn, close its inputs and clear
 * the markers, stop its streaming, and last add a notice if it failed.
 */
export function turnCompleted(
  state: ThreadState,
  { turn }: Payload<'turn.completed'>,
  event: EngineEvent,
  at: string | null,
): ThreadState {
  // Read before the record is replaced, since turnOf takes from it the first item, the latest
  // call's output and times that the turn doesn't repeat. Its author also wins over the one in the
  // completed turn.
  const previous = state.turns.get(turn.id)
  const recorded = {
    ...state,
    goalRevision: state.goalRevision + 1,
    todoRevision: state.todoRevision + 1,
    turns: withTurn(state.turns, turnOf(turn, previous, previous?.author ?? turn.author ?? null)),
  }
  // The markers are cleared only if they name this turn. If turn_1 ends while turn_2 is active,
  // activeTurnId stays turn_2.
  const closed: ThreadState = {
    ...closeTurnInputs(recorded, turn.id, at),
    activeTurnId: state.activeTurnId === turn.id ? null : state.activeTurnId,
    stoppingTurnId: state.stoppingTurnId === turn.id ? null : state.stoppingTurnId,
    ended: endOf(turn, at, event.seq),
    // The Vuzez goes on showing what has failed.
    operations: turn.status === 'failed' ? { ...idle, failed: state.operations.failed } : idle,
  }
  return addTurnFailureNotice(stopStreaming(closed, turn.id), turn)
}

/** Somebody asked the turn to stop. What it still writes is not shown; its end brings the whole text. */
export function interruptRequested(state: ThreadState, event: EngineEvent): ThreadState {
  const { activeTurnId } = state
  // An event without a turn, or for another one, returns the very same state. The turn stays
  // active after a stop request; turnCompleted clears both markers.
  if (!activeTurnId || event.turn_id !== activeTurnId) return state
  return stopStreaming({ ...state, stoppingTurnId: activeTurnId }, activeTurnId)
}

export function turnArtifacts(state: ThreadState, { thread_id, turn_id, payload }: EngineEvent): ThreadState {
  const turn = state.turns.get(turn_id ?? '')
  // The payload must name the same turn as the event around it, or its list is ignored.
  const artifacts = isRecord(payload) && payload.turn_id === turn_id ? artifactsOf(payload.artifacts) : undefined
  // An empty array gets past this check and replaces the earlier list; undefined leaves the state
  // as it is.
  if (thread_id !== state.threadId || !turn || !artifacts) return state
  return { ...state, turns: withTurn(state.turns, { ...turn, artifacts }) }
}

/** One call of the model has ended: times and cost of the turn add up. */
export function turnUsage(
  state: ThreadState,
  payload: Payload<'turn.usage'>,
  { turn_id, seq }: EngineEvent,
): ThreadState {
  const turn = state.turns.get(turn_id ?? '')
  // The seq guard keeps a repeated event from being added twice: after seq 7, events with 7 or
  // lower are skipped. Usage that comes after the turn's end is skipped too, as the turn is no
  // longer active.
  if (!turn || turn.id !== state.activeTurnId || (turn.latestCallOutput?.seq ?? 0) >= seq) return state
  const { usage } = payload
  const request = payload.request_ms ?? usage.request_ms
  const cost = payload.cost_usd ?? costUsd(payload.cost) ?? usage.cost_usd ?? costUsd(usage.cost)
  // A missing number leaves the sum alone, so null stays null; null plus 80 is 80, and 120 plus 80
  // is 200.
  const plus = (sum: number | null, more: number | null | undefined) =>
    typeof more === 'number' ? (sum ?? 0) + more : sum
  // Only request time and cost are added up. Duration and token counts are replaced by the newest
  // value told, and the first positive firstTokenMs stays: 400 is kept when a later call says 250.
  return {
    ...state,
    turns: withTurn(state.turns, {
      ...turn,
      latestCallOutput: { seq, tokens: usage.output_tokens },
      firstTokenMs: positive(turn.firstTokenMs) ?? payload.first_token_ms ?? usage.first_token_ms ?? turn.firstTokenMs,
      requestMs: plus(turn.requestMs, request),
      durationMs: positive(payload.duration_ms ?? usage.duration_ms) ?? turn.durationMs,
      costUsd: plus(turn.costUsd, cost),
      reasoningTokens: usage.reasoning_tokens ?? turn.reasoningTokens,
      cacheWriteTokens: usage.prompt_cache_write_tokens ?? usage.cache_write_tokens ?? turn.cacheWriteTokens,
    }),
  }
}

/**
 * An event that names no turn counts for the active one; without an active turn nothing matches.
 */
const isOfActiveTurn = ({ activeTurnId }: ThreadState, { turn_id }: EngineEvent) =>
  activeTurnId !== null && (turn_id ?? activeTurnId) === activeTurnId

export function activityStarted(
  state: ThreadState,
  { span_id: id, activity_kind: kind, observed_at }: Payload<'operation.activity_started'>,
  event: EngineEvent,
  at: string | null,
): ThreadState {
  const { spans } = state.operations
  // A span that is already listed is not added again, so a repeated start keeps its first time.
  if (!isOfActiveTurn(state, event) || spans.some((span) => span.id === id)) return state
  const observed = Date.parse(observed_at ?? at ?? '')
  // Date.parse gives NaN for an empty or unreadable time; the event's seq then takes its place,
  // which keeps NaN out of the state.
  const span = { id, kind, at: Number.isFinite(observed) ? observed : event.seq }
  // New spans go to the end, where signalKind looks for the current one. With a 33rd the oldest
  // falls out, so the list stays bounded even if ends don't arrive.
  return { ...state, operations: { ...state.operations, spans: [...spans, span].slice(-32) } }
}

export function activityCompleted(
  state: ThreadState,
  { span_id: id, activity_kind: kind, outcome }: Payload<'operation.activity_completed'>,
  event: EngineEvent,
): ThreadState {
  if (!isOfActiveTurn(state, event)) return state
  const spans = state.operations.spans.filter((span) => span.id !== id)
  // A later success doesn't clear a failure; it stays until another failure replaces it or
  // operations is reset. Id and kind come from the event, so this works even for a span no longer
  // in the list.
  const failed = outcome === 'failed' ? { id, kind } : state.operations.failed
  return { ...state, operations: { spans, failed } }
}

/** A provider's refusal that stands in an error text only. */
export function refusalFromError(text: string): Refusal | null {
  // Takes what stands between the backticks, in lower case: "Provider stop reason `ABC`" gives
  // abc. Without a match the reason is undefined.
  const reason = /provider stop reason `([^`]*)`/i.exec(text)?.[1]?.toLowerCase()
  return isRefusalReason(reason) ? { reason: reason!, message: null } : null
}

/**
 * With one id for each turn, addTurnFailureNotice can tell that a refusal has already been shown,
 * whichever way it came.
 */
export const refusalNoticeId = (turnId: string) => `notice:refusal:${turnId}`

function refusalNotice(id: string, refusal: Refusal, at: string | null): NoticeEntry {
  // The provider's own message comes first. A reason that isRefusalReason knows is not shown as
  // text, so alone it leads to the plain wording; an unknown one is shown.
  const reason = refusal.message ?? (isRefusalReason(refusal.reason) ? null : refusal.reason)
  const key = reason ? 'chatbot.safety_refusal_reason' : 'chatbot.safety_refusal'
  const vars: Record<string, string> = reason ? { reason } : {}
  return { kind: 'notice', id, tone: 'error', key, vars, subject: null, at, refusal }
}

export const addRefusalNotice = (
  state: ThreadState,
  turnId: string | null | undefined,
  refusal: Refusal,
  at: string | null,
  fallbackId: string,
  anchor: string | null = null,
) => upsertEntry(state, refusalNotice(turnId ? refusalNoticeId(turnId) : fallbackId, refusal, at), anchor)

export function contentRefused(state: ThreadState, { payload, turn_id, seq }: EngineEvent, at: string | null) {
  // A payload that isn't a record still makes a notice, with reason and message both null and
  // therefore the plain wording.
  const sent = isRecord(payload) ? payload : {}
  return addRefusalNotice(
    state,
    turn_id,
    { reason: trimmed(sent.reason), message: trimmed(sent.refusal) },
    at,
    refusalNoticeId(`seq:${seq}`),
  )
}

/**
 * Accepts anything: what isn't a string, or is blank, becomes null.
 */
const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() || null : null)

export function turnFailureNotice(turn: EngineTurn, error: string): NoticeEntry {
  const message = trimmed(turn.refusal)
  const reason = trimmed(turn.stop_reason)
  // Looks at the refusal message, then the stop reason, and at the error text only if neither
  // settles it. With a message present, even an unknown reason is kept.
  const refusal = message || isRefusalReason(reason) ? { reason, message } : refusalFromError(error)
  const at = turn.ended_at ?? null
  if (refusal) return refusalNotice(refusalNoticeId(turn.id), refusal, at)
  return {
    kind: 'notice',
    id: `notice:turn:${turn.id}`,
    tone: 'error',
    key: error ? 'notice.turn_failed' : 'notice.stopped_early',
    vars: error ? { reason: error } : {},
    subject: null,
    at,
  }
}

/** An item of the turn that says the same. */
export const showsError = (entry: ThreadEntry, turnId: string, error: string) =>
  entry.kind === 'tool' &&
  entry.turnId === turnId &&
  entry.item.kind === 'error' &&
  entry.item.metadata?.visibility !== 'internal' &&
  (entry.item.detail === error || entry.item.summary === error)

export function addTurnFailureNotice(state: ThreadState, turn: EngineTurn): ThreadState {
  // A refusal notice from contentRefused has the same id, so a failed turn isn't reported a second
  // time.
  if (turn.status !== 'failed' || state.entries.has(refusalNoticeId(turn.id))) return state
  const error = turn.error?.trim() ?? ''
  // Compares only when there is an error text, because an empty one could match an item whose
  // detail is empty.
  if (error && state.entries.all.some((entry) => showsError(entry, turn.id, error))) return state
  return upsertEntry(state, turnFailureNotice(turn, error), lastEntryOfTurn(state, turn.id))
}

/** The Engine couldn't write something down. Once a turn is enough to know. */
export function storeFailed(state: ThreadState, _payload: unknown, event: EngineEvent, at: string | null) {
  // Without any turn to name, the event's seq makes the id, as in notice:store:57, so such
  // failures are told one by one.
  const id = `notice:store:${event.turn_id ?? state.activeTurnId ?? event.seq}`
  return !state.entries.has(id) ? addNotice(state, { id, key: 'notice.store_failure', tone: 'error', at }) : state
}
