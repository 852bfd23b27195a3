/** Conversations as the Engine lists them. It knows things of each that the conversation itself doesn't tell. */
import { z } from '#core/schema.ts'
import { count, isRecord, orNull, read, record, someWords, words } from '#renderer/foundation/wire/fields.ts'

const text = orNull(words)
const flag = orNull(z.boolean())

const EngineThreadListing = record(() => ({
  id: someWords,
  session_id: text,
  title: text,
  preview: text,
  created_at: text,
  updated_at: text,
  last_prompt_at: text,
  last_read_item_id: text,
  model: text,
  reasoning_effort: text,
  latest_turn_status: text,
  agent_preset: text,
  workspace: text,
  branch: text,
  parent_thread_id: text,
  dirty: flag,
  unread: flag,
  archived: flag,
  pending_attention_count: orNull(count),
  /** Whole; `parseExecutor` reads it. */
  executor: orNull(record(() => ({ kind: words }))),
  environment: orNull(record(() => ({ id: someWords, provider_kind: words }))),
  origin: orNull(record(() => ({ kind: z.enum(['user', 'automation', 'plugin']) }))),
}))
export type EngineThreadListing = z.infer<typeof EngineThreadListing>

/** Null for what is no such list. One that can't be read makes it none: the others alone would be too few. */
export const readThreadList = (body: unknown): EngineThreadListing[] | null =>
  read(z.array(EngineThreadListing), isRecord(body) ? body.threads : body)

/** Something waits for the person. */
export const wantsAttention = ({ pending_attention_count: waiting }: EngineThreadListing) => (waiting ?? 0) > 0

export const isTurnLive = (status: string | null | undefined) => status === 'in_progress' || status === 'queued'
