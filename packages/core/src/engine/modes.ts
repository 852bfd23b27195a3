/** The types of conversation that the Engine can begin. */
import { lenient, orNull, record, someWords, words, wordsOrNull } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import type { Lines } from './line.ts'

export const ConversationMode = record(() => ({
  id: someWords,
  /** These two are the Engine's words, and empty where it has none. */
  name: words.default('').catch(''),
  description: words.default('').catch(''),
  available: z.boolean().default(true).catch(true),
  /** Why it isn't available. */
  reason: orNull(words.trim().min(1)),
}))
export type ConversationMode = z.infer<typeof ConversationMode>

export const Modes = record(() => ({ default: wordsOrNull, modes: lenient(ConversationMode) }))
export type Modes = z.infer<typeof Modes>

export const modeLines = { 'GET /v1/modes': { answer: Modes } } satisfies Lines
