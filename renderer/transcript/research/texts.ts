/*
 * Turns raw research values into short texts for display: an address into its host, a byte count
 * into a size, a refusal into a sentence.
 */
import { redactCredentials } from '#core/secrets/credentials.ts'
import { parseUrl } from '#core/web.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { isRefusalReason } from '#renderer/foundation/thread/tools.ts'
import type { Refusal } from '#renderer/foundation/thread/types.ts'

/** The host without "www.", as people say it. */
export const urlHostLabel = (url: string): string => parseUrl(url)?.hostname.replace(/^www\./, '') || url

const kilobyte = 1024

export function fileSizeText(bytes: number | null): string | null {
  if (bytes === null || !Number.isFinite(bytes) || bytes <= 0) return null
  if (bytes < kilobyte) return `${formatNumber(bytes)} B`
  // Rounded before the unit is chosen, so 1023.5 kilobytes becomes 1 MB and not 1024 KB.
  const kilobytes = Math.round(bytes / kilobyte)
  if (kilobytes < kilobyte) return `${formatNumber(kilobytes)} KB`
  return `${formatNumber(Math.round((bytes / kilobyte ** 2) * 10) / 10)} MB`
}

export function refusalText({ message, reason }: Refusal): string {
  // A message wins over the reason; an empty one counts as none. A reason that isRefusalReason
  // accepts adds nothing, so the plain sentence is used.
  const why = message || (isRefusalReason(reason) ? null : reason)
  return why
    ? redactCredentials(translate('chatbot.safety_refusal_reason', { reason: why }))
    : translate('chatbot.safety_refusal')
}
