/** What a service says about why it refused, as far as it is fit for the person to read. */
import { capitalized } from '#renderer/foundation/texts/names.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { isRecord } from '#core/records/open.ts'

const withoutControls = (text: string) => text.replace(/[\0-\x1f\x7f]+/g, ' ')
const firstOf = (text: string, most: number) => [...text].slice(0, most).join('')

/** One line of at most 300 characters, or null when nothing is left of it. */
export function cleanReason(reason: unknown): string | null {
  return typeof reason === 'string' ? firstOf(withoutControls(reason).trim(), 300) || null : null
}

/** The first of an answer's messages that is meant for people: "membership_revision_stale" isn't. */
export function humanErrorText(body: unknown): string | null {
  if (!isRecord(body)) return null
  const { error, message } = body
  const candidates = [isRecord(error) ? error.message : null, message, error].map(cleanReason)
  return candidates.find((text) => text !== null && !/^[\p{L}\p{N}]+(?:[_.:-][\p{L}\p{N}]+)+$/u.test(text)) ?? null
}

/** "Not sent: …" with the Engine's reason, or null when it gave none. */
export function notSentText(body: unknown): string | null {
  const message = isRecord(body) && isRecord(body.error) ? body.error.message : null
  if (typeof message !== 'string') return null
  const line = withoutControls(message.split(/\r\n|\r|\n/, 1)[0]!)
  const why = firstOf(line.replace(/^\s*(?:failed to[^:]*:\s*)+/i, '').trim(), 300)
  return why ? translate('outcome.not_sent_why', { why: capitalized(why) }) : null
}

/** Why a message with pictures wasn't taken. */
export function imagesRefusedText(body: unknown): string {
  const { error, message } = isRecord(body) ? body : {}
  const reasons = [isRecord(error) ? error.message : error, message]
  const reason = reasons.find((text): text is string => typeof text === 'string' && text.trim() !== '')
  if (reason === undefined) return translate('composer.images_refused')
  const line = withoutControls(reason.trim().split(/\r\n|\r|\n/, 1)[0]!)
  return translate('composer.images_refused_why', { why: capitalized(firstOf(line, 200)) })
}
