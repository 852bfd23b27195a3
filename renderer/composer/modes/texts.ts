/** What the types of conversation are called, and why one can't be had. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import { isRecord } from '#core/records/open.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

export const MODE_STANDARD = 'standard'
export const MODE_CREATOR = 'creator'

const isKnown = (id: string) => id === MODE_STANDARD || id === MODE_CREATOR

/** `fallback` is what the Engine says; it counts for a mode that the pages don't know. */
export const modeName = (id: string, fallback = ''): string =>
  isKnown(id) ? translate(`mode.${id}.name`) : fallback || id

export const modeDescription = (id: string, fallback = ''): string =>
  isKnown(id) ? translate(`mode.${id}.detail`) : fallback

export const modeTools = (id: string): string | null => (isKnown(id) ? translate(`mode.guide.${id}_tools`) : null)

export function modeRefusalText(reason: string | null | undefined): string {
  if (!reason) return translate('mode.unavailable')
  if (/^creator mode needs a plugin runtime/i.test(reason)) return translate('mode.reason.runtime')
  return /^creator mode is not ready/i.test(reason) ? translate('mode.reason.not_ready') : reason
}

const refusals = new Map<unknown, TextKey>([
  ['unknown_mode', 'mode.refused.unknown'],
  ['mode_unavailable', 'mode.refused.unavailable'],
  ['mode_locked', 'mode.refused.locked'],
  ['mode_not_supported_with_executor', 'mode.refused.agent'],
])

/** Null when the refusal isn't about the mode. */
export function modeChangeRefusal(body: unknown): string | null {
  const key = isRecord(body) && isRecord(body.error) && refusals.get(body.error.code)
  return key ? translate(key) : null
}
