/** The pieces that a statement of a flowchart is made of. */
import { inOneLine } from '#renderer/content/mermaid/layout/textSize.ts'
import type { Link, Marker, Shape } from '#renderer/content/mermaid/model.ts'
import { letter, name, styled, unquoteLabel } from './source.ts'

/** Reads a text piece by piece. Patterns are sticky. */
export interface Scanner {
  text: string
  at: number
}

/**
 * Needs a sticky pattern: `lastIndex` is set to the scanner's place, so a match counts only if it
 * begins right there. On a miss the scanner stays where it was, which lets callers try one pattern
 * after another.
 */
export function take(scanner: Scanner, pattern: RegExp): RegExpExecArray | null {
  pattern.lastIndex = scanner.at
  const found = pattern.exec(scanner.text)
  if (found) scanner.at = pattern.lastIndex
  return found
}

const escaped = (text: string) => text.replace(/[\\/()[\]{}]/g, '\\$&')

/** The longer signs first. */
const shapes = (
  [
    ['(((', ')))', 'circle'],
    ['([', '])', 'stadium'],
    ['((', '))', 'circle'],
    ['[(', ')]', 'cylinder'],
    ['[[', ']]', 'subroutine'],
    ['[/', '/]', 'rect'],
    ['[/', '\\]', 'rect'],
    ['[\\', '\\]', 'rect'],
    ['[\\', '/]', 'rect'],
    ['[', ']', 'rect'],
    ['(', ')', 'round'],
    ['{{', '}}', 'hexagon'],
    ['{', '}', 'diamond'],
    ['>', ']', 'rect'],
  ] satisfies [string, string, Shape][]
).map(([open, close, shape]) => {
  // Whatever closes the last bracket can't stand in a label without quotes.
  const last = close.includes(']') ? '\\]' : escaped(close.at(-1)!)
  // Group 1 holds a quoted label, group 2 one without quotes, which may be empty. So `A["a]b"]`
  // can have a bracket in its text, while the unquoted form ends at the first one.
  const label = String.raw`(?:\s*"((?:\\.|[^"\\])*)"\s*|([^"${last}][^${last}]*?|))`
  return { shape, pattern: new RegExp(`${escaped(open)}${label}${escaped(close)}`, 'y') }
})

export interface NodeRef {
  id: string
  label?: string
  shape?: Shape
}

const idPattern = new RegExp(String.raw`\s*(${name})`, 'uy')
const stylePattern = new RegExp(styled, 'uy')

export function readNodeRef(scanner: Scanner): NodeRef | null {
  const id = take(scanner, idPattern)?.[1]
  if (!id) return null
  const ref: NodeRef = { id }
  for (const { shape, pattern } of shapes) {
    // A sign that opens but never finds its partner falls through to a shorter one. `A[/x]` fails
    // on both slash forms, then the plain `[` takes it with the label `/x`.
    const found = take(scanner, pattern)
    if (!found) continue
    ref.shape = shape
    ref.label = found[1]?.replace(/\\"/g, '"') ?? unquoteLabel(found[2] ?? '')
    break
  }
  take(scanner, stylePattern)
  return ref
}

export type Arrow = Pick<Link, 'label' | 'style' | 'markerStart' | 'markerEnd'>

const heads: Record<string, Marker> = { '>': 'arrow', '<': 'arrow', o: 'circle', x: 'cross' }
const markerOf = (sign: string | undefined): Marker => heads[sign ?? ''] ?? 'none'

/** An "o" or "x" before a small letter may as well begin a word: neither is guessed. */
const end = String.raw`(>|[ox](?![\p{Ll}_-]))`
/**
 * `plain` is an arrow without text inside, `open` and `close` are the two halves around a text.
 * `A---oB` ends in a circle at `B`, `A---ok` is a bare line to `ok`, and `A--ok` fits neither
 * `plain` nor `open`, so it is no arrow.
 */
const styles = [
  { style: 'solid', open: '--(?![->ox])', plain: `-{2,}${end}|-{3,}`, close: `(?<!-)(?:-{2,}${end}|-{3,})` },
  { style: 'thick', open: '==(?![=>ox])', plain: `={2,}${end}|={3,}`, close: `(?<!=)(?:={2,}${end}|={3,})` },
  {
    style: 'dotted',
    open: String.raw`-\.(?![-.])`,
    plain: String.raw`-\.+-${end}|-\.+-`,
    close: String.raw`(?<!\.)\.+-(?:${end}|(?!${letter}))`,
  },
].map(({ style, open, plain, close }) => ({
  style: style as Link['style'],
  plain: new RegExp(String.raw`\s*([<ox]?)(?:${plain})`, 'uy'),
  open: new RegExp(String.raw`\s*([<ox]?)${open}`, 'uy'),
  close: new RegExp(close, 'gu'),
}))

const betweenBars = /\s*\|(\s*"(?:\\.|[^"\\])*"\s*|[^|]*)\|/y

/**
 * Arrows without inner text go first, in each style. ` -->|yes| B` is taken as ` -->` and then
 * `|yes|` as its label; `-- yes --> B` fits no `plain` and goes on to `readLabelledArrow`.
 */
export function readArrow(scanner: Scanner): Arrow | null {
  for (const { style, plain } of styles) {
    const found = take(scanner, plain)
    if (!found) continue
    const label = take(scanner, betweenBars)?.[1] ?? ''
    return arrow(style, found[1], found[2], label)
  }
  return readLabelledArrow(scanner)
}

/** With the text inside the arrow. */
export function readLabelledArrow(scanner: Scanner): Arrow | null {
  const start = scanner.at
  for (const { style, open, close } of styles) {
    const opened = take(scanner, open)
    if (!opened) continue
    // `close` is global and not sticky: it searches ahead from the end of the opening sign, and
    // what it skips is the label.
    close.lastIndex = scanner.at
    const closed = close.exec(scanner.text)
    const label = scanner.text.slice(scanner.at, closed?.index)
    if (closed && label.trim()) {
      scanner.at = close.lastIndex
      return arrow(style, opened[1], closed[1], label)
    }
    // The opening sign has already moved the scanner. Without going back, the next style, or the
    // caller after a null, would start in the middle of the arrow.
    scanner.at = start
  }
  return null
}

const arrow = (style: Link['style'], start: string | undefined, end: string | undefined, label: string): Arrow => ({
  style,
  label: inOneLine(unquoteLabel(label)),
  markerStart: markerOf(start),
  markerEnd: markerOf(end),
})
