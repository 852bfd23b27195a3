/** What agents write to each other, from one conversation to another. It never counts as words of the person. */
import {
  amount,
  anything,
  count,
  flagOrFalse,
  isRecord,
  lenient,
  orElse,
  orNull,
  record,
  someWords,
  words,
  wordsOrEmpty,
  wordsOrNull,
} from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'

const address = record(() => ({
  owner_id: wordsOrEmpty,
  workspace_id: wordsOrEmpty,
  thread_id: someWords,
  /** It has neither a task nor a session. */
  thread_only: z.boolean().optional(),
  task_id: wordsOrNull,
  session_id: wordsOrNull,
}))

const DeliveryMode = late(() => z.enum(['queue_only', 'wake_at_safe_boundary']))

const EvidenceKind = late(() => z.enum(['runtime_event', 'turn_item', 'artifact_receipt']))

const Evidence = record(() => ({
  kind: EvidenceKind,
  reference_id: someWords,
  label: wordsOrNull,
}))

export const AgentMailEnvelope = record(() => ({
  schema_version: orElse(amount, 0),
  message_id: someWords,
  source: address,
  destination: address,
  sender: record(() => ({ identity: someWords, display_label: someWords })),
  /** The whole message. */
  summary: words,
  evidence: orElse(z.array(Evidence), []),
  delivery_mode: orElse(DeliveryMode, 'queue_only'),
  trigger_turn: flagOrFalse,
  hop_count: orElse(amount, 0),
  /** 'queued', 'delivering', 'delivered', 'read', 'failed' or 'canceled'. */
  status: orElse(words, 'queued'),
  created_at: wordsOrNull,
  delivered_at: wordsOrNull,
  read_at: wordsOrNull,
  attempt_count: orElse(amount, 0),
  failure: orNull(
    record(() => ({
      code: orElse(words, 'unknown'),
      message: wordsOrEmpty,
      retryable: flagOrFalse,
      failed_at: wordsOrNull,
    })),
  ),
  delivery_turn_id: wordsOrNull,
}))
export type AgentMailEnvelope = z.infer<typeof AgentMailEnvelope>

/** The same `message_id` again sends nothing twice. */
export const NewMail = late(() =>
  z.object({
    message_id: words,
    source_thread_id: words,
    destination_thread_id: words,
    sender: z.object({ identity: words, display_label: words }),
    summary: words,
    evidence: z.array(z.object({ kind: EvidenceKind, reference_id: words, label: words.optional() })).optional(),
    delivery_mode: DeliveryMode,
    /** True where it wakes whoever gets it. */
    trigger_turn: z.boolean(),
    hop_count: count,
  }),
)
export type NewMail = z.input<typeof NewMail>

export const MailReceipt = record(() => ({ envelope: AgentMailEnvelope, idempotent_replay: z.boolean() }))
export type MailReceipt = z.infer<typeof MailReceipt>

/** Bare, or under either name. */
const Envelopes = late(() => {
  type Listed = z.input<typeof AgentMailEnvelope>[]
  const listed = (body: Listed | { envelopes?: Listed; messages?: Listed }): unknown =>
    isRecord(body) ? (body.envelopes ?? body.messages) : body
  return z.preprocess(listed, lenient(AgentMailEnvelope))
})

const Envelope = late(() =>
  z.union([record(() => ({ envelope: AgentMailEnvelope })).transform((one) => one.envelope), AgentMailEnvelope]),
)

export const agentMailLines = {
  /** What the conversation has sent and got. */
  'GET /v1/threads/{id}/agent-mail': { answer: Envelopes },
  'POST /v1/agent-mail': { body: NewMail, answer: MailReceipt },
  /** `{id}` is the conversation that gets it. */
  'POST /v1/threads/{id}/agent-mail/{message}/deliver': {
    answer: record(() => ({ envelope: AgentMailEnvelope, turn: anything })),
  },
  'POST /v1/threads/{id}/agent-mail/{message}/read': { answer: Envelope },
  'POST /v1/threads/{id}/agent-mail/{message}/cancel': { answer: Envelope },
} satisfies Lines
