/** Finds the end of a formula from its opener. Every search is bounded, and none looks twice where one has failed. */
import type { SlotContent } from './placeholders.ts'

export const longestSpan = 8192

export interface Found {
  end: number
  content: SlotContent
}

const isBlankLineAt = (text: string, at: number) => text[at] === '\n' && /^\n[ \t]*\n/.test(text.slice(at, at + 64))

/** The first place from `from` on at which `stops` holds, passing over escaped characters; else where it gave up. */
export function search(text: string, from: number, limit: number, stops: (at: number) => boolean) {
  const end = Math.min(text.length, limit)
  let at = from
  while (at < end) {
    if (stops(at)) return { at, stopped: true }
    at += text[at] === '\\' ? 2 : 1
  }
  return { at, stopped: false }
}

const closers = { $$: '$$', '\\[': '\\]', '\\(': '\\)' }

// Two dollar signs also stand for a price, or for the number of a process. Then words lie between them, and no formula.

/** Signs that every longer formula has, and few words. */
export const holdsTex = (text: string): boolean => /[\\^_{}=<>]/.test(text)

/** A command, or no blank at all: a formula, whatever its signs would mean among words. */
const isPlainTex = (text: string) => !text.includes('`') && (/\\[a-z]/i.test(text) || !/\s/.test(text))

/** What no other formula begins with, or holds. */
const wordsAlone = /^\s*(?:[),;:?、。，；：？！）]|[.|–—]\s|\*\*)|\*\*\p{L}|:\/\/|`/u
const wordsInARow = /\p{L}{2}[\s\p{P}|]+\p{L}{2}|[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]{2}/u
const loneWord = /^\s+\p{L}{2,}\s+$/u
const blockBelow = /\n[ \t>]*(?:(?:[-*]|\d{1,9}[.)]|#{1,6})[ \t]|\|)/

/** Whether nothing but the marks of quotes and list items stands before `at` in the line that begins at `lineStart`. */
export const beginsLine = (text: string, lineStart: number, at: number): boolean =>
  at - lineStart < 64 && /^[\s>*+-]*(?:\d+[.)]\s+)?$/.test(text.slice(lineStart, at))

/** `isFirst`: the first of the dollar signs begin their line. */
export function isProse(tex: string, isFirst: boolean): boolean {
  if (isPlainTex(tex)) return false
  if (wordsAlone.test(tex)) return true
  if (isFirst && /^[ \t]*\n/.test(tex)) return false
  if (!isFirst && (loneWord.test(tex) || blockBelow.test(tex))) return true
  if (holdsTex(tex)) return false
  const below = tex.includes('\n') ? tex.slice(tex.indexOf('\n')) : ''
  return wordsInARow.test(tex) || /\p{L}{2}/u.test(below) || blockBelow.test(tex)
}

export type PairedOpener = keyof typeof closers

/** For one text, read from its start to its end. */
export function createPairedMathReader(text: string) {
  const searchedUpTo = { $$: 0, '\\[': 0, '\\(': 0 }

  /** `quoteDepth`: so many quote marks begin each of its further lines, and are no part of it. */
  return (opener: PairedOpener, start: number, lineStart: number, quoteDepth: number): Found | null => {
    const closer = closers[opener]
    const isInline = opener === '\\('
    const from = Math.max(start + 2, searchedUpTo[opener])
    const stops = (at: number) => text.startsWith(closer, at) || (isInline && isBlankLineAt(text, at))
    const { at, stopped } = search(text, from, start + 2 + longestSpan, stops)
    if (!stopped || text[at] === '\n') {
      // Behind a blank line this stays put, so the openers before it give up at once.
      searchedUpTo[opener] = at
      return null
    }
    const written = text.slice(start + 2, at)
    if (opener === '$$' && isProse(written, beginsLine(text, lineStart, start))) return null
    const tex = (isInline ? written : withoutQuoteMarks(written, quoteDepth)).trim()
    return tex ? { end: at + 2, content: { kind: isInline ? 'math-inline' : 'math-block', tex } } : null
  }
}

const withoutQuoteMarks = (tex: string, depth: number) =>
  depth > 0 ? tex.replace(new RegExp(`\n(?: {0,3}> ?){1,${depth}}`, 'g'), '\n') : tex

const amountOfMoney = /^\d+(?:,\d{3})*(?:\.\d+)?\s+[A-Za-z]{2,}\b/

/** Between single dollar signs, unless they look like prices or variables of a shell. */
export function readDollarMath(text: string, start: number): Found | null {
  if (!/[^ \t\n\r$]/.test(text.charAt(start + 1))) return null
  const stops = (at: number) => text[at] === '$' || text[at] === '`' || isBlankLineAt(text, at)
  const { at, stopped } = search(text, start + 1, start + 1 + longestSpan, stops)
  if (!stopped || text[at] !== '$') return null

  const [before, after] = [text.charAt(at - 1), text.charAt(at + 1)]
  const opensAnother = /[([{"'“‘/—–]/.test(before) && /[A-Za-z0-9\\]/.test(after)
  if (/[ \t\n\r]/.test(before) || /[$\d]/.test(after) || opensAnother) return null
  const tex = text.slice(start + 1, at).trim()
  return tex && !amountOfMoney.test(tex) ? { end: at + 1, content: { kind: 'math-inline', tex } } : null
}
