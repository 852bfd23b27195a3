/**
 * Markdown that breaks off in the middle, made to look as it most likely will: no asterisks that turn bold a moment
 * later, no half of an address, no row of bars before it is a table.
 */
import { findOpenMath, type OpenMath } from '#renderer/content/markdown/dialect/mathRegion.ts'
import { holdsTex } from '#renderer/content/markdown/dialect/mathSpans.ts'
import { type Fence, followFences, isBlank, lineStart } from '#renderer/content/markdown/lines.ts'
import { completeInline } from './completeInline.ts'

/** A list item, heading or table row, in a quote or not: no mark reaches into it from the line above. */
const beginsAnew = /^[ \t>]*(?:(?:[-+*]|\d{1,9}[.)]|#{1,6})[ \t]|\|)/

export function completeMarkdown(source: string): string {
  const lines = source.split('\n')
  const fences = followFences()
  /** The first line of the words that are still being written. */
  let first = 0
  lines.forEach((line, at) => {
    const isLast = at === lines.length - 1
    if (fences.isCode(line) || (isBlank(line) && !isLast)) first = at + 1
    else if (beginsAnew.test(line)) first = at
  })

  const fence = fences.open()
  if (fence) return closeFence(source, fence)
  const math = findOpenMath(source)
  if (math && isFormula(math)) return closeMath(source, math)
  dropLoneMark(lines)
  const words = lines.splice(first)
  if (words.length > 0) lines.push(...completeInline(words.join('\n')).split('\n'))
  dropLoneMark(lines)
  return withTableRule(lines).join('\n')
}

const loneMark = /^[ \t>]*(?:(?:[-+*]|\d{1,9}[.)])[ \t]+)*(?:[-+*]|--|==?|(\d{1,9}[.)]))[ \t]*$/

/** A dash below a line would make a heading of it, and any other mark a word, until it turns out to begin a list. */
function dropLoneMark(lines: string[]) {
  const found = loneMark.exec(lines.at(-1) ?? '')
  // A number that stands alone may be all that there is to say.
  if (found && !(found[1] && isBlank(lines.at(-2) ?? ''))) lines.pop()
}

/** `\[To do] this` and a price in dollar signs aren't closed either, and never will be. */
const isFormula = ({ tex, isFirst }: OpenMath) =>
  (holdsTex(tex) || (isFirst && /^[ \t]*\n/.test(tex))) && !/^[^[\\^_{}=<>]*\]/.test(tex)

/** As a formula it keeps its signs and lines, which would mean something else among words. */
function closeMath(source: string, { opener, tex }: OpenMath): string {
  if (isBlank(withoutHalfCloser(tex))) return completeMarkdown(source.slice(0, source.lastIndexOf(opener)))
  return `${withoutHalfCloser(source)}\n${opener === '$$' ? '$$' : '\\]'}`
}

const withoutHalfCloser = (tex: string) =>
  tex
    .trimEnd()
    .replace(/[\\$]$/, '')
    .trimEnd()

/** The first backticks of the closing fence are no code. */
export function withoutHalfFence(code: string): string {
  const lastLine = lineStart(code, code.length)
  return /^[ \t]*(?:`{1,2}|~{1,2})$/.test(code.slice(lastLine)) ? code.slice(0, lastLine) : code
}

function closeFence(source: string, { mark, indent, quoted }: Fence): string {
  const code = withoutHalfFence(source)
  // A list or a quote closes its fence by ending.
  if (indent > 0 || quoted) return code
  return code.endsWith('\n') ? code + mark : `${code}\n${mark}`
}

/** Gives the head of a table its rule, while that is missing or not whole. */
function withTableRule(lines: string[]): string[] {
  const isRuleBegun = /^(?:\|[ \t|:-]*)?$/.test(lines.at(-1) ?? '') && lines.at(-2)?.startsWith('|')
  const headAt = lines.length - (isRuleBegun ? 2 : 1)
  const head = lines[headAt] ?? ''
  if (!head.startsWith('|') || lines[headAt - 1]?.includes('|')) return lines
  const cells = head.trimEnd().match(/\|(?:\\.|[^|\\])+|\|(?=\|)/g)?.length ?? 0
  return cells > 0 ? [...lines.slice(0, headAt + 1), `|${'-|'.repeat(cells)}`] : lines.slice(0, headAt)
}
