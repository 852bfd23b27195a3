/** What a person looks for, and where it stands in a text. The matching itself belongs into a thread of its own. */
import { clipMatchLine, type SearchPatternOptions, searchPatternSource } from '#core/search/lines.ts'

export interface SearchPattern {
  source: string
  flags: 'g' | 'gi'
}

export interface MatchRange {
  start: number
  end: number
}

export interface LineMatch {
  /** Both count from 1. */
  line: number
  column: number
  /** As much of the line as is shown, and where it matches. */
  text: string
  ranges: MatchRange[]
}

export interface PatternOptions extends SearchPatternOptions {
  caseSensitive?: boolean | undefined
}

type Compiled =
  | { ok: true; pattern: SearchPattern }
  | { ok: false; error: 'empty' }
  | { ok: false; error: 'invalid_regex'; message: string }

export function compileSearchPattern(text: string, { caseSensitive, ...options }: PatternOptions): Compiled {
  const query = text.trim()
  if (!query) return { ok: false, error: 'empty' }
  const pattern: SearchPattern = { source: searchPatternSource(query, options), flags: caseSensitive ? 'g' : 'gi' }
  try {
    // Alone first: what is put around it could close a bracket.
    if (options.regex) new RegExp(query)
    new RegExp(pattern.source, pattern.flags)
    return { ok: true, pattern }
  } catch (error) {
    // Before the last colon it repeats the expression.
    return { ok: false, error: 'invalid_regex', message: (error as Error).message.replace(/^.*: /s, '') }
  }
}

const mostAttempts = 100

export function findPatternMatches(line: string, { source, flags }: SearchPattern): MatchRange[] {
  const expression = new RegExp(source, flags)
  const ranges: MatchRange[] = []
  for (let attempt = 0; attempt < mostAttempts; attempt++) {
    const found = expression.exec(line)
    if (!found) break
    const end = found.index + found[0].length
    if (end > found.index) ranges.push({ start: found.index, end })
    else if (expression.lastIndex++ >= line.length) break
  }
  return ranges
}

/** The first lines that match. One that matches without a single character, as "^" does, counts too. */
export function matchingLines(content: string, pattern: SearchPattern, most: number): LineMatch[] {
  const once = new RegExp(pattern.source, pattern.flags.replace('g', ''))
  const matches: LineMatch[] = []
  for (const [at, line] of content.split(/\r?\n/).entries()) {
    if (matches.length >= most) break
    const first = line.search(once)
    if (first < 0) continue
    const ranges = findPatternMatches(line, pattern)
    matches.push({ line: at + 1, column: (ranges[0]?.start ?? first) + 1, text: clipMatchLine(line), ranges })
  }
  return matches
}

export interface MatchSegment {
  text: string
  match: boolean
}

/** The line without the blanks around it, in pieces that match and pieces that don't. */
export function splitMatchSegments(text: string, ranges: readonly MatchRange[]): MatchSegment[] {
  const end = text.trimEnd().length
  let at = text.length - text.trimStart().length
  const segments: MatchSegment[] = []
  function add(to: number, match: boolean) {
    const piece = text.slice(at, Math.min(to, end))
    if (piece) segments.push({ text: piece, match })
    at = Math.max(at, to)
  }
  for (const range of ranges) {
    add(range.start, false)
    add(range.end, true)
  }
  add(end, false)
  return segments
}
