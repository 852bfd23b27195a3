import { named } from '#renderer/foundation/texts/ownWords.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

const states: Readonly<Record<string, TextKey>> = {
  trimmed: 'standing_context.trimmed',
  shortened: 'standing_context.trimmed',
  skipped: 'standing_context.skipped',
  untrusted: 'skills.trust.untrusted',
}

/** What became of it on the way to the agent, where it isn't there as it was written. */
export const leftOutLabel = (state: string): string => named(states, state)
