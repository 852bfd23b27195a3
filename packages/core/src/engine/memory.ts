/**
 * What is remembered from one conversation to the next: facts about the person, and about a folder. An Engine tells those
 * about the person and about its own folder.
 */
import {
  amount,
  anything,
  flagOrFalse,
  lenient,
  listOfWords,
  orElse,
  record,
  someWords,
  words,
  wordsOrEmpty,
  wordsOrNull,
} from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { Lines } from './line.ts'

export const longestFact = 8000

const Draft = record(() => ({
  /** The folder that it is about; null when it is about the person. */
  scope: orElse(
    record(() => ({ workspace: wordsOrNull })),
    { workspace: null },
  ),
  kind: orElse(words, 'fact'),
  title: wordsOrEmpty,
  body: wordsOrEmpty,
  /** 'user' where the person has said it themselves. */
  evidence: orElse(lenient(record(() => ({ kind: orElse(words, 'agent') }))), []),
  /** What it shall take the place of. */
  parent_ids: listOfWords,
}))

export const MemoryRecord = record(() => ({
  id: someWords,
  revision: z.int(),
  /** 'candidate' until the person agrees, then 'active'. */
  status: words,
  draft: Draft,
  /** In seconds. */
  created_at: orElse(amount, 0),
  updated_at: orElse(amount, 0),
}))
export type MemoryRecord = z.infer<typeof MemoryRecord>

const known = { id: words, revision: z.int() }
/** `request_key`: the same one again does nothing twice. */
const written = { request_key: words, title: words, body: words }

/** What the person does with a fact. One that was forgotten comes back by `replace`. */
export const MemoryCommand = late(() =>
  z.discriminatedUnion('action', [
    z.object({ action: z.enum(['approve', 'reject', 'forget']), ...known }),
    z.object({ action: z.literal('replace'), ...known, ...written }),
    z.object({ action: z.literal('remember'), ...written, global: z.literal(true) }),
  ]),
)
export type MemoryCommand = z.infer<typeof MemoryCommand>

export const memoryLines = {
  /**
   * Newest first. 503 while the person has switched memory off. `ids`, with commas between them: just these, and what they
   * want to take the place of, whatever folder they are about.
   */
  'GET /v1/memory/lens': {
    query: { limit: amount.nullish(), after: words.nullish(), ids: words.nullish() },
    answer: record(() => ({
      entries: orElse(lenient(record(() => ({ memory: MemoryRecord }))), []),
      next_after: wordsOrNull,
      can_review: flagOrFalse,
      can_forget: flagOrFalse,
    })),
  },
  /** Something has changed since `after`: whoever shows the facts reads them anew. */
  'GET /v1/memory/events': {
    query: { after: amount, limit: amount.nullish() },
    answer: record(() => ({
      events: orElse(z.array(z.unknown()), []),
      next_after: orElse(amount, 0),
      has_more: flagOrFalse,
    })),
  },
  /** 409 when the fact is another one by now. */
  'POST /v1/memory/lens/actions': {
    body: late(() => z.object({ command: MemoryCommand })),
    answer: anything,
  },
} satisfies Lines
