/** Tells, by lines alone, which blocks of a text that still arrives are finished. They are never read again. */
import { isProse } from '#renderer/content/markdown/dialect/mathSpans.ts'
import {
  beginsListItem,
  beginsQuote,
  type FenceState,
  followFences,
  isBlank,
  isIndented,
  isLinkDefinition,
} from '#renderer/content/markdown/lines.ts'

export interface StreamSplit {
  text: string
  /** The sources of the finished blocks. The same list until another one is finished. */
  stable: readonly string[]
  tailStart: number
  tail: string
  /** As it was before the last line: those above it are never read again. */
  readonly reading: Reading
}

interface Reading {
  /** Where the next line begins. */
  next: number
  kind: BlockKind | null
  closer: string | null
  followsBlank: boolean
  contentEnd: number
  fences: FenceState
}

const readFrom = (start: number): Reading => ({
  ...{ next: start, kind: null, closer: null, followsBlank: false, contentEnd: start },
  fences: { fence: null, inList: false },
})

export const emptySplit: StreamSplit = { text: '', stable: [], tailStart: 0, tail: '', reading: readFrom(0) }

type BlockKind = 'list' | 'blockquote' | 'table' | 'other'

export function lineBlockKind(line: string): BlockKind {
  if (beginsListItem(line)) return 'list'
  if (beginsQuote(line)) return 'blockquote'
  return line.includes('|') ? 'table' : 'other'
}

/** Whether a line belongs to the block before it although a blank line lies between them. */
export function continuesBlock(kind: BlockKind, line: string): boolean {
  if (isIndented(line) || /^ {0,3}(?:=+|-+)[ \t]*$/.test(line) || isLinkDefinition(line)) return true
  // A number alone may be the next item, whose full stop is still on its way.
  if (kind === 'list') return beginsListItem(line) || /^ ?\d{1,9}$/.test(line)
  if (kind === 'blockquote') return beginsQuote(line)
  return kind === 'table' && line.includes('|')
}

/** What may hold blank lines besides code: display math, comments and some HTML. */
const regions = [
  ['$$', '$$'],
  ['\\[', '\\]'],
  ['<!--', '-->'],
  ...['pre', 'script', 'style', 'textarea'].map((name) => [`<${name}`, `</${name}>`] as const),
] as const

function awaitedCloser(line: string): string | null {
  const text = line.trimStart()
  const region = regions.find(([opener, closer]) => text.startsWith(opener) && !text.includes(closer, opener.length))
  return region && !(region[0] === '$$' && isProse(`${text.slice(2)}\n`, true)) ? region[1] : null
}

/** `hasGrown`: the text begins with the one before. */
export function StreamBlockSplitter(previous: StreamSplit, text: string, hasGrown: boolean): StreamSplit {
  if (hasGrown && text.length === previous.text.length) return previous
  if (!text) return emptySplit
  let { stable, tailStart, reading } = hasGrown ? previous : emptySplit
  let { next, kind, closer, followsBlank, contentEnd } = reading
  const fences = followFences(reading.fences)

  for (const written of text.slice(next).split('\n')) {
    const start = next
    reading = { next, kind, closer, followsBlank, contentEnd, fences: fences.state() }
    const line = written.endsWith('\r') ? written.slice(0, -1) : written
    next += written.length + 1

    if (fences.open()) fences.isCode(line)
    else if (closer) closer = line.includes(closer) ? null : closer
    else if (isBlank(line)) {
      followsBlank = true
      continue
    } else {
      // It may make links of words anywhere, so nothing is finished.
      if (isLinkDefinition(line)) return { ...emptySplit, text, tail: text }
      if (kind === null || (followsBlank && !continuesBlock(kind, line))) {
        if (kind !== null) stable = [...stable, text.slice(tailStart, contentEnd)]
        tailStart = start
        kind = lineBlockKind(line)
      }
      // Lists often begin right below the line that announces them.
      if (beginsListItem(line)) kind = 'list'
      followsBlank = false
      if (!fences.isCode(line)) closer = awaitedCloser(line)
    }
    contentEnd = start + line.length
  }
  const lastLine = reading.next
  return {
    text,
    stable,
    tailStart,
    tail: text.slice(tailStart),
    reading: lastLine === tailStart ? readFrom(lastLine) : reading,
  }
}
