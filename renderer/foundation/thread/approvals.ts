/**
 * What the agent may do only if the person allows it. An approval waits until the Engine says how it was decided; this
 * page's own answer only marks it as being sent. What is decided is never opened again.
 */
import { isRecord, type PersonRef } from '#core/records/open.ts'
import type { AnsweredApproval, EngineItem, PendingApproval } from '#core/engine/conversation.ts'
import type { EngineEvent, Payload } from '#renderer/foundation/wire/events.ts'
import { agentKeyOf, setAgentWaiting } from './agents.ts'
import { removeEntry, toolEntryForCall, upsertEntry } from './entries.ts'
import { addActivity, soloActor, without, withValue } from './state.ts'
import { isDenied, itemApprovalState, itemToolInput, itemToolName, toolUseId, withoutDenial } from './tools.ts'
import type { ThreadApproval, ThreadState } from './types.ts'

/**
 * The prefix keeps these entries apart from those of tool calls, which share the same map. Whoever
 * adds or removes the card must build its id here.
 */
export const approvalEntryId = (id: string) => `approval:${id}`

/**
 * The given fields are spread last and win over the defaults, even where one is explicitly
 * undefined.
 */
export const newThreadApproval = (
  fields: Pick<ThreadApproval, 'id' | 'turnId' | 'toolName'> & Partial<ThreadApproval>,
): ThreadApproval => ({
  toolCallId: null,
  approvalKind: null,
  summary: null,
  description: null,
  intent: null,
  input: undefined,
  agentId: null,
  askedAt: null,
  state: 'waiting',
  remember: false,
  rememberScope: null,
  standingRuleCandidates: [],
  auto: false,
  decidedBy: null,
  decidedAt: null,
  sending: null,
  sent: false,
  refused: false,
  refusedBy: null,
  outcome: null,
  ...fields,
})

/** Event and snapshot name the fields alike; only the id differs. */
const fromWire = (
  wire: Omit<PendingApproval, 'id' | 'turn_id' | 'description'> & { description?: string | null },
  fields: Pick<ThreadApproval, 'id' | 'turnId' | 'askedAt'>,
) =>
  newThreadApproval({
    ...fields,
    toolName: wire.tool_name,
    toolCallId: wire.tool_call_id ?? null,
    approvalKind: wire.approval_kind ?? null,
    summary: wire.summary ?? null,
    description: wire.description ?? null,
    intent: wire.intent_summary ?? null,
    input: wire.input,
    agentId: wire.agent_id ?? null,
    standingRuleCandidates: wire.standing_rule_candidates ?? [],
  })

/** What this page did about a waiting approval outlives a newer copy of it. */
const ownMarks = ({ sending, sent, refused, refusedBy }: ThreadApproval) => ({ sending, sent, refused, refusedBy })

/**
 * Takes a request from an event or a repeat of one. New facts replace the old, but this page's
 * marks and the card's place in the thread are kept.
 */
export function addApproval(state: ThreadState, approval: ThreadApproval): ThreadState {
  const { id, agentId } = approval
  const known = state.approvals.get(id)
  // A repeated request must not open a decided approval again, so the same state goes back
  // untouched.
  if (known && known.state !== 'waiting') return state
  const candidates = approval.standingRuleCandidates
  // The order of the spreads matters: the known marks come after the new copy, whose own are only
  // defaults. A copy without candidates keeps those known before, so an offered rule doesn't
  // vanish.
  const stored: ThreadApproval = {
    ...approval,
    ...(known && ownMarks(known)),
    standingRuleCandidates: candidates.length ? candidates : (known?.standingRuleCandidates ?? []),
  }
  let next: ThreadState = { ...state, approvals: withValue(state.approvals, id, stored) }
  const entryId = approvalEntryId(id)
  // The card is placed only once. A repeat that names another call wouldn't move it.
  if (!next.entries.has(entryId)) {
    const entry = { kind: 'approval', id: entryId, approvalId: id } as const
    next = upsertEntry(next, entry, toolEntryForCall(next, approval.toolCallId))
  }
  // Every path that ends the wait has to undo this with false, or the agent would go on counting
  // as waiting.
  return setAgentWaiting(next, agentId, id, true)
}

/**
 * Doesn't check whether the approval still waits; callers that must not touch a decided one test
 * that first. An unknown id gives back the same state.
 */
export function patchApproval(state: ThreadState, id: string, fields: Partial<ThreadApproval>): ThreadState {
  const known = state.approvals.get(id)
  return known ? { ...state, approvals: withValue(state.approvals, id, { ...known, ...fields }) } : state
}

/** An approval of a snapshot. An answer that has arrived no longer counts as being sent: the Engine still waits. */
export function pendingApproval(previous: ThreadState, wire: PendingApproval): ThreadApproval {
  // The time of asking is taken from the earlier copy, since it isn't read from the snapshot. The
  // marks are kept only if that copy was still waiting: with sending "allow" and sent false,
  // "allow" stays; with sent true, both are cleared and the person can answer again.
  const known = previous.approvals.get(wire.id)
  const approval = fromWire(wire, { id: wire.id, turnId: wire.turn_id, askedAt: known?.askedAt ?? null })
  if (!known) return approval
  return {
    ...approval,
    ...(known.state === 'waiting' && { ...ownMarks(known), sending: known.sent ? null : known.sending, sent: false }),
    standingRuleCandidates: approval.standingRuleCandidates.length
      ? approval.standingRuleCandidates
      : known.standingRuleCandidates,
  }
}

/** What an agent asked for while this page may not have been there, and the person's answer. */
export function answeredApproval({ approval, decision, scope, asked_at, answered_at }: AnsweredApproval) {
  const asked = fromWire(approval, { id: approval.id, turnId: approval.turn_id, askedAt: asked_at ?? null })
  // decidedAs comes after the request's defaults and replaces "waiting", so the result is already
  // closed to further answers.
  return { ...asked, ...decidedAs(decision === 'allow', scope), decidedAt: answered_at ?? null }
}

/**
 * A denial is never remembered. For a yes, "once" gives no scope, "workspace" gives "workspace",
 * and anything else, a missing scope included, counts as "thread".
 */
const decidedAs = (isAllowed: boolean, scope: string | undefined) => {
  const remember = isAllowed && scope !== 'once'
  return {
    state: isAllowed ? 'allowed' : 'denied',
    remember,
    rememberScope: !remember ? null : scope === 'workspace' ? 'workspace' : 'thread',
    outcome: isAllowed ? 'approved_once' : 'denied',
  } satisfies Partial<ThreadApproval>
}

/**
 * What the person was once asked about a call, and how they answered, as far as its item says so. Items from before that
 * was written down tell a "no" by their words alone.
 */
export function toldApproval(item: EngineItem): ThreadApproval | null {
  const callId = toolUseId(item)
  const told = isRecord(item.metadata?.approval) ? item.metadata.approval : {}
  // Only these three words pass; any other value becomes undefined, and then a yes doesn't count
  // as told.
  const scope = ['conversation', 'workspace', 'once'].find((scope) => scope === told.scope)
  const isAllowed = itemApprovalState(item) === 'allowed' && scope !== undefined
  // Without the call's id there is nothing to attach the answer to. A denial needs no scope, but
  // an allowed call without one gives null, since nothing shows that a person was asked.
  if (!callId || !(isAllowed || isDenied(item))) return null
  return newThreadApproval({
    id: callId,
    turnId: item.turn_id,
    toolName: itemToolName(item) ?? '',
    toolCallId: callId,
    summary: withoutDenial(item.summary),
    intent: typeof told.intent_summary === 'string' ? told.intent_summary : null,
    input: itemToolInput(item),
    ...decidedAs(isAllowed, scope),
    // What was allowed began at that moment, and what wasn't ended.
    decidedAt: (isAllowed ? item.started_at : item.ended_at) ?? null,
  })
}

/**
 * An empty approval_id falls through to id as well, not only a missing one.
 */
export const approvalRequired = (
  state: ThreadState,
  asked: Payload<'approval.required'>,
  event: EngineEvent,
  at: string | null,
) =>
  addApproval(
    state,
    fromWire(asked, { id: asked.approval_id || asked.id || '', turnId: event.turn_id ?? null, askedAt: at }),
  )

/**
 * Records the decision, frees the agent, then settles what remains visible: the card goes, stays
 * alone, or stays with an activity.
 */
export function approvalDecided(
  state: ThreadState,
  decided: Payload<'approval.decided'>,
  event: EngineEvent,
  at: string | null,
): ThreadState {
  const { approval_id: id, cancelled, timeout, auto, remember } = decided
  const author = decided.author ?? null
  // A decision can arrive for a request this page never saw. A blank approval takes its place so
  // that the outcome is still stored, though without a tool name.
  const known =
    state.approvals.get(id) ??
    newThreadApproval({
      id,
      turnId: event.turn_id ?? null,
      toolName: '',
      toolCallId: decided.tool_call_id ?? null,
      askedAt: at,
    })
  // The first decision stands. The one exception is an approval closed because this page's answer
  // was refused, as its real outcome is still to come.
  if (known.state !== 'waiting' && !(known.state === 'closed' && known.refused)) return state

  const allowed = decided.decision === 'allow'
  // Cancelled goes before timeout, and both before the decision: a "deny" with timeout set ends as
  // "timed_out", not "denied".
  const [outcomeState, outcome] = cancelled
    ? (['closed', 'cancelled'] as const)
    : timeout
      ? (['timed_out', 'timeout'] as const)
      : allowed
        ? (['allowed', 'approved_once'] as const)
        : (['denied', 'denied'] as const)
  const approval: ThreadApproval = {
    ...known,
    state: outcomeState,
    remember,
    rememberScope: decided.remember_scope === 'workspace' ? 'workspace' : remember ? 'thread' : null,
    auto,
    decidedBy: author,
    decidedAt: at,
    sending: null,
    sent: false,
    outcome: decided.native_outcome?.outcome ?? outcome,
  }
  // The approval is stored before the agent and the entries are touched, since each later step
  // builds on the state of the one before.
  const stored = { ...state, approvals: withValue(state.approvals, id, approval) }
  const next = setAgentWaiting(stored, approval.agentId, id, false)
  // Only the card is removed; the approval stays in the map, so a late repeat of the request is
  // still ignored. No activity is added, since no person decided.
  if (cancelled || auto) return removeEntry(next, approvalEntryId(id))
  // A timeout keeps its card, which tells of it, but adds no activity.
  if (outcomeState !== 'allowed' && outcomeState !== 'denied') return next
  return addActivity(next, {
    id: `activity:${approvalEntryId(id)}`,
    kind: outcomeState,
    at,
    agentKey: agentKeyOf(next, approval.agentId),
    actor: author ?? soloActor(next),
    label: null,
    remember,
  })
}

export function approvalTimedOut(
  state: ThreadState,
  { approval_id: id }: Payload<'approval.timeout'>,
  _event: EngineEvent,
  at: string | null,
): ThreadState {
  const known = state.approvals.get(id)
  // Covers an unknown approval too, and keeps a timeout that arrives late from overwriting an
  // answer.
  if (known?.state !== 'waiting') return state
  const fields = { state: 'timed_out', decidedAt: at, sending: null, sent: false, outcome: 'timeout' } as const
  return setAgentWaiting(patchApproval(state, id, fields), known.agentId, id, false)
}

/** This page's answer wasn't taken. The Engine may still say how the approval was really decided. */
export function approvalRefused(state: ThreadState, id: string, by: PersonRef | null | undefined): ThreadState {
  const known = state.approvals.get(id)
  if (!known) return state
  // If the refusal names nobody, whoever is known to have decided is used.
  const marks = { sending: null, sent: false, refused: true, refusedBy: by ?? known.decidedBy }
  // The decision arrived before the refusal: its state stays, and the agent was already freed
  // then. Otherwise the approval closes, with refused set so that approvalDecided still accepts
  // the real outcome.
  if (known.state !== 'waiting') return patchApproval(state, id, marks)
  return setAgentWaiting(patchApproval(state, id, { ...marks, state: 'closed' }), known.agentId, id, false)
}

/** It ended with its turn, and nobody answered: nothing is left to tell of it. */
export function approvalOver(state: ThreadState, id: string): ThreadState {
  const known = state.approvals.get(id)
  if (known?.state !== 'waiting') return state
  // Closed without the refused mark, so approvalDecided will ignore anything that comes later.
  const closed = patchApproval(state, id, { state: 'closed', sending: null, sent: false, outcome: 'cancelled' })
  return removeEntry(setAgentWaiting(closed, known.agentId, id, false), approvalEntryId(id))
}

export const grantAdded = (state: ThreadState, { grant }: Payload<'approval.grant_added'>): ThreadState => ({
  ...state,
  approvalGrants: withValue(state.approvalGrants, grant.grant_id, grant),
})

export function grantRevoked(state: ThreadState, { grant }: Payload<'approval.grant_revoked'>): ThreadState {
  const approvalGrants = without(state.approvalGrants, grant.grant_id)
  // An unknown grant leaves the map as it was, and handing back the same state then avoids a
  // needless change.
  return approvalGrants === state.approvalGrants ? state : { ...state, approvalGrants }
}
