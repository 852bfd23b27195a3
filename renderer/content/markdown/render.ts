/** The one road from Markdown to nodes. A block that was rendered before gives the very same nodes, in every view. */
import type { Locale } from '#core/locales.ts'
import { createRecent } from '#renderer/content/recent.ts'
import { getLocale } from '#renderer/foundation/texts/texts.ts'
import { withLineFeeds } from './lines.ts'
import type { MarkdownNodes } from './nodes.ts'
import { type MarkdownPart, splitMarkdownParts, takeParsedBlock } from './parts.ts'
import { renderMarkdownPart, renderParsedBlock, renderTypedPart } from './renderPart.ts'
import { completeMarkdown } from './stream/complete.ts'

export interface RenderOptions {
  locale?: Locale
  /** The text is still arriving: its last block is completed as far as can be guessed, and not remembered. */
  streaming?: boolean
}

const blocks = createRecent<MarkdownNodes>(4000)
/** Finding the blocks of a text takes a parse of its own, which a row that scrolls back into view is spared. */
const wholeTexts = createRecent<readonly MarkdownPart[]>(256, 1_000_000)

export function renderCachedPart(part: MarkdownPart, locale: Locale): MarkdownNodes {
  const { source, context } = part
  const block = takeParsedBlock(part)
  const key = `${locale}\0${source}\0${context}`
  let nodes = blocks.get(key)
  if (!nodes) {
    nodes = block ? renderParsedBlock(source, block, locale) : renderMarkdownPart(source, locale, context)
    blocks.set(key, nodes)
  }
  return nodes
}

/** What a person has typed. */
export function renderTyped(text: string, locale: Locale): MarkdownNodes {
  const key = `${locale}\0${text}\0typed`
  let nodes = blocks.get(key)
  if (!nodes) blocks.set(key, (nodes = renderTypedPart(withLineFeeds(text), locale)))
  return nodes
}

function partsOfWhole(text: string) {
  let parts = wholeTexts.get(text)
  if (!parts) wholeTexts.set(text, (parts = splitMarkdownParts(text, false)))
  return parts
}

/** Never fails. */
export function renderMarkdown(text: string, options: RenderOptions = {}): MarkdownNodes {
  const { locale = getLocale(), streaming = false } = options
  const source = withLineFeeds(text)
  const parts = streaming ? splitMarkdownParts(source, true) : partsOfWhole(source)
  const nodes = parts.flatMap((part, at) =>
    streaming && at === parts.length - 1
      ? renderMarkdownPart(completeMarkdown(part.source), locale, part.context)
      : renderCachedPart(part, locale),
  )
  return Object.freeze(nodes)
}
