/** What all kinds of diagrams have in common in how they are written. */
import type { Direction } from '#renderer/content/mermaid/model.ts'
import { Refusal } from './refusal.ts'

const mostLetters = 32_768
const mostLines = 500

/** The lines that say something: the first names the kind. */
export function sourceLines(source: string): string[] {
  const lines = source.length > mostLetters ? [] : source.split(/\r?\n/)
  if (source.length > mostLetters || lines.length > mostLines) throw new Refusal('Mermaid source exceeds length limit')
  // Runs of blanks would be drawn as one anyway, and make patterns slow.
  return lines.map((line) => stripComment(line).replace(/\s+/g, ' ').trim()).filter(Boolean)
}

/** An apostrophe inside a word opens no quotation. */
const quotedOrComment = /("(?:\\.|[^"\\])*(?:"|\\?$)|(?<!\w)'(?:\\.|[^'\\])*(?:'|\\?$))|%%.*$/g

export const stripComment = (line: string): string =>
  line.replace(quotedOrComment, (_all, quoted: string | undefined) => quoted ?? '')

export function unquoteLabel(text: string): string {
  const trimmed = text.trim()
  const [, , inside] = /^(["'])(.*)\1$/s.exec(trimmed) ?? []
  return inside === undefined ? trimmed : inside.replace(/\\(["n])/g, (_all, sign) => (sign === 'n' ? '\n' : sign))
}

/** Letters of every script, so that names needn't be translated. */
export const letter = String.raw`[\p{L}\p{M}\p{N}_]`
/** A name may hold single dashes and dots, but none that begins an arrow. */
export const name = String.raw`${letter}(?:${letter}|\.(?!-)|-(?![-.]))*`
/** The style that a name is given isn't applied. */
export const styled = `(?: ?::: ?${name})?`

export function readDirection(word: string | undefined): Direction | null {
  const direction = word?.toUpperCase()
  if (direction === 'TB') return 'TD'
  return direction === 'TD' || direction === 'LR' || direction === 'RL' || direction === 'BT' ? direction : null
}
