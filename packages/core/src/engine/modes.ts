/** The types of conversation that the Engine can begin. */
import { flagOrTrue, lenient, orNull, record, someWords, words, wordsOrEmpty, wordsOrNull } from '#core/records/open.ts'
import type { z } from '#core/schema.ts'
import type { Lines } from './line.ts'

export const ConversationMode = record(() => ({
  id: someWords,
  /** These two are the Engine's words, and empty where it has none. */
  name: wordsOrEmpty,
  description: wordsOrEmpty,
  available: flagOrTrue,
  /** Why it isn't available. */
  reason: orNull(words.trim().min(1)),
}))
export type ConversationMode = z.infer<typeof ConversationMode>

export const Modes = record(() => ({ default: wordsOrNull, modes: lenient(ConversationMode) }))
export type Modes = z.infer<typeof Modes>

export const modeLines = { 'GET /v1/modes': { answer: Modes } } satisfies Lines
