/** Closes the emphasis and code that the last words leave open. Of a link that isn't whole, only the words stay. */
import { isWide, opensEmphasis } from '#renderer/content/markdown/dialect/emphasis.ts'
import { isHtmlName } from '#renderer/content/markdown/dialect/htmlNames.ts'

/** An escaped character, a code span up to its end or the text's, a run of emphasis marks. */
const marks = /\\.|(`+)(?!`)(?:.*?(?<!`)\1(?!`)|(.*))|\*{1,3}|_{1,3}|~~/gs

/** `[words`, `[words]` or `[words](half an addr` at the very end; the same of a picture. */
const brokenLink = /(!?)(?<![\w\\\]])\[([^[\]\n]*)(?:\](?:\((?:[^()\n]|\([^()\n]*\))*(?:\([^()\n]*)?)?)?$/
/** `<br` or `<img src="half an addr`. What goes on with a blank and no attribute may be `a <b and more`. */
const brokenTag = /<\/?([a-z][\w-]*)(?:\s+[\w-]+=[^<>]*|\s*\/?)$/i
/** What looks like the words of a link and is whole: a task's box, a footnote, the marker of an alert. */
const noLink = /^\[(?:[ xX]|[\^!][^\]]*)\]$/

/** Nobody means so many: they stay as they are, as in the whole text. */
const mostOpen = 10

export function completeInline(text: string): string {
  const words = text.trimEnd()
  const open = openMarks(words)
  if (open.length > mostOpen) return text
  const shown = open.at(-1)?.mark.startsWith('`') ? words : withoutBrokenLink(words)
  const closed = close(shown, shown === words ? open : openMarks(shown))
  return closed === words ? text : closed
}

function withoutBrokenLink(words: string): string {
  return words
    .replace(/<plugin-card[^<>]*$/i, '')
    .replace(brokenTag, (found: string, name: string) => (isHtmlName(name) ? '' : found))
    .replace(brokenLink, (found: string, picture: string, label: string, at: number) => {
      const isInCode = openMarks(words.slice(0, at)).at(-1)?.mark.startsWith('`')
      if (noLink.test(found) || isInCode) return found
      return picture ? '' : label
    })
    .trimEnd()
}

interface OpenMark {
  mark: string
  at: number
}

/** The outermost first. */
function openMarks(words: string): OpenMark[] {
  const open: OpenMark[] = []
  for (const { 0: found, 1: backticks, 2: unclosedCode, index: at } of words.matchAll(marks)) {
    if (backticks && unclosedCode !== undefined) open.push({ mark: backticks, at })
    if (backticks || found.startsWith('\\')) continue

    const before = words.charAt(at - 1)
    const after = words.charAt(at + found.length)
    if (/\S/.test(before) && open.at(-1)?.mark[0] === found[0]) {
      const isInsideWord = found.startsWith('_') && /[\p{L}\d]/u.test(after)
      if (!isInsideWord) closeMarks(open, found)
    } else if (mayOpen(found, before, after)) open.push({ mark: found, at })
  }
  return open
}

/** Not in the middle of `a*b`, `src/**` and `docs/_index`, although the parser would take a mark there. */
function mayOpen(mark: string, before: string, after: string): boolean {
  if (/^$|[\s\p{Ps}\p{Pi}\p{Pf}\p{Pd}>"'*_~|]/u.test(before)) return !/\s/.test(after)
  if (mark.startsWith('_') || !opensEmphasis(before, after || 'a')) return false
  return isWide(before) || (/[/:]/.test(before) && /^[\p{L}\d]?$/u.test(after))
}

/** A run may close several marks, or half of one. */
function closeMarks(open: OpenMark[], run: string) {
  let left = run.length
  for (let last = open.at(-1); left > 0 && last && last.mark[0] === run[0]; last = open.at(-1)) {
    const taken = Math.min(left, last.mark.length)
    last.mark = last.mark.slice(taken)
    if (!last.mark) open.pop()
    left -= taken
  }
}

/** A mark that nothing follows yet is left out. */
const close = (words: string, open: OpenMark[]): string =>
  open.reduceRight(
    (text, { mark, at }) => (at + mark.length >= text.length ? text.slice(0, at).trimEnd() : text + mark),
    words,
  )
