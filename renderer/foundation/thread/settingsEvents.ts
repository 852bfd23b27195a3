/** What the Engine tells of the thread itself: its title, model, mode and posture, and what the agent has used. */
import type { EngineEvent } from '#renderer/foundation/wire/events.ts'
import { isRecord } from '#core/records/open.ts'
import { normalizePosture } from './state.ts'
import type { AgentUsageSummary, ThreadState } from './types.ts'

const fields = (value: unknown) => (isRecord(value) ? value : {})
/**
 * Undefined, not null, marks a value of the wrong type, so that `??` goes on to the next source.
 * An empty text is still a text and stops the search.
 */
const text = (value: unknown) => (typeof value === 'string' ? value : undefined)
const flag = (value: unknown) => (typeof value === 'boolean' ? value : undefined)
/**
 * Zero is a real amount and stays, while negative numbers, NaN and infinity become null.
 */
const amount = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : null)

/** Posture and flag stay untouched where neither was sent. */
export function threadUpdated(state: ThreadState, { payload }: EngineEvent): ThreadState {
  const sent = fields(payload)
  const thread = fields(sent.thread)
  const changes = fields(sent.changes)
  /** An empty text clears. */
  const told = (name: string, known: string | null) => (text(thread[name]) ?? text(changes[name]) ?? known) || null
  const next = {
    ...state,
    title: text(thread.title) ?? state.title,
    model: told('model', state.model),
    modelProvider: told('model_provider', state.modelProvider),
    modelProviderId: told('model_provider_id', state.modelProviderId),
    reasoningEffort: told('reasoning_effort', state.reasoningEffort),
    mode: text(thread.mode) ?? text(changes.mode) ?? state.mode,
    executor: thread.executor ?? state.executor,
  }
  // The thread as a whole is asked before the list of changes, as for the fields above.
  const word = text(thread.permission_posture) ?? text(changes.permission_posture)
  const approves = flag(thread.auto_approve) ?? flag(changes.auto_approve)
  if (word === undefined && approves === undefined) return next

  const autoApprove = approves ?? state.autoApprove
  // A flag without a word can decide too: true gives 'full_access', while false gives null and
  // leaves the known posture. A word goes before the flag, so 'on-request' becomes 'ask' even with
  // true.
  const permissionPosture = normalizePosture(word, autoApprove) ?? state.permissionPosture
  return { ...next, ...resumed(state, permissionPosture), permissionPosture, autoApprove }
}

/** The automatic reviewer is no longer paused once the person has chosen another posture than being asked. */
export const resumed = ({ autoReviewPaused }: ThreadState, posture: string | null) => ({
  autoReviewPaused: posture && posture !== 'ask' ? null : autoReviewPaused,
})

export function titled(state: ThreadState, { payload }: EngineEvent): ThreadState {
  const sent = fields(payload)
  // A blank title is ignored here, whereas `threadUpdated` takes an empty one as sent. A blank
  // `title` also hides the one in `thread`, because only a missing text falls through.
  const title = (text(sent.title) ?? text(fields(sent.thread).title))?.trim()
  return title ? { ...state, title } : state
}

export function agentUsed(state: ThreadState, { payload }: EngineEvent): ThreadState {
  // `mergeAgentUsage` returns `previous` itself for a payload it can't use, and this comparison
  // then spares a new state.
  const agentUsage = mergeAgentUsage(state.agentUsage, payload)
  return agentUsage === state.agentUsage ? state : { ...state, agentUsage }
}

export function mergeAgentUsage(previous: AgentUsageSummary | null, payload: unknown): AgentUsageSummary | null {
  if (!isRecord(payload)) return previous
  const gauge = ({ used, size }: Record<string, unknown>) => ({ used: amount(used), size: amount(size) })
  if (payload.kind === 'context_window') {
    // A report on the context window says nothing of tokens, so the earlier count is carried over.
    return { tokens: previous?.tokens ?? null, context: gauge(payload), reported: true }
  }
  if (payload.kind !== 'turn_total') return previous
  const { total_tokens, input_tokens, output_tokens } = fields(payload.tokens)
  const [input, output] = [amount(input_tokens), amount(output_tokens)]
  // One known half is enough: input 1200 without output gives 1200. With neither the sum is null,
  // so that unknown doesn't look like 0. It serves only where no valid total was sent.
  const sum = input === null && output === null ? null : (input ?? 0) + (output ?? 0)
  return {
    tokens: amount(total_tokens) ?? sum,
    context: isRecord(payload.context) ? gauge(payload.context) : (previous?.context ?? null),
    reported: payload.source === 'agent reported',
  }
}
