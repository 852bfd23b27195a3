/** What Markdown becomes before it is drawn: texts, and elements from a closed set. Nodes are shared, and never change. */

export const PLAIN_TAGS = [
  ...(['p', 'h2', 'h3', 'h4', 'h5', 'h6', 'strong', 'em', 'del', 'sup', 'ul', 'ol', 'li', 'pre', 'code'] as const),
  ...(['blockquote', 'table', 'thead', 'tbody', 'tr', 'th', 'td', 'br', 'hr'] as const),
]

type OwnTag = 'math' | 'plugin-card' | 'plugin-pill' | 'alert' | 'carousel' | 'slide'

export type MarkdownTag = (typeof PLAIN_TAGS)[number] | 'div' | 'a' | 'span' | OwnTag

export interface MarkdownElement {
  readonly tag: MarkdownTag
  readonly children: MarkdownNodes
  /** A safe address, or a plugin's link. */
  readonly href?: string
  /** The plain text of a link or picture; "inline" or "block" for math; an alert's kind; a plugin's id. */
  readonly label?: string
  /** The path of a picture, sound or film on this computer. */
  readonly media?: string
  readonly lang?: string
  /** The number of a list's first item. */
  readonly start?: number
  /** HTML as it was written. A person's message shows it as text; in any other, all but a line break is left out. */
  readonly html?: string
}

export type MarkdownNode = string | MarkdownElement
export type MarkdownNodes = readonly MarkdownNode[]

export const hasTag = (node: MarkdownNode | undefined, tag: MarkdownTag): node is MarkdownElement =>
  typeof node === 'object' && node.tag === tag

/** An element, or a text that is more than white space. */
export const isContent = (node: MarkdownNode): boolean => typeof node !== 'string' || node.trim() !== ''

/** All its texts, with nothing between them. */
export const markdownText = (nodes: MarkdownNodes): string =>
  nodes.map((node) => (typeof node === 'string' ? node : markdownText(node.children))).join('')

/** The files that it shows. */
export const markdownMediaPaths = (nodes: MarkdownNodes): string[] =>
  nodes.flatMap((node) => {
    if (typeof node === 'string' || node.tag === 'a' || node.tag === 'pre') return []
    return node.media ?? markdownMediaPaths(node.children)
  })

export function frozen(nodes: MarkdownNodes): MarkdownNodes {
  for (const node of nodes) if (typeof node !== 'string') frozen(Object.freeze(node).children)
  return Object.freeze(nodes)
}
