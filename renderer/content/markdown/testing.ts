/** For tests: nodes in a short notation, such as `p(a strong(b))`. Line feeds between blocks are left out. */
import type { MarkdownNodes } from './nodes.ts'

export function written(nodes: MarkdownNodes): string {
  return nodes
    .map((node) => {
      if (typeof node === 'string') return node === '\n' ? '' : node
      const { tag, children, ...fields } = node
      const facts = Object.entries(fields).map(([name, value]) => `${name}=${value}`)
      return `${tag}${facts.length > 0 ? `[${facts.sort().join(' ')}]` : ''}(${written(children)})`
    })
    .join('')
}
