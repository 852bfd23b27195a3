import type { MarkdownNodes } from '#renderer/content/markdown/nodes.ts'

const holdsLink = (nodes: MarkdownNodes): boolean =>
  nodes.some((node) => typeof node !== 'string' && (node.tag === 'a' || holdsLink(node.children)))

/** A link without a safe address is words, and its destination after them. That may still be a file. */
export function spanLinkTarget(children: MarkdownNodes): { href: string; label: MarkdownNodes } | null {
  const last = children.at(-1)
  if (typeof last !== 'string' || holdsLink(children)) return null
  if (children.length === 1) return /^\S+$/.test(last.trim()) ? { href: last.trim(), label: children } : null
  const href = /^ \(([^\s()]+)\)$/.exec(last)?.[1]
  return href ? { href, label: children.slice(0, -1) } : null
}
