/**
 * Applies one event of the Engine. Whatever is in it, it has been heard: `engineSeq` moves on even where the event is
 * unknown or its payload broken, and an event that was heard before changes nothing at all.
 */
import { type EngineEvent, type EventName, type Payload, readPayload } from '#renderer/foundation/wire/events.ts'
import { agentCompleted, agentProgressed, agentSpawned, agentSpoke } from './agentEvents.ts'
import { approvalDecided, approvalRequired, approvalTimedOut, grantAdded, grantRevoked } from './approvals.ts'
import { gateDecided, retryApproved, reviewPaused } from './autoReview.ts'
import { applyItem, toolEntryForCall, upsertEntry } from './entries.ts'
import { agentUsed, threadUpdated, titled } from './settingsEvents.ts'
import { steerDropped, steered } from './steers.ts'
import {
  activityCompleted,
  activityStarted,
  contentRefused,
  interruptRequested,
  storeFailed,
  turnArtifacts,
  turnCompleted,
  turnStarted,
  turnUsage,
} from './turns.ts'
import type { ThreadState } from './types.ts'
import { closeUserInput, openUserInput } from './userInputs.ts'

/** `at` is the event's time; it stands in every record that the event makes. */
type Reduce<Sent> = (state: ThreadState, payload: Sent, event: EngineEvent, at: string | null) => ThreadState
type ReduceRaw = (state: ThreadState, event: EngineEvent, at: string | null) => ThreadState

const itemChanged: Reduce<Payload<'item.started'>> = (state, { item }, _event, at) => applyItem(state, item, at)

/** Events whose payload has a rule. */
const checked: { [Name in EventName]: Reduce<Payload<Name>> } = {
  'turn.started': turnStarted,
  'turn.completed': turnCompleted,
  'turn.steered': steered,
  'turn.steer_dropped': steerDropped,
  'turn.usage': turnUsage,
  'item.started': itemChanged,
  'item.completed': itemChanged,
  'item.failed': itemChanged,
  'item.interrupted': itemChanged,
  'item.canceled': itemChanged,
  'item.delta': textStreamed,
  'tool.execution_started': executionStarted,
  'approval.required': approvalRequired,
  'approval.decided': approvalDecided,
  'approval.timeout': approvalTimedOut,
  'approval.grant_added': grantAdded,
  'approval.grant_revoked': grantRevoked,
  'user_input.required': openUserInput,
  'user_input.answered': closeUserInput('answered'),
  'user_input.canceled': closeUserInput('canceled'),
  'agent.spawned': agentSpawned,
  'agent.progress': agentProgressed,
  'agent.completed': agentCompleted,
  'agent.message': agentSpoke,
  'runtime.store_failure': storeFailed,
  'tool.gate_decision': gateDecided,
  tool_gate_decision: gateDecided,
  'auto_review.paused': reviewPaused,
  'auto_review.retry_approved': retryApproved,
  'operation.activity_started': activityStarted,
  'operation.activity_completed': activityCompleted,
}

const goalChanged: ReduceRaw = (state) => ({ ...state, goalRevision: state.goalRevision + 1 })

/** Events that are read as they were sent. */
const raw = new Map<string, ReduceRaw>([
  ['thread_goal_updated', goalChanged],
  ['thread_goal_cleared', goalChanged],
  ['turn.artifacts', turnArtifacts],
  ['turn.interrupt_requested', interruptRequested],
  ['turn.agent_usage', agentUsed],
  ['thread.updated', threadUpdated],
  ['conversation_title', titled],
  ['conversation.title', titled],
  ['content_filter_refusal', contentRefused],
  ['turn.content_filter_refusal', contentRefused],
])

const hasRule = (name: string): name is EventName => Object.hasOwn(checked, name)

export function reduceEngineEvent(state: ThreadState, event: EngineEvent): ThreadState {
  if (event.seq <= state.engineSeq) return state
  const next = apply(state, event, event.timestamp ?? event.created_at ?? null)
  if (next === state) return { ...state, engineSeq: event.seq }
  // A state that differs was made just now, and nobody else has it. Copying it once more would double the cost of a word.
  next.engineSeq = event.seq
  return next
}

function apply(state: ThreadState, event: EngineEvent, at: string | null): ThreadState {
  const name = event.event
  if (!hasRule(name)) return raw.get(name)?.(state, event, at) ?? state
  const payload = readPayload(name, event)
  return payload ? (checked[name] as Reduce<typeof payload>)(state, payload, event, at) : state
}

/** Words of a reply or of a thought, as they are written. */
function textStreamed(
  state: ThreadState,
  { delta, kind }: Payload<'item.delta'>,
  event: EngineEvent,
  at: string | null,
): ThreadState {
  const { item_id: id, turn_id: turnId = null } = event
  if (!id || (state.stoppingTurnId !== null && state.stoppingTurnId === turnId)) return state
  const entry = state.entries.get(id)
  if (entry?.kind === 'reply' || entry?.kind === 'reasoning') {
    return upsertEntry(state, { ...entry, text: entry.text + delta, streaming: true })
  }
  // A thought needs its item; a reply can begin without.
  if (entry || kind === 'agent_reasoning') return state
  return upsertEntry(state, { kind: 'reply', id, turnId, text: delta, streaming: true, at })
}

/** A call that waited begins to run. */
function executionStarted(
  state: ThreadState,
  { item, execution_id }: Payload<'tool.execution_started'>,
  event: EngineEvent,
  at: string | null,
): ThreadState {
  if (item) return applyItem(state, item, at)
  const entry = state.entries.get(event.item_id ?? toolEntryForCall(state, execution_id) ?? '')
  if (entry?.kind !== 'tool' || entry.item.status !== 'queued') return state
  const started_at = at ?? entry.item.started_at ?? null
  return upsertEntry(state, { ...entry, item: { ...entry.item, status: 'in_progress', started_at } })
}
