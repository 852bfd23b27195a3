import type { Locale } from '#core/locales.ts'
import { hasGrownFrom, stripFencedCode, withLineFeeds } from '#renderer/content/markdown/lines.ts'
import type { MarkdownNodes } from '#renderer/content/markdown/nodes.ts'
import { type MarkdownPart, mayHoldDefinition, splitMarkdownParts } from '#renderer/content/markdown/parts.ts'
import { renderCachedPart, renderMarkdown } from '#renderer/content/markdown/render.ts'
import { emptySplit, StreamBlockSplitter, type StreamSplit } from './blockSplitter.ts'
import { definedFootnoteLabels, footnoteStubs, renderWithStubs } from './footnotes.ts'
import { nothingKept, renderGrowingTail } from './growingTail.ts'

export interface MessageNodes {
  /** Of the blocks that won't change any more. */
  stable: MarkdownNodes
  tail: MarkdownNodes
}

interface StableBlock extends MarkdownPart {
  nodes: MarkdownNodes
}

const mayDefine = (text: string) => text.includes(']:') && stripFencedCode(text).includes(']:')

/**
 * The finished blocks as parts of the whole message, whose split then needn't parse them again when the message ends.
 * The tail's first character shows whether the parser, too, begins a block there. Null if not.
 */
function finishedParts({ text, tailStart, tail }: StreamSplit): readonly MarkdownPart[] | null {
  const opening = /^\s*\S/.exec(tail)?.[0] ?? ''
  const finished = text.slice(0, tailStart + opening.length)
  if (mayHoldDefinition(finished)) return null
  const parts = splitMarkdownParts(finished, true)
  return parts.at(-1)?.source === opening ? parts.slice(0, -1) : null
}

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
    const parsed = finishedParts(split)
    const parts = parsed ?? split.stable.map((source) => ({ source, context: footnoteStubs(source, labels) }))
    blocks = parts.map((part, at) => {
      const { source, context } = part
      const before = blocks[at]
      if (before?.source === source && before.context === context) return before
      const nodes = parsed ? renderCachedPart(part, locale) : renderWithStubs(source, context, false, locale)
      return { source, context, nodes }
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
    const hasGrown = text.length >= before.text.length && (monotonic || hasGrownFrom(text, before.text))
    split = StreamBlockSplitter(before, text, hasGrown)
    if (!hasGrown || split.tailStart !== before.tailStart) kept = nothingKept
    const labels = definedFootnoteLabels(text)
    if (split.stable !== before.stable || labels.size > 0) stable = stableNodes(labels)
    return { stable, tail: tailNodes(labels) }
  }
}
