/** Keeps a comment at the lines that it is about, while somebody writes on in the file. */
import type { Around, LineComment } from './types.ts'

const longestSnippet = 2000
const longestLine = 200
/** So many lines before and after it tell a line from others that read the same. */
const reach = 4

export const linesOf = (text: string): string[] =>
  text.split('\n').map((line) => line.slice(0, longestSnippet).trimEnd())

/** Ends with a whole line: half of one is found nowhere. */
export function cutSnippet(text: string): string {
  const whole = text.trimEnd()
  if (whole.length <= longestSnippet) return whole
  const end = whole.lastIndexOf('\n', longestSnippet)
  return whole.slice(0, end > 0 ? end : longestSnippet).trimEnd()
}

/** `lines` are those of the file, as far as they are known. */
export function linesAround(lines: readonly string[], startLine: number, endLine: number): Around {
  const read = (from: number, to: number) =>
    Array.from(lines.slice(Math.max(0, from), to), (line = '') => line.trim().slice(0, longestLine))
  return { before: read(startLine - 1 - reach, startLine - 1).reverse(), after: read(endLine, endLine + reach) }
}

/** A line counts by its length, and twice where it stands just as far away. */
const likenessOf = (wanted: readonly string[], found: readonly string[]) =>
  wanted.reduce((sum, text, at) => sum + text.length * (found[at] === text ? 2 : found.includes(text) ? 1 : 0), 0)

/** It stays where its lines are, or are no more. Of several that read the same, those are meant that have the same around them. */
export function followLines<Comment extends LineComment>(comment: Comment, lines: readonly string[]): Comment {
  const { startLine, endLine, snippet } = comment
  if (!snippet.trim()) return comment
  const own = linesOf(snippet)
  const { before, after } = comment.around ?? { before: [], after: [] }
  const [best] = lines
    .flatMap((_, at) => (own.every((text, by) => lines[at + by] === text) ? [at + 1 - startLine] : []))
    .map((by) => {
      const around = linesAround(lines, startLine + by, endLine + by)
      return { by, around, likeness: [likenessOf(before, around.before), likenessOf(after, around.after)] as const }
    })
    // Where lines were taken out, what was around them has come together: one side alone proves nothing.
    .filter(
      ({ likeness: [above, below] }) =>
        above * 4 >= likenessOf(before, before) && below * 4 >= likenessOf(after, after),
    )
    .sort((one, other) => sum(other.likeness) - sum(one.likeness) || Math.abs(one.by) - Math.abs(other.by))
  if (!best) return comment
  const { by, around } = best
  if (by === 0 && JSON.stringify(around) === JSON.stringify(comment.around)) return comment
  return { ...comment, startLine: startLine + by, endLine: endLine + by, around }
}

const sum = ([above, below]: readonly [number, number]) => above + below
