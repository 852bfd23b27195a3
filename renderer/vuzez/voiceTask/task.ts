/**
 * What the person has handed over in a call: one task for each conversation, kept until the next one. It is written down
 * before the Engine hears of it, so that it can be handed over again under the same key and begins only once.
 */
import { flagOrFalse, orAbsent, orNull, record, someWords, words, wordsOrNull } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'

/** What it may touch, as far as that is known. */
const TaskAccess = record(() => {
  const none = orAbsent(z.literal('none'))
  return { commands: orAbsent(z.enum(['none', 'policy'])), files: none, browser: none, desktop: none }
})
export type TaskAccess = z.infer<typeof TaskAccess>

export const VoiceTask = record(() => ({
  key: someWords,
  callId: words,
  brief: someWords,
  fireAt: words,
  /** By which the Engine knows it. Without it nobody can say whether it does. */
  triggerId: wordsOrNull,
  access: orNull(TaskAccess),
  /** What was said to it last while it ran. */
  correction: orNull(record(() => ({ text: words, isConfirmed: flagOrFalse }))),
}))
export type VoiceTask = z.infer<typeof VoiceTask>

export interface TaskPlace {
  person: string | null
  threadId: string
}

export const markOf = ({ person, threadId }: TaskPlace): string => `voice-task:${draftScope(person, threadId)}`
