/**
 * Renders the end of a text that still arrives, with one parse a step, and only of what can still change. A long list, quote
 * or table is a single block, so this keeps what is finished in it too, however deep the text has got: items, paragraphs and
 * rows stay the same nodes, and aren't drawn again.
 *
 * 1. The next parse begins at the last block, and in it the last item, paragraph or row, that more text can't make a part
 *    of the one before: its first line is whole, or plainly begins an item or row.
 * 2. It stands below what it needs to be read right: the marks of the items around it, or an empty head with as many columns.
 * 3. A blank line between items makes all of them loose: everything is parsed anew, once.
 * 4. Nothing is kept inside display math that is still open.
 * 5. A paragraph without an end is left behind at the end of a sentence, and goes on as another one.
 *
 * In rare texts a later line changes what was kept. That lasts until the text is whole, and is rendered as a whole.
 */
import type { ListItem, Nodes, RootContent } from 'mdast'
import type { Locale } from '#core/locales.ts'
import { openMathRegion } from '#renderer/content/markdown/dialect/mathRegion.ts'
import { asWritten } from '#renderer/content/markdown/dialect/placeholders.ts'
import { lineStart, openingFence } from '#renderer/content/markdown/lines.ts'
import {
  hasTag,
  type MarkdownElement,
  type MarkdownNode,
  type MarkdownNodes,
} from '#renderer/content/markdown/nodes.ts'
import { renderCachedPart } from '#renderer/content/markdown/render.ts'
import { convertBlocks, type ParsedPart, parsePart } from '#renderer/content/markdown/renderPart.ts'
import { completeMarkdown, withoutHalfFence } from './complete.ts'

/** A list, quote or table that goes on, or an item in which one does. */
interface Level {
  type: 'list' | 'listItem' | 'blockquote' | 'table'
  isLoose: boolean
  /** How many of its children lie behind the cut, with the one that the cut is in. */
  open: number
}

interface Begun {
  /** From the outermost in. */
  levels: readonly Level[]
  /** The outermost, with its finished children alone. */
  element: MarkdownElement
  /** The lines without which the rest would be something else. */
  head: string
}

/** What is finished. */
export interface Kept {
  /** So much of the text it was made of. */
  length: number
  blocks: MarkdownNodes
  begun: Begun | null
}

export const nothingKept: Kept = { length: 0, blocks: [], begun: null }

interface Step {
  nodes: MarkdownNodes
  kept: Kept
}

/** For a text without definitions that has only grown. `kept` is what the step before answered. Never fails. */
export function renderGrowingTail(tail: string, kept: Kept, locale: Locale): Step {
  try {
    const step = renderRest(tail, kept, locale) || renderRest(tail, nothingKept, locale)
    return step || { nodes: [tail], kept: nothingKept }
  } catch {
    return { nodes: [tail], kept: nothingKept }
  }
}

/** Null when the rest doesn't fit what was kept. */
function renderRest(tail: string, kept: Kept, locale: Locale, leavesWords = true): Step | null {
  const { begun } = kept
  const head = begun?.head ?? ''
  const text = head + tail.slice(kept.length)
  const open = !begun && (openCode(text, locale) ?? openHtml(text, locale))
  if (open) return { nodes: [...kept.blocks, open], kept }

  const part = parsePart(completeMarkdown(text))
  const blocks = part.tree.children
  if (begun && !goesOn(blocks[0], begun.levels)) return null

  const rendered = blocks.map((block) => convertBlocks([block], part, locale))
  if (begun) {
    const whole = joined(begun.element, rendered[0]?.[0], begun.levels)
    if (!whole) return null
    rendered[0] = [whole]
  }
  const nodes = [...kept.blocks, ...rendered.flat()]

  const words = leavesWords ? findEndOfWords(text, part) : null
  if (words) {
    const end = kept.length + words.offset - head.length
    const before = renderRest(tail.slice(0, end), kept, locale, false)
    const left = before && leave(before.nodes, words)
    if (left) return { nodes, kept: { length: end, ...left } }
  }

  const cut = findCut(text, part)
  if (!cut) return { nodes, kept }
  const [element] = rendered[cut.block] ?? []
  const finished = cut.inside && finishedOf(element, cut.inside.levels)
  const offset = finished ? cut.inside!.offset : cut.offset
  if (offset <= head.length) return { nodes, kept }
  return {
    nodes,
    kept: {
      length: kept.length + offset - head.length,
      blocks: [...kept.blocks, ...rendered.slice(0, cut.block).flat()],
      begun: finished && { ...cut.inside!, element: finished },
    },
  }
}

const isLoose = (block: RootContent) =>
  block.type === 'list' && Boolean(block.spread || block.children.some((item) => item.spread))

/** Whether the rest begins within the same blocks. What was loose stays so. */
function goesOn(block: RootContent | undefined, [level, ...inner]: readonly Level[]): boolean {
  if (!level) return true
  if (block?.type !== level.type || (isLoose(block) && !level.isLoose)) return false
  if (level.isLoose && block.type === 'list') block.spread = true
  return inner.length === 0 || ('children' in block && goesOn(block.children[0], inner))
}

/** Code whose fence is still open needs no parser but for its first line. */
function openCode(text: string, locale: Locale): MarkdownElement | null {
  const opening = text.slice(0, text.indexOf('\n') + 1)
  const fence = /^[`~]/.test(opening) && openingFence(opening)
  if (!fence || /carousel|plugin-card/i.test(opening) || text.includes(fence.mark, opening.length)) return null
  const [block] = renderCachedPart({ source: opening, context: '' }, locale)
  const code = hasTag(block, 'pre') ? block.children[0] : undefined
  if (!hasTag(code, 'code')) return null
  const lines = withoutHalfFence(text.slice(opening.length))
  return { tag: 'pre', children: [{ ...code, children: [lines && !lines.endsWith('\n') ? `${lines}\n` : lines] }] }
}

const blankLine = /\n[ \t]*\n/
/** By how HTML begins, what ends it. The first that fits counts. */
const endsOfHtml: readonly (readonly [RegExp, RegExp])[] = [
  [/^<(?:pre|script|style|textarea)(?![\w-])/i, /<\/(?:pre|script|style|textarea)>/i],
  [/^<!--/, /-->/],
  [/^<[!?]/, />/],
  [/^<\/?[a-z]/i, blankLine],
]

/** The same for HTML, of which only the source goes on. */
function openHtml(text: string, locale: Locale): MarkdownElement | null {
  const end = endsOfHtml.find(([opening]) => opening.test(text))?.[1]
  if (!end || end.test(text)) return null
  const opening = text.slice(0, text.indexOf('\n') + 1)
  const [block, more] = opening ? renderCachedPart({ source: opening, context: '' }, locale) : []
  if (!hasTag(block, 'p') || block.html === undefined || more) return null
  return { ...block, html: end === blankLine ? text.replace(/\n$/, '') : text }
}

// Where the next parse begins ---------------------------------------------------------------------------------------------

interface Cut {
  /** Where the last block begins that may still change. */
  offset: number
  block: number
  /** Further down in that block. */
  inside: Inside | null
}

interface Inside extends Omit<Begun, 'element'> {
  offset: number
}

/** Without a word behind its mark, it may yet become a rule. */
const plainItem = /^ *(?:[-+*]|\d+[.)]) +[*_]*[^\s*_-]/
const itemMark = /^(?:[-+*]|\d{1,9}[.)])/

const emptyHead = (marks: string, columns: number) =>
  `${marks}|${' |'.repeat(columns)}\n${marks}|${'-|'.repeat(columns)}\n`

function findCut(text: string, { tree, text: parsed, slots, prefix }: ParsedPart): Cut | null {
  const lineOf = ({ position }: RootContent) => lineStart(parsed, position?.start.offset ?? 0)

  /** Where a node's line begins in the text, if the next parse may begin there. */
  function startOf(node: RootContent): number | null {
    const before = asWritten(parsed.slice(0, lineOf(node)), slots, prefix)
    const rest = text.slice(before.length)
    const isFirm =
      rest.includes('\n') ||
      (node.type === 'listItem' && plainItem.test(rest)) ||
      (node.type === 'tableRow' && rest.startsWith('|'))
    return isFirm && text.startsWith(before) && !openMathRegion(before) ? before.length : null
  }

  /** The marks of quotes and items that stand before a node in its line. */
  const marksBefore = (node: RootContent) => parsed.slice(lineOf(node), node.position?.start.offset)

  function cutIn(block: RootContent): Inside | null {
    if (block.type === 'listItem') return cutInItem(block)
    if (block.type !== 'list' && block.type !== 'blockquote' && block.type !== 'table') return null
    const children: RootContent[] = block.type === 'table' ? block.children.slice(1) : block.children
    const last = children.findLastIndex((child) => startOf(child) !== null)
    const child = children[last]
    if (!child) return null
    const level: Level = { type: block.type, isLoose: isLoose(block), open: children.length - last }
    const deeper = cutIn(child)
    if (deeper) return { ...deeper, levels: [level, ...deeper.levels] }
    if (last === 0) return null
    const head = block.type === 'table' ? emptyHead(marksBefore(child), block.align?.length ?? 1) : ''
    return { offset: startOf(child) ?? 0, levels: [level], head }
  }

  /** Only what stands last in it can go on. Its own mark holds the rest, however that is indented. */
  function cutInItem(item: ListItem): Inside | null {
    const last = item.children.at(-1)
    const deeper = last && startOf(last) !== null ? cutIn(last) : null
    if (!deeper) return null
    const mark = marksBefore(item) + (itemMark.exec(parsed.slice(item.position?.start.offset))?.[0] ?? '-')
    // Several marks in one line are held by the last of them.
    const head = deeper.head.startsWith(mark) ? deeper.head : `${mark}\n${deeper.head}`
    return { ...deeper, levels: [{ type: 'listItem', isLoose: false, open: 1 }, ...deeper.levels], head }
  }

  const at = tree.children.findLastIndex((block) => startOf(block) !== null)
  const block = tree.children[at]
  return block ? { offset: startOf(block) ?? 0, block: at, inside: cutIn(block) } : null
}

// A paragraph without an end ----------------------------------------------------------------------------------------------

/** So much of one is read with every word, at most. */
const longestParagraph = 4000
/** Its last words may still become something else, such as a link. */
const lastWords = 200

/** Nothing that could begin a list, a quote, a heading or HTML. */
const goingOn = String.raw`(?=\p{L}|<br|\d+[^\d.)]|\*\*?[^\s*]|\x60[^\x60]|!?\[)`
const endsOf = (...ends: string[]) => ends.map((end) => new RegExp(end + goingOn, 'gu'))
const endsOfWords = endsOf('[.!?] ', '(?:^|\\w) ')
/** In a quote, the next line has marks of its own. */
const endsOfLines = [...endsOfWords, ...endsOf('\\n')]
const endsOfBreaks = endsOf('^<br\\s*/?>')

interface EndOfWords {
  offset: number
  /** How many quotes it stands in, and their marks. */
  depth: number
  head: string
}

function findEndOfWords(text: string, { tree, text: parsed, slots, prefix }: ParsedPart): EndOfWords | null {
  let node = tree.children.at(-1)
  let depth = 0
  for (; node?.type === 'blockquote'; depth++) node = node.children.at(-1)
  if (node?.type !== 'paragraph' || lengthOf(node) <= longestParagraph) return null
  // What isn't a word of its own may reach over a boundary, such as a link.
  const end = (node.position?.end.offset ?? 0) - lastWords
  for (const words of node.children.toReversed()) {
    const start = words.position?.start.offset ?? end
    if ((words.type !== 'text' && words.type !== 'html') || start >= end) continue
    const written = parsed.slice(start, Math.min(start + lengthOf(words), end))
    const next = parsed.slice(start + written.length, start + written.length + 3)
    const possible = words.type === 'html' ? endsOfBreaks : depth === 0 ? endsOfLines : endsOfWords
    const ends = possible.map((end) =>
      [...`${written}${next}`.matchAll(end)].findLast(({ index }) => index < written.length),
    )
    const last = ends.find(Boolean)
    if (!last) continue
    const before = asWritten(parsed.slice(0, start + last.index + last[0].length), slots, prefix)
    return before && text.startsWith(before) ? { offset: before.length, depth, head: '> '.repeat(depth) } : null
  }
  return null
}

const lengthOf = ({ position }: Nodes) => (position?.end.offset ?? 0) - (position?.start.offset ?? 0)

/** All that stands before it is finished. */
function leave(nodes: MarkdownNodes, { depth, head }: EndOfWords): Omit<Kept, 'length'> | null {
  if (depth === 0) return { blocks: nodes, begun: null }
  const levels = Array.from({ length: depth }, (_, at): Level => {
    return { type: 'blockquote', isLoose: false, open: at < depth - 1 ? 1 : 0 }
  })
  const element = finishedOf(nodes.at(-1), levels)
  return element && { blocks: nodes.slice(0, -1), begun: { levels, element, head } }
}

// What stands in a list, quote or table, with the line feeds between ------------------------------------------------------

const tagsOf = { list: ['ul', 'ol'], listItem: ['li'], blockquote: ['blockquote'], table: ['table'] } as const

function itemsOf(element: MarkdownElement): MarkdownNodes {
  if (element.tag !== 'table') return element.children
  return element.children.find((child) => hasTag(child, 'tbody'))?.children ?? []
}

function withItems(element: MarkdownElement, children: MarkdownNodes): MarkdownElement {
  if (element.tag !== 'table') return { ...element, children }
  return {
    ...element,
    children: element.children.map((child) => (hasTag(child, 'tbody') ? { ...child, children } : child)),
  }
}

const isOf = (node: MarkdownNode | undefined, { type }: Level): node is MarkdownElement =>
  tagsOf[type].some((tag) => hasTag(node, tag))

/** Each child has a line feed after it, and the first one before it. Null for what was made something else of. */
function finishedOf(element: MarkdownNode | undefined, [level, ...inner]: readonly Level[]): MarkdownElement | null {
  if (!level || !isOf(element, level)) return null
  const items = itemsOf(element)
  const from = items.length - 2 * level.open
  if (inner.length === 0) return withItems(element, items.slice(0, from))
  const open = finishedOf(items[from], inner)
  return open && withItems(element, [...items.slice(0, from), open])
}

function joined(
  finished: MarkdownNode | undefined,
  rest: MarkdownNode | undefined,
  [level, ...inner]: readonly Level[],
): MarkdownElement | null {
  if (!level || !isOf(finished, level) || !isOf(rest, level)) return null
  const [items, more] = [itemsOf(finished), itemsOf(rest)]
  if (inner.length === 0) return withItems(finished, [...items, ...more.slice(1)])
  const at = more.findIndex((node) => typeof node === 'object')
  const open = joined(items.at(-1), more[at], inner)
  return open && withItems(finished, [...items.slice(0, -1), open, ...more.slice(at + 1)])
}
