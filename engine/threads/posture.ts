import type { Posture } from '#engine/records.ts'

const words: Record<string, Posture> = {
  ask: 'ask',
  suggest: 'ask',
  on_request: 'ask',
  untrusted: 'ask',
  never: 'never',
  accept_edits: 'accept_edits',
  acceptedits: 'accept_edits',
  edits: 'accept_edits',
  auto: 'auto_review',
  auto_review: 'auto_review',
  full_access: 'full_access',
  bypass: 'full_access',
  yolo: 'full_access',
}

/** The permissions that a word stands for, in any of the spellings that callers use. */
export const readPosture = (word: string): Posture | null =>
  words[word.trim().toLowerCase().replaceAll('-', '_')] ?? null

export type Deed = 'read' | 'edit' | 'command' | 'network'

/**
 * Whether something may be done without a word from the person. While a plan is made nothing changes, whatever else is
 * allowed. Nobody but the person reviews commands here, so "auto_review" asks for them.
 */
export function judge(deed: Deed, posture: Posture, mode: string | undefined): 'allow' | 'ask' | 'refuse' {
  if (deed === 'read') return 'allow'
  if (mode === 'plan' && deed !== 'network') return 'refuse'
  if (posture === 'full_access') return 'allow'
  if (deed === 'edit' && (posture === 'accept_edits' || posture === 'auto_review')) return 'allow'
  return 'ask'
}
