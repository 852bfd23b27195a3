/**
 * How the words of tools become short enough for one line. Lengths count characters, never half of one. Secrets go
 * first: nobody would know one by its half.
 */
import { redactCredentials } from '#core/secrets/credentials.ts'

export const firstOf = (text: string, count: number) =>
  text.length <= count ? text : [...text.slice(0, 2 * count)].slice(0, count).join('')

/** The first line, and all that follows it. */
export function cutFirstLine(text: string): [line: string, rest: string] {
  const end = text.search(/\r?\n/)
  return end < 0 ? [text, ''] : [text.slice(0, end), text.slice(end).replace(/^\r?\n/, '')]
}

/** The first line. "…" stands for its end, and for more lines. */
export function clipFirstLine(text: string, length: number): string {
  const [first, rest] = cutFirstLine(text)
  const line = redactCredentials(first.trim())
  const start = firstOf(line, length)
  return rest || start.length < line.length ? `${start}…` : start
}

/** All lines in one. */
export function foldToLine(text: string): string {
  const lines = redactCredentials(text)
    .split(/\r?\n/)
    .map((line) => line.replace(/\s+/g, ' ').trim())
  const line = lines.filter(Boolean).join(' ⏎ ')
  const start = firstOf(line, 80)
  return start.length < line.length ? `${firstOf(line, 79)}…` : line
}

/** The Engine may begin a tool's output with a line that says how it was allowed. */
export const withoutApprovalLine = (detail: string) => detail.replace(/^\[approval\].*\s*/, '').trim()
