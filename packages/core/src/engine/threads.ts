/** Conversations as a whole: which there are, how they are set up, and what they have used. */
import {
  amount,
  anything,
  count,
  flagOrNone,
  flagOrNull,
  lenient,
  listUnder,
  orAbsent,
  orNull,
  record,
  someWords,
  words,
  wordsOrNone,
  wordsOrNull,
} from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import { NewThread } from './copies.ts'
import { ThreadSnapshot } from './conversation.ts'
import type { Lines } from './line.ts'

/** A conversation that does a part of another one's work, and stands in no list of its own. */
const HelperListing = record(() => ({
  id: someWords,
  /** By which the other one names it. */
  agent_id: wordsOrNull,
  title: wordsOrNull,
  latest_turn_status: wordsOrNull,
  pending_attention_count: orNull(count),
}))
export type HelperListing = z.infer<typeof HelperListing>

/** As the Engine lists it. It knows things of each that the conversation itself doesn't tell. */
export const ThreadListing = record(() => ({
  id: someWords,
  session_id: wordsOrNull,
  title: wordsOrNull,
  preview: wordsOrNull,
  created_at: wordsOrNull,
  updated_at: wordsOrNull,
  last_prompt_at: wordsOrNull,
  last_read_item_id: wordsOrNull,
  model: wordsOrNull,
  reasoning_effort: wordsOrNull,
  latest_turn_status: wordsOrNull,
  agent_preset: wordsOrNull,
  workspace: wordsOrNull,
  branch: wordsOrNull,
  /** The one that it was made from. */
  parent_thread_id: wordsOrNull,
  /** Whose conversation it is, where it isn't the Vuzez itself. */
  vuzez_id: wordsOrNull,
  dirty: flagOrNull,
  unread: flagOrNull,
  archived: flagOrNull,
  pending_attention_count: orNull(count),
  /** Whole: it says more of agents from outside. */
  executor: orNull(record(() => ({ kind: words }))),
  environment: orNull(record(() => ({ id: someWords, provider_kind: words }))),
  /** Who has begun it. */
  origin: orNull(record(() => ({ kind: z.enum(['user', 'agent', 'automation', 'plugin']) }))),
  helpers: orNull(lenient(HelperListing)),
}))
export type ThreadListing = z.infer<typeof ThreadListing>

/** One that can't be read makes it none: the others alone would be too few. */
const ThreadList = listUnder('threads', ThreadListing)

export const RunningThread = record(() => ({ id: anything, pending_attention_count: orNull(amount) }))

export const threadListLines = {
  'GET /v1/threads': { query: { limit: count }, answer: ThreadList },
  'GET /v1/threads/summary': {
    /** `thread_ids` are parted by commas, and listed even from the archive. */
    query: { limit: count, include_archived: flagOrNone, thread_ids: words, search: words },
    answer: ThreadList,
  },
  'GET /v1/threads/running': { answer: listUnder('threads', RunningThread) },
} satisfies Lines

/** An empty text clears what was set, and so does null. */
const settings = () => ({
  title: wordsOrNone,
  model: wordsOrNone,
  model_provider: wordsOrNone,
  model_provider_id: wordsOrNone,
  /** The very way to the model, as the Engine has named it. */
  route_selection: anything,
  mode: wordsOrNone,
  reasoning_effort: wordsOrNone,
  thought_level: wordsOrNone,
  agent_preset: wordsOrNone,
  system_prompt: wordsOrNone,
  permission_posture: words.optional(),
})

export const ThreadChanges = record(() => ({ ...settings(), archived: z.boolean().optional() }))
export type ThreadChanges = z.input<typeof ThreadChanges>

export const NewThreadBody = record(() => ({
  ...settings(),
  workspace: words.optional(),
  /** An agent from outside that does the work. */
  executor: anything,
  /** The specialist who works there, by its own words and not by `system_prompt` as long as there is one. */
  vuzez_id: words.optional(),
  allow_shell: z.boolean().optional(),
  trust_mode: z.boolean().optional(),
  auto_approve: z.boolean().optional(),
  operation_key: words.optional(),
}))
export type NewThreadBody = z.input<typeof NewThreadBody>

const ThreadPermissions = record(() => ({ mode: wordsOrNull, permission_posture: wordsOrNull }))
export type ThreadPermissions = z.infer<typeof ThreadPermissions>

export const threadLines = {
  'POST /v1/threads': { body: NewThreadBody, answer: NewThread },
  'PATCH /v1/threads/{id}': {
    body: ThreadChanges,
    /** What holds now, as itself or inside. */
    answer: late(() =>
      z.union([record(() => ({ thread: ThreadPermissions })).transform(({ thread }) => thread), ThreadPermissions]),
    ),
  },
  'DELETE /v1/threads/{id}': { answer: anything },
  /** Files anywhere on this computer that the person has attached, or named themselves: the agent may read them. */
  'POST /v1/threads/{id}/named-files': { body: record(() => ({ paths: z.array(words) })), answer: anything },
  'POST /v1/threads/{id}/read': {
    body: record(() => ({ item_id: words })),
    /** Still unread when something has come after that item. */
    answer: record(() => ({ ok: anything, unread: orAbsent(z.boolean()) })),
  },
} satisfies Lines

export const ContextUsage = record(() => {
  const number = orNull(z.number())
  return {
    input_tokens: number,
    window_tokens: number,
    usage_percent: number,
    billed_input_tokens: number,
    available_input_tokens: number,
    /** Here the Engine shortens the conversation. */
    compaction_trigger_tokens: number,
    pressure: wordsOrNull,
    live: flagOrNull,
  }
})
export type ContextUsage = z.infer<typeof ContextUsage>

export const ThreadUsage = record(() => {
  const number = orNull(z.number())
  return {
    totals: record(() => ({
      input_tokens: number,
      output_tokens: number,
      cached_tokens: number,
      reasoning_tokens: number,
      cost_usd: number,
      priced_turns: number,
      unpriced_turns: number,
      /** Who said what it costs. */
      pricing_provenances: orNull(lenient(words)),
    })),
  }
})
export type ThreadUsage = z.infer<typeof ThreadUsage>

export const threadReadLines = {
  'GET /v1/threads/{id}': { answer: ThreadSnapshot },
  'GET /v1/threads/{id}/context': { answer: ContextUsage },
  'GET /v1/threads/{id}/usage': { answer: ThreadUsage },
} satisfies Lines
