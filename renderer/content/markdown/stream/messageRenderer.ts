import type { Locale } from '#core/locales.ts'
import { stripFencedCode, withLineFeeds } from '#renderer/content/markdown/lines.ts'
import type { MarkdownNodes } from '#renderer/content/markdown/nodes.ts'
import { renderMarkdown } from '#renderer/content/markdown/render.ts'
import { emptySplit, StreamBlockSplitter } from './blockSplitter.ts'
import { definedFootnoteLabels, footnoteStubs, renderWithStubs } from './footnotes.ts'
import { nothingKept, renderGrowingTail } from './growingTail.ts'

export interface MessageNodes {
  /** Of the blocks that won't change any more. */
  stable: MarkdownNodes
  tail: MarkdownNodes
}

interface StableBlock {
  source: string
  stubs: string
  nodes: MarkdownNodes
}

const mayDefine = (text: string) => text.includes(']:') && stripFencedCode(text).includes(']:')

/**
 * Follows one message while it arrives, at a cost that doesn't grow with it. The finished text is rendered as a whole,
 * which mends whatever was guessed wrongly on the way; the blocks that were right come from the cache, as the same nodes.
 */
export function createMessageRenderer(locale: Locale) {
  let split = emptySplit
  let blocks: readonly StableBlock[] = []
  let stable: MarkdownNodes = []
  let kept = nothingKept

  function stableNodes(labels: ReadonlySet<string>): MarkdownNodes {
    blocks = split.stable.map((source, at) => {
      const stubs = footnoteStubs(source, labels)
      const before = blocks[at]
      if (before?.source === source && before.stubs === stubs) return before
      return { source, stubs, nodes: renderWithStubs(source, stubs, false, locale) }
    })
    return blocks.flatMap(({ nodes }) => nodes)
  }

  function tailNodes(labels: ReadonlySet<string>): MarkdownNodes {
    const stubs = footnoteStubs(split.tail, labels)
    if (stubs || mayDefine(split.tail)) return renderWithStubs(split.tail, stubs, true, locale)
    const step = renderGrowingTail(split.tail, kept, locale)
    kept = step.kept
    return step.nodes
  }

  return (written: string, streaming: boolean, monotonic: boolean): MessageNodes => {
    if (!streaming) {
      split = emptySplit
      blocks = []
      stable = []
      kept = nothingKept
      return { stable: renderMarkdown(written, { locale }), tail: [] }
    }
    const text = withLineFeeds(written)
    const before = split
    split = StreamBlockSplitter(before, text, monotonic)
    const labels = definedFootnoteLabels(text)
    if (split.stable !== before.stable || labels.size > 0) stable = stableNodes(labels)
    return { stable, tail: tailNodes(labels) }
  }
}
