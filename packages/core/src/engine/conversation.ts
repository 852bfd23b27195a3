/** A conversation with its turns and items, and what waits in it for the person. */
import { z } from '#core/schema.ts'
import {
  amount,
  anything,
  count,
  flagOrNone,
  lenient,
  orAbsent,
  orNull,
  PersonRef,
  record,
  someWords,
  words,
  wordsOrNone,
} from '#core/records/open.ts'

/** In US dollars, or as a record that can say that there is no price. */
export const Cost = z.union([amount, record(() => ({ usd: orNull(amount), usd_priced: z.boolean().optional() }))])
export type Cost = z.infer<typeof Cost>

export function costUsd(cost: Cost | null | undefined): number | null {
  if (typeof cost === 'number') return cost
  return cost && cost.usd_priced !== false ? (cost.usd ?? null) : null
}

const spending = {
  first_token_ms: orNull(amount),
  request_ms: orNull(amount),
  duration_ms: orNull(amount),
  cost_usd: orNull(amount),
  cost: orNull(Cost),
}

export const TurnUsage = record(() => ({
  input_tokens: orNull(count),
  output_tokens: orNull(count),
  total_tokens: orNull(count),
  reasoning_tokens: orNull(count),
  prompt_cache_write_tokens: orNull(count),
  cache_write_tokens: orNull(count),
  prompt_cache_hit_tokens: orNull(count),
  prompt_cache_miss_tokens: orNull(count),
  ...spending,
}))
export type TurnUsage = z.infer<typeof TurnUsage>

/** `kind` is 'user_message', 'agent_message' or 'agent_reasoning'; any other names a step of the agent's work. */
export const EngineItem = record(() => ({
  id: words,
  turn_id: words,
  kind: words,
  status: words,
  summary: words.default(''),
  detail: wordsOrNone,
  metadata: orNull(z.record(z.string(), z.unknown())),
  artifact_refs: orAbsent(z.array(words)),
  started_at: wordsOrNone,
  ended_at: wordsOrNone,
}))
export type EngineItem = z.infer<typeof EngineItem>

export const EngineTurn = record(() => ({
  id: words,
  thread_id: words,
  status: words,
  input_summary: words.optional(),
  /** It only makes room in the conversation, and keeps this in mind. */
  makes_room: orNull(words),
  /** The message that began the turn comes first. */
  item_ids: orAbsent(z.array(words)),
  created_at: wordsOrNone,
  started_at: wordsOrNone,
  ended_at: wordsOrNone,
  ...spending,
  usage: orNull(TurnUsage),
  error: orNull(words),
  author: orNull(PersonRef),
  /** The model that has answered. */
  effective_model: orNull(words),
  artifacts: anything,
  refusal: anything,
  stop_reason: anything,
}))
export type EngineTurn = z.infer<typeof EngineTurn>

export const EngineThread = record(() => ({
  id: words,
  environment: orNull(z.object({ id: words, provider_kind: words })),
  title: wordsOrNone,
  workspace: wordsOrNone,
  model: wordsOrNone,
  model_provider: wordsOrNone,
  /** The very entry: several can be of one kind. */
  model_provider_id: wordsOrNone,
  reasoning_effort: wordsOrNone,
  /** Its turns may run commands, if the person allows each. */
  allow_shell: flagOrNone,
  mode: wordsOrNone,
  permission_posture: wordsOrNone,
  latest_turn_id: wordsOrNone,
  /** By this agents write to each other. */
  session_id: wordsOrNone,
  executor: anything,
  vuzez_id: wordsOrNone,
  auto_approve: z.boolean().optional(),
  archived: z.boolean().optional(),
}))
export type EngineThread = z.infer<typeof EngineThread>

/** A rule that answering an approval may leave behind. */
export const StandingRuleCandidate = record(() => ({
  tool: words,
  command: wordsOrNone,
  command_exact: z.boolean().optional(),
  path: wordsOrNone,
  workspace: wordsOrNone,
  action: wordsOrNone,
}))
export type StandingRuleCandidate = z.infer<typeof StandingRuleCandidate>

export const PendingApproval = record(() => ({
  id: words,
  turn_id: words,
  tool_name: words,
  approval_kind: orNull(words),
  input: anything,
  description: words.default(''),
  intent_summary: wordsOrNone,
  tool_call_id: wordsOrNone,
  summary: wordsOrNone,
  agent_id: wordsOrNone,
  standing_rule_candidates: orAbsent(z.array(StandingRuleCandidate)),
}))
export type PendingApproval = z.infer<typeof PendingApproval>

/** What an agent of the conversation asked for, and the person's answer. What it asked for itself stands with its items. */
export const AnsweredApproval = record(() => ({
  approval: PendingApproval,
  decision: z.enum(['allow', 'deny']),
  /** For how long: 'once', 'conversation' or 'workspace'. */
  scope: words,
  asked_at: wordsOrNone,
  answered_at: wordsOrNone,
}))
export type AnsweredApproval = z.infer<typeof AnsweredApproval>

/** Something that the person allowed for longer than one call. */
export const ApprovalGrant = record(() => ({
  grant_id: someWords,
  tool_name: words.default(''),
  scope: words.default(''),
  summary: words.default(''),
  granted_at: wordsOrNone,
}))
export type ApprovalGrant = z.infer<typeof ApprovalGrant>

export const PendingUserInput = record(() => ({
  id: wordsOrNone,
  input_id: wordsOrNone,
  turn_id: wordsOrNone,
  /** Who asks, where it isn't the conversation itself. */
  agent_id: wordsOrNone,
  request: anything,
}))
export type PendingUserInput = z.infer<typeof PendingUserInput>

/** A whole conversation. One wrong turn or item fails it; a wrong set of questions only loses its fields. */
export const ThreadSnapshot = record(() => ({
  thread: EngineThread,
  turns: z.array(EngineTurn).default([]),
  items: z.array(EngineItem).default([]),
  /** The last event whose effect is in here. */
  latest_seq: count,
  pending_approvals: z.array(PendingApproval).default([]),
  /** In the order in which they were asked. */
  answered_approvals: orAbsent(lenient(AnsweredApproval)),
  pending_user_inputs: orAbsent(z.array(PendingUserInput.catch({}))),
  approval_grants: z.array(ApprovalGrant).optional(),
}))
export type ThreadSnapshot = z.infer<typeof ThreadSnapshot>
