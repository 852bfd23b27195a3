/** Sets of questions in the state: when they open, close, and have an entry of their own. */
import type { EngineEvent, Payload } from '#renderer/foundation/wire/events.ts'
import { setAgentWaiting } from './agents.ts'
import { upsertEntry } from './entries.ts'
import { parseQuestions, questionEntryId, questionToolEntry } from './questions.ts'
import { withValue } from './state.ts'
import type { ThreadState, ThreadUserInput } from './types.ts'

/** Only a set that no item of the transcript stands for. */
export function addQuestionEntry(state: ThreadState, input: ThreadUserInput): ThreadState {
  const id = questionEntryId(input.id)
  if (input.closed || state.entries.has(id) || questionToolEntry(state, input)) return state
  return upsertEntry(state, { kind: 'question', id, turnId: input.turnId || null, inputId: input.id })
}

/** The turn is over, and with it what it asked. An item that asked shows by itself how that ended. */
export function closeTurnInputs(state: ThreadState, turnId: string, at: string | null): ThreadState {
  const open = [...state.userInputs.values()].filter((input) => !input.closed && input.turnId === turnId)
  if (!open.length) return state
  const userInputs = new Map(state.userInputs)
  for (const input of open) {
    if (questionToolEntry(state, input)) userInputs.delete(input.id)
    else userInputs.set(input.id, { ...input, closed: 'canceled', closedAt: at })
  }
  return { ...state, userInputs }
}

/** A set that comes again is another round of the same. */
export function openUserInput(
  state: ThreadState,
  { id, input_id, request, delivery_error, agent_id }: Payload<'user_input.required'>,
  event: EngineEvent,
  at: string | null,
): ThreadState {
  const inputId = input_id || id
  if (!inputId) return state
  const earlier = state.userInputs.get(inputId)
  const input: ThreadUserInput = {
    id: inputId,
    turnId: event.turn_id ?? earlier?.turnId ?? '',
    agentId: agent_id ?? earlier?.agentId ?? null,
    questions: parseQuestions(request),
    seq: event.seq,
    problem: delivery_error?.trim() || null,
    closed: null,
    at: earlier?.at ?? at,
    closedAt: null,
  }
  const next = addQuestionEntry({ ...state, userInputs: withValue(state.userInputs, inputId, input) }, input)
  return setAgentWaiting(next, input.agentId, inputId, true)
}

export const closeUserInput =
  (closed: 'answered' | 'canceled') =>
  (
    state: ThreadState,
    { id, input_id }: Payload<'user_input.answered'>,
    _event: EngineEvent,
    at: string | null,
  ): ThreadState => {
    const input = state.userInputs.get(input_id || id || '')
    if (!input) return state
    const userInputs = withValue(state.userInputs, input.id, { ...input, closed, closedAt: at })
    return setAgentWaiting({ ...state, userInputs }, input.agentId, input.id, false)
  }
