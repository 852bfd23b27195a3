/** The Engine's event stream: the envelope, its end, and the payload of each event that has a rule. */
import { late, z } from '#core/schema.ts'
import { AgentDispatch, AgentUsage, LimitKind } from '#core/engine/agentRuns.ts'
import { AutoReviewGrant } from '#core/engine/autoReview.ts'
import {
  ApprovalGrant,
  Cost,
  EngineItem,
  EngineTurn,
  StandingRuleCandidate,
  TurnUsage,
} from '#core/engine/conversation.ts'
import {
  amount,
  anything,
  count,
  countOrNone,
  orAbsent,
  orNull,
  PersonRef,
  read,
  record,
  someWords,
  words,
  wordsOrNone,
} from '#core/records/open.ts'

/**
 * The payload stays unread here, so an envelope still parses when its payload breaks the rule for
 * its event; readPayload judges that in a second step. The event name is free text for the same
 * reason: a name without an entry in payloads must still get through.
 */
export const EngineEvent = record(() => ({
  schema_version: z.number().optional(),
  seq: count,
  /** The event just before it in the same stream. */
  previous_seq: countOrNone,
  event: words,
  kind: words.optional(),
  thread_id: words,
  turn_id: wordsOrNone,
  item_id: wordsOrNone,
  timestamp: wordsOrNone,
  created_at: wordsOrNone,
  payload: anything,
}))
/**
 * Schema and type share one name, so a single import serves for reading a value and for typing it.
 */
export type EngineEvent = z.infer<typeof EngineEvent>

/**
 * Closes a stream and is told from an ordinary event by its literal name. It has no seq of its
 * own, only the optional last_seq, so it must be tried against this schema and not against
 * EngineEvent. An end that doesn't mention retryable reads as false: a caller may try again only
 * when told so.
 */
export const EngineStreamEnd = record(() => ({
  event: z.literal('stream.end'),
  reason: wordsOrNone,
  last_seq: countOrNone,
  retryable: z.boolean().default(false),
}))
export type EngineStreamEnd = z.infer<typeof EngineStreamEnd>

/**
 * Started and completed turns both carry the whole turn. The author stands outside it and may be
 * null, so code that shows a name needs an answer for nobody.
 */
const turn = record(() => ({ turn: EngineTurn, author: orNull(PersonRef) }))
/**
 * Shared by the five events that begin or end an item. The item is required here, while the tool
 * and agent events below may come without one.
 */
const item = record(() => ({ item: EngineItem }))
const grant = record(() => ({ grant: ApprovalGrant }))
/**
 * The id may come under either name and neither is demanded, so a reader has to look at both and
 * cope with none. The rule of "approval.required" is stricter: it refuses a payload in which both
 * ids are missing or empty.
 */
const userInput = record(() => ({ id: wordsOrNone, input_id: wordsOrNone }))
/**
 * One rule under two field names: standing_rule_candidates when an approval is asked for,
 * standing_rules once it is decided.
 */
const candidates = orAbsent(z.array(StandingRuleCandidate))
/**
 * A missing flag means false. The default steps in for undefined only, so a value of another type,
 * such as "yes", is still refused.
 */
const flag = z.boolean().default(false)
/**
 * One shape for the start and the completion of an activity, which is why outcome is optional. The
 * lengths are hard limits: an empty span_id, or an activity_kind of 33 characters, fails the whole
 * payload.
 */
const activity = record(() => ({
  span_id: z.string().min(1).max(256),
  activity_kind: z.string().min(1).max(32),
  action_id: wordsOrNone,
  outcome: wordsOrNone,
  observed_at: wordsOrNone,
}))
/**
 * Listed in payloads under two spellings, "tool.gate_decision" and "tool_gate_decision", so a
 * change here reaches both. A missing reason becomes an empty string. The fields approved and
 * approvable are taken as they come, so their type has to be checked before use.
 */
const gateDecision = record(() => ({
  tool_id: words,
  tool_name: words,
  gate: words,
  decision: words,
  agent_id: wordsOrNone,
  risk: wordsOrNone,
  reviewer_model: wordsOrNone,
  rule: wordsOrNone,
  receipt_id: wordsOrNone,
  call_digest: wordsOrNone,
  action_summary: wordsOrNone,
  reason: words.default(''),
  approved: anything,
  approvable: anything,
}))
/**
 * Describes the payload after reading, so reason is present even if the sender left it out.
 */
export type GateDecision = z.infer<typeof gateDecision>

/** By event name. An event that isn't here is read field by field, as it was sent. */
export const payloads = {
  'turn.started': turn,
  'turn.completed': turn,
  'turn.steered': record(() => ({ turn_id: wordsOrNone, input: wordsOrNone, author: orNull(PersonRef) })),
  'turn.steer_dropped': record(() => ({
    turn_id: wordsOrNone,
    input: wordsOrNone,
    reason: wordsOrNone,
    item: orAbsent(EngineItem),
  })),
  'turn.usage': record(() => ({
    usage: TurnUsage.extend({ output_tokens: count }),
    first_token_ms: orNull(amount),
    request_ms: orNull(amount),
    duration_ms: orNull(amount),
    cost_usd: orNull(amount),
    cost: orNull(Cost),
  })),
  'item.started': item,
  'item.completed': item,
  'item.failed': item,
  'item.interrupted': item,
  'item.canceled': item,
  'item.delta': record(() => ({ delta: words, kind: words.default('agent_message') })),
  /** Either the whole item, or the call that begins. */
  'tool.execution_started': record(() => ({ item: orAbsent(EngineItem), execution_id: orNull(words) })),
  'approval.required': late(() =>
    record(() => ({
      approval_id: wordsOrNone,
      id: wordsOrNone,
      tool_call_id: wordsOrNone,
      tool_name: words.default(''),
      approval_kind: orNull(words),
      input: anything,
      summary: wordsOrNone,
      description: wordsOrNone,
      intent_summary: wordsOrNone,
      matched_rule: wordsOrNone,
      agent_id: wordsOrNone,
      standing_rule_candidates: candidates,
    })).refine((asked) => Boolean(asked.approval_id || asked.id)),
  ),
  'approval.decided': record(() => ({
    approval_id: words,
    decision: words,
    tool_call_id: wordsOrNone,
    remember_scope: wordsOrNone,
    grant_id: wordsOrNone,
    posture: wordsOrNone,
    remember: flag,
    auto: flag,
    cancelled: flag,
    timeout: flag,
    standing_rules: candidates,
    native_outcome: orNull(record(() => ({ outcome: words }))),
    author: orNull(PersonRef),
  })),
  'approval.timeout': record(() => ({ approval_id: words })),
  'approval.grant_added': grant,
  'approval.grant_revoked': grant,
  'user_input.required': record(() => ({
    id: wordsOrNone,
    input_id: wordsOrNone,
    request: anything,
    delivery_error: orNull(words),
    agent_id: wordsOrNone,
  })),
  'user_input.answered': userInput,
  'user_input.canceled': userInput,
  'agent.spawned': record(() => ({
    agent_id: words,
    item: orAbsent(EngineItem),
    agent_name: wordsOrNone,
    worker_status: wordsOrNone,
    parent_run_id: wordsOrNone,
    follows: wordsOrNone,
    model: wordsOrNone,
    route_source: wordsOrNone,
    profile_id: wordsOrNone,
    fleet_role: wordsOrNone,
    title: wordsOrNone,
    run_id: wordsOrNone,
    spawn_depth: countOrNone,
    dispatch: orNull(AgentDispatch),
  })),
  'agent.progress': record(() => ({
    agent_id: words,
    item: orAbsent(EngineItem),
    worker_status: wordsOrNone,
    parent_run_id: wordsOrNone,
    agent_name: wordsOrNone,
    tool_name: wordsOrNone,
    approval_id: wordsOrNone,
    label: wordsOrNone,
    title: wordsOrNone,
    step: countOrNone,
    spawn_depth: countOrNone,
    total_steps: countOrNone,
    usage: orNull(AgentUsage),
  })),
  'agent.completed': record(() => ({
    agent_id: words,
    limit_kind: orNull(LimitKind),
    item: orAbsent(EngineItem),
    agent_name: wordsOrNone,
    worker_status: wordsOrNone,
    parent_run_id: wordsOrNone,
    title: wordsOrNone,
    run_id: wordsOrNone,
    profile_id: wordsOrNone,
    spawn_depth: countOrNone,
    continuable: z.boolean().nullish(),
    usage: orNull(AgentUsage),
    stopped_by: orNull(PersonRef),
    dispatch: orNull(AgentDispatch),
    fix: orNull(record(() => ({ label: someWords, where: wordsOrNone }))),
    setup_log: orNull(record(() => ({ title: wordsOrNone, text: words }))),
  })),
  'agent.message': record(() => ({
    agent_id: words,
    text: words,
    agent_name: wordsOrNone,
    item: orAbsent(EngineItem),
  })),
  'runtime.store_failure': record(() => ({ message: wordsOrNone, terminal: z.boolean().optional() })),
  'tool.gate_decision': gateDecision,
  tool_gate_decision: gateDecision,
  'auto_review.paused': record(() => ({
    reason: words.default(''),
    permission_posture: wordsOrNone,
    approval_mode: wordsOrNone,
  })),
  'auto_review.retry_approved': record(() => ({ grant: AutoReviewGrant })),
  'operation.activity_started': activity,
  'operation.activity_completed': activity,
}

/**
 * Grows with each entry added to payloads. The event field of an envelope is plain text, so it has
 * to be narrowed to one of these names before readPayload accepts it.
 */
export type EventName = keyof typeof payloads
/**
 * The shape after defaults are filled in: the kind of an "item.delta" is there even when the
 * sender omitted it.
 */
export type Payload<Name extends EventName> = z.infer<(typeof payloads)[Name]>

/** The payload of an event of that name, or null when it breaks its rule. */
export const readPayload = <Name extends EventName>(name: Name, { payload }: EngineEvent) =>
  read(payloads[name], payload) as Payload<Name> | null
