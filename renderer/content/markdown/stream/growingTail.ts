/**
 * Renders the end of a text that still arrives, with one parse a step, and only of what can still change. A long list or
 * table is a single block, so this keeps finished items and rows too: they stay the same nodes, and aren't drawn again.
 *
 * 1. The next parse begins at the last block, and in it the last item or row, that more text can't make a part of the
 *    one before: its first line is whole, or plainly begins an item or row.
 * 2. The rest of a table is parsed below an empty head with as many columns.
 * 3. A blank line between items makes all of them loose: everything is parsed anew, once.
 * 4. Nothing is kept inside display math that is still open.
 *
 * In rare texts a later line changes what was kept. That lasts until the text is whole, and is rendered as a whole.
 */
import type { RootContent } from 'mdast'
import type { Locale } from '#core/locales.ts'
import { openMathRegion } from '#renderer/content/markdown/dialect/mathRegion.ts'
import { asWritten } from '#renderer/content/markdown/dialect/placeholders.ts'
import { hasGrownFrom, lineStart, openingFence } from '#renderer/content/markdown/lines.ts'
import { hasTag, type MarkdownElement, type MarkdownNodes } from '#renderer/content/markdown/nodes.ts'
import { renderCachedPart } from '#renderer/content/markdown/render.ts'
import { convertBlocks, type ParsedPart, parsePart } from '#renderer/content/markdown/renderPart.ts'
import { completeMarkdown, withoutHalfFence } from './complete.ts'

/** A list or table that goes on. */
interface Begun {
  type: 'list' | 'table'
  /** With its finished items or rows alone. */
  element: MarkdownElement
  /** The lines without which the rest would be no table. */
  head: string
  isLoose: boolean
}

/** What is finished, and the text that it was made of. */
export interface Kept {
  source: string
  blocks: MarkdownNodes
  begun: Begun | null
}

export const nothingKept: Kept = { source: '', blocks: [], begun: null }

interface Step {
  nodes: MarkdownNodes
  kept: Kept
}

/** For a text without definitions. `kept` is what the step before answered. Never fails. */
export function renderGrowingTail(tail: string, kept: Kept, locale: Locale): Step {
  try {
    const goesOn = hasGrownFrom(tail, kept.source) && renderRest(tail, kept, locale)
    return goesOn || renderRest(tail, nothingKept, locale) || { nodes: [tail], kept: nothingKept }
  } catch {
    return { nodes: [tail], kept: nothingKept }
  }
}

/** Null when the rest doesn't fit what was kept. */
function renderRest(tail: string, kept: Kept, locale: Locale): Step | null {
  const { begun } = kept
  const head = begun?.head ?? ''
  const text = head + tail.slice(kept.source.length)
  const code = !begun && openCode(text, locale)
  if (code) return { nodes: [...kept.blocks, code], kept }

  const part = parsePart(completeMarkdown(text))
  const blocks = part.tree.children
  const [first] = blocks
  if (begun && (first?.type !== begun.type || (isLoose(first) && !begun.isLoose))) return null
  if (begun?.isLoose && first?.type === 'list') first.spread = true

  const rendered = blocks.map((block) => convertBlocks([block], part, locale))
  const [continued] = rendered[0] ?? []
  if (begun && typeof continued === 'object') rendered[0] = [joined(begun.element, continued)]
  const nodes = [...kept.blocks, ...rendered.flat()]

  const cut = findCut(text, part)
  if (!cut || cut.offset <= head.length) return { nodes, kept }
  const [element] = rendered[cut.block] ?? []
  return {
    nodes,
    kept: {
      source: kept.source + text.slice(head.length, cut.offset),
      blocks: [...kept.blocks, ...rendered.slice(0, cut.block).flat()],
      begun: cut.inside && typeof element === 'object' ? begin(element, cut.inside) : null,
    },
  }
}

const isLoose = (block: RootContent) =>
  block.type === 'list' && Boolean(block.spread || block.children.some((item) => item.spread))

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

// Where the next parse begins ---------------------------------------------------------------------------------------------

interface Cut {
  offset: number
  block: number
  /** In a list or table: what it is, and how many of its items lie behind the cut. */
  inside?: Omit<Begun, 'element'> & { open: number }
}

/** Without a word behind its mark, it may yet become a rule. */
const plainItem = /^ *(?:[-+*]|\d+[.)]) +[*_]*[^\s*_-]/

const emptyHead = (columns: number) => `|${' |'.repeat(columns)}\n|${'-|'.repeat(columns)}\n`

function findCut(text: string, { tree, text: parsed, slots, prefix }: ParsedPart): Cut | null {
  /** Where a node's line begins in the text, if the next parse may begin there. */
  function startOf({ type, position }: RootContent): number | null {
    const before = asWritten(parsed.slice(0, lineStart(parsed, position?.start.offset ?? 0)), slots, prefix)
    const rest = text.slice(before.length)
    const isFirm =
      rest.includes('\n') ||
      (type === 'listItem' && plainItem.test(rest)) ||
      (type === 'tableRow' && rest.startsWith('|'))
    return isFirm && text.startsWith(before) && !openMathRegion(before) ? before.length : null
  }

  const at = tree.children.findLastIndex((block) => startOf(block) !== null)
  const block = tree.children[at]
  if (!block) return null
  const start = startOf(block) ?? 0
  if (block.type !== 'list' && block.type !== 'table') return { offset: start, block: at }

  const items: RootContent[] = block.type === 'table' ? block.children.slice(1) : block.children
  const last = items.findLastIndex((item) => startOf(item) !== null)
  const item = items[last]
  if (!item || last === 0) return { offset: start, block: at }
  const head = block.type === 'table' ? emptyHead(block.align?.length ?? 1) : ''
  const inside = { type: block.type, head, isLoose: isLoose(block), open: items.length - last }
  return { offset: startOf(item) ?? 0, block: at, inside }
}

// The items of a list and the rows of a table, with the line feeds between them --------------------------------------------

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

/** Each item has a line feed after it, and the first one before it. */
const begin = (element: MarkdownElement, { open, ...facts }: NonNullable<Cut['inside']>): Begun => ({
  ...facts,
  element: withItems(element, itemsOf(element).slice(0, -2 * open)),
})

const joined = (finished: MarkdownElement, rest: MarkdownElement) =>
  withItems(finished, [...itemsOf(finished), ...itemsOf(rest).slice(1)])
