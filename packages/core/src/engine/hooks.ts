/** Commands that run by themselves when something happens in a conversation. */
import {
  flagOrFalse,
  flagOrTrue,
  lenient,
  orElse,
  record,
  someWords,
  words,
  wordsOrEmpty,
  wordsOrNull,
} from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import type { Lines } from './line.ts'

export const EngineHook = record(() => ({
  name: wordsOrNull,
  event: someWords,
  /** The names of tools, in the older form. */
  matcher: wordsOrNull,
  /** Which calls it is for, as its file has it. */
  condition: z.unknown().optional(),
  command: wordsOrEmpty,
  background: flagOrFalse,
  timeout_secs: orElse(z.number(), 0),
  /** 'global', 'project' or 'plugin' */
  source: orElse(words, 'global'),
}))
export type EngineHook = z.infer<typeof EngineHook>

export const EngineHooks = record(() => ({
  enabled: flagOrTrue,
  hooks: orElse(lenient(EngineHook), []),
  /** What couldn't be read or doesn't run, in words for the person. */
  problems: orElse(lenient(words), []),
}))
export type EngineHooks = z.infer<typeof EngineHooks>

export const hookLines = { 'GET /v1/hooks': { answer: EngineHooks } } satisfies Lines
