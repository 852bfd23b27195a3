/**
 * Puts placeholders where math, plugin cards and addresses stand that the parser would read too far. Code, link
 * destinations and all other addresses are passed over.
 */
import {
  beginsListItem,
  closesFence,
  type Fence,
  isBlank,
  isIndented,
  openingFence,
} from '#renderer/content/markdown/lines.ts'
import { mayHoldEndedAddress, readEndedAddress } from './addresses.ts'
import { createPairedMathReader, type Found, longestSpan, readDollarMath, search } from './mathSpans.ts'
import { type PlaceholderSlot, type Protected, placeholder, placeholderPrefix } from './placeholders.ts'
import { readPluginCardTag } from './pluginCards.ts'

const longestDestination = 2048

export const mayNeedProtection = (text: string): boolean =>
  /\$|\\[([]|<plugin-card/i.test(text) || mayHoldEndedAddress(text)

/** `isTyped`: a person has written it. To them, `\(` is more often a shell's than a formula's. */
export function protectPlaceholders(text: string, isTyped = false): Protected {
  if (!mayNeedProtection(text)) return { text, slots: [], prefix: '' }

  const prefix = placeholderPrefix(text)
  const slots: PlaceholderSlot[] = []
  let written = ''
  let copiedUpTo = 0
  for (const { start, end, content } of findSpans(text, isTyped)) {
    written += text.slice(copiedUpTo, start) + placeholder(prefix, slots.length)
    slots.push({ ...content, source: text.slice(start, end) })
    copiedUpTo = end
  }
  return { text: written + text.slice(copiedUpTo), slots, prefix }
}

function* findSpans(text: string, isTyped: boolean): Generator<Found & { start: number }> {
  const readProse = createProseReader()
  const readPairedMath = createPairedMathReader(text)
  /** What begins something; the characters between them mean nothing here. */
  const marks = /\n|`+|\]\(|(?<![a-z0-9])(?:https?:\/\/|www\.)[^ \t\n\r<>()]+|<p|\\[\\$[(]|\$+/gi

  let at = 0
  while (at < text.length) {
    const lineEnd = text.indexOf('\n', at) + 1 || text.length + 1
    const line = readProse(text.slice(at, lineEnd - 1))
    if (!line) {
      at = lineEnd
      continue
    }

    const contentStart = at + line.quoteMarks.length
    const read = (mark: string, start: number): Found | null => {
      if (mark === '$') return readDollarMath(text, start)
      if (isTyped && mark.startsWith('\\')) return null
      if (mark === '$$' || mark === '\\[' || mark === '\\(') {
        return readPairedMath(mark, start, at, start === contentStart ? line.quoteDepth : 0)
      }
      if (/^[hw]/i.test(mark)) return readEndedAddress(text, start)
      const card = mark.startsWith('<') && readPluginCardTag(text, start)
      return card ? { end: card.end, content: { kind: 'plugin-card', id: card.id, reason: card.reason } } : null
    }

    marks.lastIndex = at
    let match = marks.exec(text)
    for (; match && match[0] !== '\n'; match = marks.exec(text)) {
      const found = read(match[0], match.index)
      if (found) yield { ...found, start: match.index }
      marks.lastIndex = found?.end ?? endOfLiteral(text, match[0], marks.lastIndex)
    }
    at = match ? marks.lastIndex : text.length
  }
}

/** Is shown one line after the other. Answers null for code and blank lines. */
function createProseReader() {
  let fence: Fence | null = null
  let followsBlank = true
  let inList = false

  return (line: string) => {
    if (fence) {
      if (closesFence(fence, line)) fence = null
      return null
    }
    if (isBlank(line)) {
      followsBlank = true
      return null
    }
    if (followsBlank && !inList && /^(?: {4}|\t)/.test(line)) return null

    const quoteMarks = /^ {0,3}(?:>[ \t]*)+/.exec(line)?.[0] ?? ''
    const content = line.slice(quoteMarks.length)
    followsBlank = false
    inList = beginsListItem(content) || (inList && isIndented(content))
    fence = openingFence(line, inList)
    return fence ? null : { quoteMarks, quoteDepth: quoteMarks.split('>').length - 1 }
  }
}

/** Where reading goes on after a mark: behind the code span or link destination that it opens, if that closes. */
function endOfLiteral(text: string, mark: string, from: number): number {
  if (mark === '](') return endOfDestination(text, from)
  if (!mark.startsWith('`')) return from
  for (const run of text.slice(from, from + longestSpan).matchAll(/`+/g)) {
    if (run[0] === mark) return from + run.index + mark.length
  }
  return from
}

function endOfDestination(text: string, from: number): number {
  let open = 1
  const { at } = search(text, from, from + longestDestination, (at) => {
    if (text[at] === '(') open++
    if (text[at] === ')') open--
    return open === 0 || text.startsWith('\n\n', at)
  })
  return open === 0 ? at + 1 : from
}
