/** The Engine's records: a thread with its turns and items, what waits for the person, and the agents it started. */
import { ATTACHMENT_LIMITS } from '#core/records/images.ts'
import { z } from '#core/schema.ts'
import {
  amount,
  anything,
  count,
  countOrNone,
  isRecord,
  lenient,
  moment,
  orAbsent,
  orNull,
  PersonRef,
  record,
  someWords,
  words,
  wordsOrNone,
} from './fields.ts'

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
  /** The message that began the turn comes first. */
  item_ids: orAbsent(z.array(words)),
  created_at: wordsOrNone,
  started_at: wordsOrNone,
  ended_at: wordsOrNone,
  ...spending,
  usage: orNull(TurnUsage),
  error: orNull(words),
  author: orNull(PersonRef),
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
  mode: wordsOrNone,
  permission_posture: wordsOrNone,
  latest_turn_id: wordsOrNone,
  executor: anything,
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
  pending_user_inputs: orAbsent(z.array(PendingUserInput.catch({}))),
  approval_grants: z.array(ApprovalGrant).optional(),
}))
export type ThreadSnapshot = z.infer<typeof ThreadSnapshot>

export const ThreadGoal = record(() => ({
  thread_id: words,
  goal_id: words,
  objective: words,
  status: z.enum(['active', 'paused', 'blocked', 'usage_limited', 'budget_limited', 'complete']),
  token_budget: countOrNone,
  tokens_used: count,
  time_used_seconds: count,
  pause_reason: z.unknown().optional(),
}))
export type ThreadGoal = z.infer<typeof ThreadGoal>

/** What an agent used. Its cost is in millionths of a US dollar. */
export const AgentUsage = record(() => ({
  status: words.optional(),
  input_tokens: countOrNone,
  output_tokens: countOrNone,
  total_tokens: countOrNone,
  cost_microusd: countOrNone,
  note: words.optional(),
}))
export type AgentUsage = z.infer<typeof AgentUsage>

export const FileChange = record(() => ({
  path: someWords,
  added: orNull(count),
  removed: orNull(count),
  patch: orNull(words),
  diff: orNull(words),
}))
export type FileChange = z.infer<typeof FileChange>

/** Where an agent was sent, and what for. */
export const AgentDispatch = record(() => ({
  title: wordsOrNone,
  environment: wordsOrNone,
  repository: wordsOrNone,
  base: wordsOrNone,
  branch: wordsOrNone,
  cloud: orNull(z.boolean()),
  issue: orNull(record(() => ({ number: z.int().nullish(), title: wordsOrNone, url: wordsOrNone }))),
  requester: orNull(PersonRef),
  pr: orNull(
    record(() => ({
      title: wordsOrNone,
      url: wordsOrNone,
      repository: wordsOrNone,
      number: orNull(z.int().min(1)),
      draft: orNull(z.boolean()),
      head_sha: wordsOrNone,
    })),
  ),
  changes: orNull(lenient(FileChange)),
}))
export type AgentDispatch = z.infer<typeof AgentDispatch>

/** Which limit ended an agent. */
export const LimitKind = z.enum(['step', 'wall_time'])
export type LimitKind = z.infer<typeof LimitKind>

export const AgentRun = record(() => ({
  limit_kind: orNull(LimitKind),
  usage: orNull(AgentUsage),
  spec: record(() => ({
    worker_id: words,
    run_id: words.optional(),
    session_name: wordsOrNone,
    objective: wordsOrNone,
    parent_run_id: wordsOrNone,
    model: wordsOrNone,
    spawn_depth: countOrNone,
  })),
  /** The thread that started it. */
  owner_session_id: words.default(''),
  runtime_origin_turn_id: wordsOrNone,
  parent_run_id: wordsOrNone,
  title: wordsOrNone,
  profile_id: wordsOrNone,
  fleet_role: wordsOrNone,
  status: words,
  created_at_ms: orNull(moment),
  updated_at_ms: orNull(moment),
  started_at_ms: orNull(moment),
  completed_at_ms: orNull(moment),
  pending_request: anything,
  dispatch: orNull(AgentDispatch),
  /** Only where one run is read alone. */
  result_summary: anything,
  error: anything,
}))
export type AgentRun = z.infer<typeof AgentRun>

export const AgentRuns = record(() => ({ runs: z.array(AgentRun).default([]) }))

/** A call that the automatic reviewer stopped. */
export const AutoReviewBlock = record(() => ({
  receipt_id: words,
  call_digest: words,
  tool_id: words,
  tool_name: words,
  gate: words,
  verdict: words,
  action_summary: words.default(''),
  reason: words.default(''),
  rule: wordsOrNone,
  risk: orNull(words),
  reviewer_model: orNull(words),
  approved: z.boolean().default(false),
  approvable: z.boolean().default(false),
}))
export type AutoReviewBlock = z.infer<typeof AutoReviewBlock>

export const AutoReviewBlocks = record(() => ({ thread_id: words, blocks: z.array(AutoReviewBlock).default([]) }))

/** What letting a stopped call through grants. */
export const AutoReviewGrant = record(() => ({
  receipt_id: words,
  call_digest: words,
  tool_name: words,
  action_summary: words.default(''),
}))
export type AutoReviewGrant = z.infer<typeof AutoReviewGrant>

export const AutoReviewApproved = record(() => ({ ok: z.boolean(), thread_id: words, grant: AutoReviewGrant }))

/** A picture that the Engine shows with an item. */
export interface RuntimeImage {
  mime: string
  bytes: number
  /** The whole picture as a data address. */
  url: string
}

/** As many of the item's pictures as a message may have. One that doesn't fit is left out; later ones may still fit. */
export function runtimeImages(item: EngineItem): RuntimeImage[] {
  const content = item.metadata?.runtime_image_content
  const images: RuntimeImage[] = []
  let total = 0
  for (const part of Array.isArray(content) ? content : []) {
    if (images.length === ATTACHMENT_LIMITS.count) break
    const image = isRecord(part) && isRecord(part.image_url) ? parseImageDataUrl(part.image_url.url) : null
    if (!image || total + image.bytes > ATTACHMENT_LIMITS.total) continue
    total += image.bytes
    images.push(image)
  }
  return images
}

const longestImageUrl = Math.ceil(ATTACHMENT_LIMITS.bytes / 3) * 4 + 32

/** What the address of a picture holds, or null when it is none that a page may show. */
export function parseImageDataUrl(url: unknown): RuntimeImage | null {
  if (typeof url !== 'string' || url.length > longestImageUrl) return null
  const [, mime, data] = /^data:(image\/(?:png|jpeg|gif|webp));base64,([A-Za-z0-9+/]*={0,2})$/.exec(url) ?? []
  if (!mime || !data) return null
  const padding = data.endsWith('==') ? 2 : data.endsWith('=') ? 1 : 0
  const bytes = Math.floor(((data.length - padding) * 3) / 4)
  if (!bytes || bytes > ATTACHMENT_LIMITS.bytes) return null
  if (data.length % 4 === 1 || (padding && data.length % 4)) return null
  return { mime, bytes, url }
}

const agentErrors = new Set([
  'unknown_agent',
  'not_installed',
  'adapter_missing',
  'below_min_version',
  'no_acp',
  'needs_sign_in',
  'executor_not_supported',
  'environment_not_supported',
  'control_not_offered',
  'control_unavailable',
  'choice_not_offered',
  'choice_rejected',
  'unsupported_control',
  'control_type_unsupported',
  'control_has_no_choices',
  'steer_not_supported',
  'reopen_not_supported',
])

/** An external agent's own words for why it refused. They are meant for the person; those of other errors aren't. */
export function agentErrorMessage(body: unknown): string | null {
  const error = isRecord(body) && isRecord(body.error) ? body.error : {}
  if (typeof error.code !== 'string' || !agentErrors.has(error.code) || typeof error.message !== 'string') return null
  return [...error.message.replace(/[\0-\x1f\x7f]/g, ' ').trim()].slice(0, 400).join('') || null
}
