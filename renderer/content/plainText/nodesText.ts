/** Nodes as one reads them, for pasting where Markdown means nothing. */
import { isContent, type MarkdownElement, type MarkdownNodes, markdownText } from '#renderer/content/markdown/nodes.ts'

export const isInline = ({ tag, label }: MarkdownElement) =>
  ['strong', 'em', 'del', 'sup', 'code', 'br', 'a', 'span', 'plugin-pill'].includes(tag) ||
  (tag === 'math' && label !== 'block')

const elementsOf = (nodes: MarkdownNodes) => nodes.filter((node) => typeof node !== 'string')

/** Signs that belong to words and code stay. */
export const nodesText = (nodes: MarkdownNodes): string => blocksText(nodes, '\n\n')

/** Words that stand between blocks, as in a list item, are a block of their own. */
function blocksText(nodes: MarkdownNodes, gap: string): string {
  // The last entry is the run of words still open. A block closes and trims it, adds its own text
  // and opens the next.
  const blocks = ['']
  for (const node of nodes) {
    if (typeof node === 'string' || isInline(node)) blocks[blocks.length - 1] += markdownText([node])
    else blocks.push(blocks.pop()!.trim(), blockText(node), '')
  }
  // Only runs of words are trimmed, not the text of blocks: code may begin with blanks that count.
  return [...blocks.slice(0, -1), blocks.at(-1)!.trim()].filter(isContent).join(gap)
}

function blockText({ tag, children, start = 1 }: MarkdownElement): string {
  // Further lines are indented by the width of the mark, four blanks under `10. `, so nested lists
  // stay inside their item.
  const item = (mark: string, element: MarkdownElement) =>
    mark + blockText(element).replaceAll('\n', `\n${' '.repeat(mark.length)}`)
  const each = (text: (element: MarkdownElement, at: number) => string) => elementsOf(children).map(text)
  switch (tag) {
    case 'pre':
      return markdownText(children).replace(/\n$/, '')
    case 'ul':
      return each((element) => item('- ', element)).join('\n')
    case 'ol':
      // Counts on from the list's own start: with `start` 3, the second item is `4. `.
      return each((element, at) => item(`${start + at}. `, element)).join('\n')
    case 'li':
      return blocksText(children, '\n')
    case 'tr':
      return each(blockText).join('\t')
    case 'th':
    case 'td':
      // A line break here would end the table row, so a cell with several lines or blocks becomes
      // one line.
      return blocksText(children, ' ').replaceAll('\n', ' ')
    case 'table':
    case 'thead':
    case 'tbody':
      return each(blockText).join('\n')
    default:
      return blocksText(children, '\n\n')
  }
}
