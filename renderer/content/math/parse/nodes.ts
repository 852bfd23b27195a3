/** What a formula becomes. Every tag is one of MathML's, and no text of the source is ever a tag or the name of an attribute. */
export interface MathNode {
  tag: string
  text?: string
  attrs?: Readonly<Record<string, string>>
  children?: readonly MathNode[]
}

export const leaf = (tag: string, text: string, attrs?: MathNode['attrs']): MathNode =>
  attrs ? { tag, text, attrs } : { tag, text }

export const branch = (tag: string, children: readonly MathNode[], attrs?: MathNode['attrs']): MathNode =>
  attrs ? { tag, children, attrs } : { tag, children }

export const emptyRow = branch('mrow', [])

/** One node stands for itself. */
export const collapse = (nodes: readonly MathNode[]): MathNode =>
  nodes.length === 1 && nodes[0] ? nodes[0] : branch('mrow', nodes)

export const space = (width: string): MathNode => branch('mspace', [], { width })

export const stretchyFence = (text: string): MathNode => leaf('mo', text, { fence: 'true', stretchy: 'true' })
