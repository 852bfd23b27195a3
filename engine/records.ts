/**
 * What the Engine says over its wire, in the Engine's own words for it. Names are the wire's. Optional members are
 * left out when there is nothing to say: several readers refuse null where they expect a text or a boolean.
 */

import type { AnsweredApproval } from '#core/engine/conversation.ts'
import type { Author } from '#core/engine/turns.ts'

export type TurnStatus = 'queued' | 'in_progress' | 'completed' | 'failed' | 'interrupted'
export type ItemStatus = 'queued' | 'in_progress' | 'completed' | 'failed' | 'interrupted' | 'canceled'
export type ItemKind =
  | 'user_message'
  | 'agent_message'
  | 'agent_reasoning'
  | 'tool_call'
  | 'file_change'
  | 'command_execution'
  | 'context_compaction'
  | 'status'
  | 'error'

export type Posture = 'ask' | 'auto_review' | 'full_access' | 'accept_edits' | 'never'

export interface ThreadRecord {
  id: string
  title?: string
  /** Whoever thinks there has found it, or it came along from the conversation that this one was made from. */
  title_found?: 'here' | 'before'
  preview?: string
  workspace?: string
  branch?: string
  model?: string
  model_provider?: string
  model_provider_id?: string
  mode?: string
  reasoning_effort?: string
  thought_level?: string
  agent_preset?: string
  system_prompt?: string
  parent_thread_id?: string
  /** The specialist whose conversation it is. */
  vuzez_id?: string
  permission_posture?: Posture
  auto_approve?: boolean
  archived?: boolean
  latest_turn_id?: string
  environment?: { id: string; provider_kind: string }
  goal?: GoalRecord
  origin?: { kind: 'user' | 'agent' | 'automation' | 'plugin' }
  /** It does a part of that conversation's work, and is named so there. `most`: what it may do even if that may do more. */
  helps?: {
    thread: string
    agent_id: string
    name: string
    writable_paths?: string[] | undefined
    most?: Posture | undefined
  }
  /** Missing where this program's own agent does the work. */
  executor?: ExecutorRecord
  created_at: string
  updated_at: string
}

/** An agent program that does the work. What isn't set is as that program has it. */
export interface ExecutorRecord {
  kind: 'acp'
  agent_id: string
  agent_name: string
  transport: 'acp'
  model?: string
  thought_level?: string
}

/** What a conversation is for, until the person says that it is reached or given up. */
export interface GoalRecord {
  goal_id: string
  objective: string
  status: 'active' | 'paused' | 'complete'
  set_at: string
  ended_at?: string
}

/** A thread as lists show it. */
export interface ThreadSummary extends ThreadRecord {
  archived: boolean
  latest_turn_status?: TurnStatus
  pending_attention_count: number
  unread: boolean
  /** The folder held changes that are in no commit when the last turn ended. */
  dirty: boolean
  last_prompt_at?: string
  last_read_item_id?: string
  /** Files that lie anywhere, and that the person has attached or named. The agent may read them. */
  named_files?: string[]
}

/** Of one request to a model, or of all of a turn. What isn't known is missing. */
export interface Usage {
  output_tokens: number
  /** With what came from the provider's cache. */
  input_tokens?: number
  total_tokens?: number
  /** Part of the output. */
  reasoning_tokens?: number
  prompt_cache_hit_tokens?: number
  prompt_cache_miss_tokens?: number
  prompt_cache_write_tokens?: number
  first_token_ms?: number
  request_ms?: number
  /** `usd_priced` false: something was used whose price nobody knows, and `usd` is what is known. */
  cost?: { usd: number; usd_priced: boolean }
}

export interface TurnRecord {
  id: string
  thread_id: string
  status: TurnStatus
  /** The person's message first, then everything in the order in which it began. */
  item_ids: string[]
  input_summary: string
  /** Who has begun it, where several people take part. */
  author?: Author
  /** Only a plan was made in it. */
  mode?: 'plan'
  /** Nobody has said anything: it has only made room, and this was to be kept in mind. */
  makes_room?: string
  created_at: string
  started_at?: string
  ended_at?: string
  /** Without the time in which it waited for the person. */
  duration_ms?: number
  usage?: Usage
  /** Who answered its first request: the provider's entry, as lists of providers name it, and the model. */
  effective_provider?: string
  effective_model?: string
  /** All that the conversation takes up in the model's window, as its newest request has counted it. */
  context_tokens?: number
  /** The person has ended it. */
  was_stopped?: boolean
  /** It was done, and paid for, in another conversation. */
  copy_of?: string
  error?: string
}

export interface ItemRecord {
  id: string
  turn_id: string
  kind: ItemKind
  status: ItemStatus
  summary: string
  detail?: string
  metadata?: ItemMetadata
  artifacts?: ArtifactRecord[]
  started_at?: string
  ended_at?: string
}

/** A picture that a tool has returned. */
export interface ArtifactRecord {
  /** By its content, which also is its revision. */
  id: string
  item_id: string
  kind: 'media'
  source: 'tool_media'
  path: string
  revision: string
  content_type: string
  size: number
}

/** The members that pages read. `tool_input` is the JSON text of a record, not a record. */
export interface ItemMetadata {
  tool_name?: string
  tool_input?: string
  tool_use_id?: string
  /** The model's own name for the call. */
  model_call_id?: string
  /** What it does, in the word of `operation.activity_started`. */
  activity_kind?: string
  is_error?: boolean
  /** Why the model's provider has ended the answer. */
  stop_reason?: string
  exit_code?: number
  duration_ms?: number
  truncated?: boolean
  /** The call never ran. */
  executed?: boolean
  /** What became of the call when it wasn't free to run. `scope` and `intent_summary` only if the person was asked. */
  approval?: {
    decision: 'approved_with_policy' | 'approved_by_user' | 'denied_by_user'
    scope?: 'once' | 'conversation' | 'workspace'
    intent_summary?: string
  }
  diff?: string
  added?: number
  removed?: number
  [more: string]: unknown
}

export interface ApprovalRecord {
  id: string
  turn_id: string
  tool_name: string
  tool_call_id: string
  approval_kind?: string
  input: Record<string, unknown>
  summary: string
  description: string
  intent_summary?: string
  /** Who asks, where it isn't the conversation itself. */
  agent_id?: string
  /** What would hold from then on, if the person allowed it for the whole folder. */
  standing_rule_candidates?: StandingRule[]
}

/** Without a command or a path it holds for all that the tool does. */
export interface StandingRule {
  tool: string
  command?: string
  command_exact?: boolean
  path?: string
}

export interface Question {
  id: string
  header?: string
  question: string
  options?: { label: string; description?: string }[]
  multi_select?: boolean
}

export interface QuestionSetRecord {
  id: string
  input_id: string
  turn_id?: string
  /** Who asks, where it isn't the conversation itself. */
  agent_id?: string
  /** `require_typed_answers`: nothing else may be said than one of the options. */
  request: { require_typed_answers?: boolean; questions: Question[] }
}

export interface Answer {
  id: string
  kind: 'choice' | 'custom' | 'skipped'
  label: string
  value: string
}

/** Something that the person allowed for longer than one call. */
export interface GrantRecord {
  grant_id: string
  tool_name: string
  scope: 'conversation' | 'workspace'
  summary: string
  granted_at: string
}

export interface EngineEvent {
  seq: number
  previous_seq: number | null
  event: string
  thread_id: string
  turn_id?: string
  item_id?: string
  timestamp: string
  payload: Record<string, unknown>
}

export interface ThreadSnapshot {
  thread: ThreadRecord
  turns: TurnRecord[]
  items: ItemRecord[]
  latest_seq: number
  pending_approvals: ApprovalRecord[]
  answered_approvals: AnsweredApproval[]
  pending_user_inputs: QuestionSetRecord[]
  approval_grants: GrantRecord[]
}
