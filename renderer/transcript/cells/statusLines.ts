/** Reads what the Engine says beside the work: that it tries again, that a provider refuses, that the disk is full. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { isRecord } from '#core/records/open.ts'

export interface RetryLine {
  phase: 'attempt' | 'recovery' | 'exhaustion' | 'stopped' | 'interrupted'
  /** What failed is the connection to the model's provider. */
  transport: boolean
  /**
   * Null if the text gives neither of the two reasons.
   */
  cause: 'limited' | 'busy' | null
  waitMs: number | null
}

export type ProviderTroubleKind = 'no_key' | 'key' | 'access' | 'limited' | 'busy' | 'dropped'

/**
 * The keys are compared as they are, capitals included: 'full access' would find nothing.
 */
const permissionLabels = new Map([
  ['ask', 'permission.ask'],
  ['accept edits', 'permission.accept_edits'],
  ['auto', 'permission.auto_review'],
  ['Full Access', 'permission.full_access'],
] as const)

/**
 * A change of permissions is told in the reader's language if its new value is in the table. A
 * missing record or an unlisted value falls back to the summary.
 */
export function statusLineText({ metadata, summary }: EngineItem): string {
  const change = metadata?.permissions_changed
  const label = isRecord(change) ? permissionLabels.get(change.to as never) : undefined
  return label ? translate('permission.changed', { label: translate(label) }) : summary
}

const transports = new Set([
  'HTTP',
  'transport',
  'stream',
  'stream-open',
  'stream-resume',
  'transparent',
  'transparent-stream',
])

/**
 * 'Retry attempt: HTTP 429, waiting 1.5s' gives phase 'attempt', channel 'HTTP' and so `transport`
 * true, cause 'limited' and `waitMs` 1500. Text that doesn't begin this way gives null.
 */
export function parseRetryLine(text: string): RetryLine | null {
  // The channel is everything up to the next space, so 'HTTP,' with its comma would not be found
  // among the transports. The empty array stands in for a failed match and leaves `phase`
  // undefined.
  const [, phase, channel = ''] = /^Retry (attempt|recovery|exhaustion|stopped|interrupted):\s*(\S*)/.exec(text) ?? []
  if (!phase) return null
  const seconds = /\bwaiting (\d+(?:\.\d+)?)s\b/.exec(text)?.[1]
  return {
    phase: phase as RetryLine['phase'],
    transport: transports.has(channel),
    cause: causeOf(text),
    waitMs: seconds ? Math.round(Number(seconds) * 1000) : null,
  }
}

/**
 * The limit is tried first and wins if both fit. A number from 500 to 599 counts only straight
 * after 'upstream'.
 */
function causeOf(text: string): RetryLine['cause'] {
  if (/\brate limited\b|\b429\b/i.test(text)) return 'limited'
  return /\bupstream 5\d\d\b/.test(text) ? 'busy' : null
}

/**
 * The first pattern that fits decides, so the order matters: a missing key also fits the broader
 * 'Authentication failed' and would be reported as 'key' if that came first.
 */
const troubles: readonly [ProviderTroubleKind, RegExp][] = [
  ['no_key', /^Authentication failed: there is no key\b/i],
  ['key', /^Authentication failed\b/i],
  ['access', /^Authorization failed\b/i],
  ['limited', /^Rate limit|\brate limit(ed)?\b/i],
  ['busy', /^Server error \(5\d\d\)|\boverloaded\b/i],
  ['dropped', /\bstream closed before\b|\bstream ended before\b/i],
]

export const providerTroubleOf = (text: string): ProviderTroubleKind | null =>
  troubles.find(([, pattern]) => pattern.test(text))?.[0] ?? null

export const outOfDiskNotice = (text: string): string | null =>
  /no space left on device|ENOSPC|disk (?:is )?full|out of disk/i.test(text) ? translate('notice.out_of_disk') : null
