/** Reads off the words of a failed step why it failed, and who stopped it. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { EngineItem } from '#core/engine/conversation.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { clipFirstLine, cutFirstLine, firstOf } from './receiptsText.ts'
import { isWritten } from './tools.ts'

/** What of a failure's text tells the person something. A second line comes along, for who has room for it. */
export function failureLine(text: string): string {
  const [first, more] = cutFirstLine(text)
  const line = redactCredentials(first.trim())
  if (!line) return ''
  const told = line.replace(/^\S+ failed: /, '').replace(/^Failed to execute tool: /, '')
  const isLong = firstOf(told, 80).length < told.length
  const last = isLong ? (/^.*: (.*\S.*)$/.exec(told)?.[1] ?? told) : told
  const rest = (last.trim() || line).replace(/\s*\(os error \d+\)$/, '')
  return more ? translate('receipts.rest_more', { rest, more: cutFirstLine(more)[0] }) : rest
}

/** The line by which the Engine's own refusals are known. */
export function failureSummaryLine({ summary }: EngineItem): string {
  const first = /^.*\S.*$/m.exec(summary)?.[0].trim() ?? ''
  const line = first.replace(/^(?:Error|failed): /, '')
  return /^\S+ failed: (.*)$/.exec(line)?.[1] ?? line.replace(/^[\w./-]+: (?=BLOCKED:)/, '')
}

/** A rule stopped it before it ran. */
export const isBlocked = ({ summary, metadata }: EngineItem) =>
  metadata?.blocked === true || /^\s*(?:failed: )?(?:[\w.-]+(?: failed)?: )?BLOCKED: /.test(summary)

export function blockedReason({ summary, detail, metadata }: EngineItem): string | null {
  const reasons = Array.isArray(metadata?.reasons) ? metadata.reasons.filter(isWritten).join('; ') : ''
  const given =
    reasons || (isWritten(metadata?.reason) ? metadata.reason : listedReasons(`${summary}\n${detail ?? ''}`))
  return clipFirstLine(given.trim(), 80) || null
}

/** What stands behind "Reasons:", or in the points below it. */
function listedReasons(text: string): string {
  const lines = text.split(/\r?\n/).map((line) => line.trim())
  const at = lines.findIndex((line) => line.startsWith('Reasons:'))
  if (at < 0) return ''
  const beside = lines[at]!.slice('Reasons:'.length).trim()
  if (beside) return beside
  const points = lines.slice(at + 1).map((line) => /^(?:[-*•]|\d+[.)])\s+(.+)$/.exec(line)?.[1])
  const end = points.indexOf(undefined)
  return points.slice(0, end < 0 ? undefined : end).join('; ')
}

/** Why a page or a search didn't load. */
export const unavailableReason = ({ summary, detail }: EngineItem) =>
  clipFirstLine(failureLine(summary.trim()), 80) || clipFirstLine(failureLine(detail?.trim() ?? ''), 80)
