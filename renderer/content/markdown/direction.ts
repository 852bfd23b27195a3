import { type MarkdownNode, type MarkdownNodes, markdownText } from './nodes.ts'

export type Direction = 'ltr' | 'rtl'

const rightToLeft = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u

export const isAddress = (text: string): boolean => /^(?:https?:\/\/|www\.)\S+$/i.test(text)

/** Run from left to right everywhere, and tell nothing about the words around them. */
const isForeign = (node: MarkdownNode) =>
  typeof node === 'object' &&
  (/^(?:code|pre|math)$/.test(node.tag) || (node.tag === 'a' && isAddress(markdownText(node.children))))

/**
 * The direction of the first letter. The browser's own reading leaves out whatever has a direction of its own, and so
 * finds none for a list or a table. Undefined without a letter: then the direction of the text around holds.
 */
export function directionOf(nodes: MarkdownNodes): Direction | undefined {
  for (const node of nodes) {
    if (isForeign(node)) continue
    const letter = typeof node === 'string' && /\p{L}/u.exec(node)?.[0]
    const found =
      typeof node === 'string' ? letter && (rightToLeft.test(letter) ? 'rtl' : 'ltr') : directionOf(node.children)
    if (found) return found
  }
  return undefined
}
