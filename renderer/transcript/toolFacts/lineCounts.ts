/** How many lines a call added and removed, from whatever it tells about itself. */
import { itemToolInput, type ToolInput, toolCategory } from '#renderer/foundation/thread/tools.ts'
import type { EngineItem } from '#core/engine/conversation.ts'

/** At least one of the two is above zero. */
export interface LineCounts {
  added: number
  removed: number
}

/** Up to here two texts are compared exactly; the table of a larger edit would hold up the page. */
const MOST_CELLS = 250_000

const countsOf = (added: number, removed: number): LineCounts | null => (added || removed ? { added, removed } : null)

export function toolLineCounts(item: EngineItem, detail: string | null): LineCounts | null {
  if (toolCategory(item) !== 'write') return null
  const told = item.metadata ?? {}
  const added = wholeCount(told.lines_added ?? told.additions ?? told.added)
  const removed = wholeCount(told.lines_removed ?? told.deletions ?? told.removed)
  if (added !== null || removed !== null) return countsOf(added ?? 0, removed ?? 0)
  return (detail ? patchLineCounts(detail) : null) ?? inputLineCounts(itemToolInput(item) ?? {})
}

const wholeCount = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? Math.trunc(value) : null

function inputLineCounts(input: ToolInput): LineCounts | null {
  const text = (...keys: string[]) => keys.map((key) => input[key]).find((value) => typeof value === 'string')
  const before = text('old_string', 'old_str', 'oldText')
  const after = text('new_string', 'new_str', 'newText')
  if (before !== undefined && after !== undefined) return lineChangeCounts(before, after)
  if (typeof input.patch === 'string') return patchLineCounts(input.patch)
  return typeof input.content === 'string' ? countsOf(splitTextLines(input.content).length, 0) : null
}

/** Only of a real patch: any list in a tool's output has lines that begin with a dash. */
export function patchLineCounts(text: string): LineCounts | null {
  const lines = text.split(/\r?\n/)
  if (!lines.some((line) => line.startsWith('@@ '))) return null
  const count = (sign: string) =>
    lines.filter((line) => line.startsWith(sign) && !line.startsWith(sign.repeat(3))).length
  return countsOf(count('+'), count('-'))
}

/** The line break at the end closes the last line; it begins no other. */
export const splitTextLines = (text: string): string[] => (text ? text.replace(/\r?\n$/, '').split(/\r?\n/) : [])

export function lineChangeCounts(oldText: string, newText: string): LineCounts | null {
  if (oldText === newText) return null
  const [before, after] = withoutEqualEnds(splitTextLines(oldText), splitTextLines(newText))
  const isSmall = before.length * after.length <= MOST_CELLS
  const common = isSmall ? commonLineCount(before, after) : equalLineCount(before, after)
  return countsOf(after.length - common, before.length - common)
}

function withoutEqualEnds(a: string[], b: string[]): [string[], string[]] {
  const shortest = Math.min(a.length, b.length)
  let head = 0
  while (head < shortest && a[head] === b[head]) head++
  let tail = 0
  while (head + tail < shortest && a.at(-1 - tail) === b.at(-1 - tail)) tail++
  return [a.slice(head, a.length - tail), b.slice(head, b.length - tail)]
}

/** The length of the longest common subsequence. */
export function commonLineCount(a: readonly string[], b: readonly string[]): number {
  const [short, long] = a.length <= b.length ? [a, b] : [b, a]
  let above = new Uint32Array(short.length + 1)
  let row = new Uint32Array(short.length + 1)
  for (const line of long) {
    for (let at = 0; at < short.length; at++) {
      row[at + 1] = line === short[at] ? above[at]! + 1 : Math.max(above[at + 1]!, row[at]!)
    }
    const free = above
    above = row
    row = free
  }
  return above[short.length]!
}

/** Lines that both have, in whatever order: lines that only moved count as unchanged. */
function equalLineCount(before: readonly string[], after: readonly string[]): number {
  const unmatched = new Map<string, number>()
  for (const line of before) unmatched.set(line, (unmatched.get(line) ?? 0) + 1)
  let equal = 0
  for (const line of after) {
    const left = unmatched.get(line)
    if (!left) continue
    unmatched.set(line, left - 1)
    equal++
  }
  return equal
}
