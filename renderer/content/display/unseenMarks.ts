/** In commands: unseen marks would make one read otherwise than it runs, and enough of them push its end out of sight. */
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translatePlural } from '#renderer/foundation/texts/texts.ts'

/** All blanks but the usual ones, marks that turn the direction of the text, and those that take no room. */
const mark = String.raw`(?![ \t\n\u200c\u200d\ufe00-\ufe0f]|\r\n)[\p{Cc}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]`
/** Persian and emoji need joiners. Beside a letter of English nobody does. */
const joiner = String.raw`(?<![^\0-\x7f])[\u200c\u200d]|(?<=[^\0-\x7f])[\u200c\u200d](?![^\0-\x7f])`
const runs = new RegExp(`(?:${mark}|${joiner})(?:[ \\t]*(?:${mark}|${joiner}))*`, 'gu')

const emptyLines = /(?<![^\n])(?:[ \t]*\r?\n){3,}/g

function codeOf(run: string): string {
  const first = run.codePointAt(0) ?? 0
  const code = `U+${first.toString(16).toUpperCase().padStart(4, '0')}`
  const count = [...run].length
  if (count === 1) return `<${code}>`
  const others = run.replaceAll(String.fromCodePoint(first), '') && ' …'
  return `<${code}${others} ×${formatNumber(count)}>`
}

/** `isProse`: some languages set a blank of their own, or two, beside words and signs. */
export const spelledOut = (text: string, isProse = false): string =>
  text
    .replace(emptyLines, (lines) => `<${translatePlural('approval.empty_lines', lines.split('\n').length - 1)}>\n`)
    .replace(runs, (run) => (isProse && /^\p{Zs}{1,2}$/u.test(run) ? run : codeOf(run)))
