/** One piece of Markdown on its way to nodes: protect what the parser would spoil, parse, convert, put it back. */
import type { Nodes, Root, RootContent } from 'mdast'
import type { Locale } from '#core/locales.ts'
import { convertNode } from './convert.ts'
import { protectPlaceholders } from './dialect/protect.ts'
import { asWritten, type Protected, restorePlaceholders } from './dialect/placeholders.ts'
import { frozen, type MarkdownNodes } from './nodes.ts'
import { htmlBlocks, parseMarkdown, walk } from './parse.ts'

const deepestCarousel = 2

/** Offsets in the tree count in the protected text. */
export interface ParsedPart extends Protected {
  tree: Root
}

/** `context` holds definitions from elsewhere in the message. `isTyped`: a person has written it. */
export function parsePart(source: string, context = '', isTyped = false): ParsedPart {
  const part = protectPlaceholders(source, isTyped)
  const tree = parseMarkdown(context ? `${part.text}\n\n${context}` : part.text, isTyped)
  if (part.slots.length > 0) keepLiteral(tree, part)
  return { ...part, tree }
}

const isLiteral = ({ type }: Nodes) => type === 'code' || type === 'inlineCode' || type === 'html'

/** Only the parser knows for sure what is code or an address. A dollar sign in there was never math. */
function keepLiteral(tree: Root, { slots, prefix }: Protected) {
  walk(tree, (node) => {
    if ('value' in node && isLiteral(node)) node.value = asWritten(node.value, slots, prefix)
    if ('url' in node) node.url = asWritten(node.url, slots, prefix)
    if ('alt' in node && node.alt) node.alt = asWritten(node.alt, slots, prefix)
  })
}

/** What begins at `end` or later is context, and gives no nodes. */
export function convertBlocks(
  blocks: RootContent[],
  { slots, prefix }: Omit<Protected, 'text'>,
  locale: Locale,
  carouselDepth = 0,
  end = Number.POSITIVE_INFINITY,
): MarkdownNodes {
  const renderSlide =
    carouselDepth < deepestCarousel ? (slide: string) => renderMarkdownPart(slide, locale, '', carouselDepth + 1) : null
  const nodes = htmlBlocks({ type: 'root', children: blocks })
    .filter((block) => (block.position?.start.offset ?? 0) < end)
    .map((block) => convertNode(block, { locale, renderSlide }))
  return frozen(slots.length > 0 ? restorePlaceholders(nodes, slots, prefix) : nodes)
}

/** What can't be rendered is shown as it was written. */
function orSource(source: string, render: () => MarkdownNodes): MarkdownNodes {
  try {
    return render()
  } catch {
    return frozen([source])
  }
}

/** Never fails. */
export const renderMarkdownPart = (source: string, locale: Locale, context = '', carouselDepth = 0): MarkdownNodes =>
  orSource(source, () => {
    const part = parsePart(source, context)
    return convertBlocks(part.tree.children, part, locale, carouselDepth, part.text.length)
  })

/** The same for the whole of what a person has typed. */
export const renderTypedPart = (source: string, locale: Locale): MarkdownNodes =>
  orSource(source, () => {
    const part = parsePart(source, '', true)
    return convertBlocks(part.tree.children, part, locale)
  })

/** The same for a part that is parsed already, and had nothing to protect. */
export const renderParsedBlock = (source: string, block: RootContent, locale: Locale): MarkdownNodes =>
  orSource(source, () => convertBlocks([block], { slots: [], prefix: '' }, locale))
