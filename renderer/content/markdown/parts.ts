/** Cuts a text into its top-level blocks, so that each can be rendered, and remembered, by itself. */
import type { Nodes, RootContent } from 'mdast'
import { openMathRegion } from './dialect/mathRegion.ts'
import { mayNeedProtection } from './dialect/protect.ts'
import { hasGrownFrom, lineStart } from './lines.ts'
import { parseMarkdown, walk } from './parse.ts'

export interface MarkdownPart {
  readonly source: string
  /** The definitions of links and footnotes that it uses from elsewhere in the text. */
  readonly context: string
}

interface Split {
  parts: readonly MarkdownPart[]
  /** Where the parts begin that more text may still change, and how many stand before them. */
  tail: number
  settled: number
}

const parsedBlocks = new WeakMap<MarkdownPart, RootContent>()

/** The tree that the split has made of a part, to spare its first rendering a parse. It is given once, and then let go. */
export function takeParsedBlock(part: MarkdownPart): RootContent | undefined {
  const block = parsedBlocks.get(part)
  parsedBlocks.delete(part)
  return block
}

const rememberedSplits = 8
/** The most recent first. */
let memory: readonly (Split & { text: string })[] = []

/** A definition changes blocks anywhere: such a text is parsed whole each time. */
export const mayHoldDefinition = (text: string): boolean => text.includes(']:') || text.includes('[^')

/** A text that has grown since it was split is parsed only from its last part on. */
export function splitMarkdownParts(text: string, streaming: boolean): readonly MarkdownPart[] {
  if (mayHoldDefinition(text)) return splitTopLevelBlocks(text, streaming, 0).parts

  const before = memory.find((entry) => hasGrownFrom(text, entry.text))
  if (before?.text === text) return before.parts
  const kept = before?.parts.slice(0, before.settled) ?? []
  const from = before?.tail ?? 0
  const rest = splitTopLevelBlocks(text.slice(from), streaming, from)
  const split = { text, parts: [...kept, ...rest.parts], tail: rest.tail, settled: kept.length + rest.settled }
  memory = [split, ...memory.filter((entry) => entry !== before)].slice(0, rememberedSplits)
  return split.parts
}

interface Span {
  start: number
  end: number
}

const spanOf = ({ position }: Nodes): Span => ({ start: position?.start.offset ?? 0, end: position?.end.offset ?? 0 })

export function splitTopLevelBlocks(text: string, streaming: boolean, base: number): Split {
  try {
    return splitBlocks(text, parseMarkdown(text).children, streaming, base)
  } catch {
    return { parts: [{ source: text, context: '' }], tail: base, settled: 0 }
  }
}

function splitBlocks(text: string, blocks: RootContent[], streaming: boolean, base: number): Split {
  const definitions = definitionsIn(streaming ? blocks.slice(0, -1) : blocks)
  const parts: MarkdownPart[] = []
  let tail = 0
  let settled = 0
  /** Display math may hold blank lines: its blocks stay together until it closes. */
  let open: { start: number; contexts: string[] } | null = null

  for (const block of blocks) {
    const { start, end } = spanOf(block)
    // With its indentation, which tells the following lines of a list or a fence where they stand.
    open ??= { start: lineStart(text, start), contexts: [] }
    if (open.start > tail && staysApart(text, open.start)) [tail, settled] = [open.start, parts.length]
    open.contexts.push(...definitionsUsedBy(block, definitions).map((used) => text.slice(used.start, used.end)))
    const source = text.slice(open.start, end)
    if (openMathRegion(source)) continue
    const part = { source, context: open.contexts.join('\n\n') }
    // Neither math nor what is defined elsewhere is in the block's own tree.
    if (!part.context && !mayNeedProtection(source)) parsedBlocks.set(part, block)
    parts.push(part)
    open = null
  }
  if (open) parts.push({ source: text.slice(open.start), context: open.contexts.join('\n\n') })
  return { parts, tail: base + tail, settled }
}

/** A first line that isn't whole may yet join the block before: "2" becomes the next item, "#" a word of the paragraph. */
const staysApart = (text: string, start: number) =>
  text.includes('\n', start) || /^\n\n[^\s\d]/.test(text.slice(Math.max(0, start - 2), start + 1))

function definitionsIn(blocks: RootContent[]): Map<string, Span> {
  const found = new Map<string, Span>()
  const note = (key: string, node: Nodes) => found.has(key) || found.set(key, spanOf(node))
  for (const block of blocks) {
    walk(block, (node) => {
      if (node.type === 'definition') note(`link\0${node.identifier}`, node)
      if (node.type === 'footnoteDefinition') note(`note\0${node.identifier}`, node)
    })
  }
  return found
}

function definitionsUsedBy(block: RootContent, definitions: Map<string, Span>): Span[] {
  if (definitions.size === 0) return []
  const keys = new Set<string>()
  walk(block, (node) => {
    if (node.type === 'linkReference' || node.type === 'imageReference') keys.add(`link\0${node.identifier}`)
    if (node.type === 'footnoteReference') keys.add(`note\0${node.identifier}`)
  })
  const { start, end } = spanOf(block)
  return [...keys].flatMap((key) => definitions.get(key) ?? []).filter((at) => at.start < start || at.start >= end)
}
