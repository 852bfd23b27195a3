/** The parser knows neither math nor plugin cards, nor where some addresses end. A word that it leaves alone stands in. */
import {
  hasTag,
  isContent,
  type MarkdownElement,
  type MarkdownNode,
  type MarkdownNodes,
} from '#renderer/content/markdown/nodes.ts'
import { type PluginCardFacts, pluginCardNode } from './pluginCards.ts'

export type SlotContent =
  | { kind: 'math-inline' | 'math-block'; tex: string }
  | { kind: 'address'; href: string }
  | ({ kind: 'plugin-card' } & PluginCardFacts)

/** `source` is what stood there, with its delimiters. */
export type PlaceholderSlot = SlotContent & { source: string }

type Slots = readonly PlaceholderSlot[]

export interface Protected {
  text: string
  slots: Slots
  prefix: string
}

export function placeholderPrefix(text: string): string {
  let prefix = '\ue000VLRICH'
  while (text.includes(prefix)) prefix += 'X'
  return prefix
}

/** Between letters and digits, underscores are no emphasis. */
export const placeholder = (prefix: string, index: number | string): string => `${prefix}_${index}_\ue001`

const placeholders = (prefix: string) => new RegExp(placeholder(prefix, '(\\d+)'), 'g')

/** The text with what its placeholders stand for, letter by letter. */
export function asWritten(text: string, slots: Slots, prefix: string): string {
  if (slots.length === 0) return text
  return text.replace(placeholders(prefix), (found, index) => slots[Number(index)]?.source ?? found)
}

export function restorePlaceholders(
  nodes: MarkdownNodes,
  slots: Slots,
  prefix: string,
  inLink = false,
): MarkdownNode[] {
  return nodes.flatMap((node) => {
    if (typeof node === 'string') return node.includes(prefix) ? restoreText(node, slots, prefix, inLink) : node
    const restored = {
      ...node,
      ...(node.label && { label: asWritten(node.label, slots, prefix) }),
      children: restorePlaceholders(node.children, slots, prefix, inLink || node.href !== undefined),
    }
    return node.tag === 'p' && restored.children.some(isBlock) ? cutAtBlocks(restored) : restored
  })
}

function restoreText(text: string, slots: Slots, prefix: string, inLink: boolean): MarkdownNode[] {
  // Every second piece is the number of a slot.
  const pieces = text.split(placeholders(prefix)).map((piece, at) => {
    if (at % 2 === 0) return piece
    const slot = slots[Number(piece)]
    if (!slot) return placeholder(prefix, piece)
    return inLink && slot.kind === 'address' ? slot.source : slotNode(slot)
  })
  return pieces.filter((piece) => piece !== '')
}

function slotNode(slot: PlaceholderSlot): MarkdownElement {
  if (slot.kind === 'plugin-card') return pluginCardNode(slot)
  if (slot.kind === 'address') return { tag: 'a', href: slot.href, label: slot.source, children: [slot.source] }
  return { tag: 'math', label: slot.kind === 'math-block' ? 'block' : 'inline', children: [slot.tex] }
}

const isBlock = (node: MarkdownNode) => hasTag(node, 'plugin-card') || (hasTag(node, 'math') && node.label === 'block')

/** A block can't stand inside a paragraph: the words before and after it become paragraphs of their own. */
function cutAtBlocks(paragraph: MarkdownElement): MarkdownNode[] {
  const siblings: MarkdownNode[] = []
  let run: MarkdownNode[] = []
  const endRun = () => {
    if (run.some(isContent)) siblings.push({ ...paragraph, children: trimmed(run) })
    run = []
  }
  for (const child of paragraph.children) {
    if (isBlock(child)) {
      endRun()
      siblings.push(child)
    } else run.push(child)
  }
  endRun()
  return siblings
}

function trimmed(run: MarkdownNodes): MarkdownNodes {
  const content = run.slice(run.findIndex(isContent), run.findLastIndex(isContent) + 1)
  return content.map((node, at) => {
    if (typeof node !== 'string') return node
    const text = at === 0 ? node.trimStart() : node
    return at === content.length - 1 ? text.trimEnd() : text
  })
}
