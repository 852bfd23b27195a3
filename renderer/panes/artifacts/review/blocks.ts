/** A text in sections that one can say something about. */
import type { TextFormat } from '#renderer/panes/artifacts/model/kinds.ts'

export interface ReviewBlock {
  /** How it begins. */
  excerpt: string
  text: string
}

const longestExcerpt = 96
const linesOfBlock = 24

/**
 * Turns CRLF and lone CR into LF, since the splitting below looks only for `\n`.
 */
const withPlainEnds = (text: string) => text.replace(/\r\n?/g, '\n')

/**
 * Takes the first line with more than white space and drops leading `#` marks. A cut excerpt has
 * at most 96 characters: up to 95 of the line and the ellipsis.
 */
function excerptOf(text: string): string {
  const line = text.split('\n').find((line) => line.trim()) ?? ''
  const plain = line
    .replace(/^\s*#+\s*/, '')
    .replace(/\s+/g, ' ')
    .trim()
  return plain.length > longestExcerpt ? `${plain.slice(0, longestExcerpt - 1).trimEnd()}…` : plain
}

/**
 * A heading or an empty line outside a fence starts a block, so a heading and the words right
 * under it stay together. Empty blocks drop out at the end.
 */
export function splitMarkdownBlocks(text: string): string[] {
  const blocks: string[][] = [[]]
  let fence: string | null = null
  for (const line of withPlainEnds(text).split('\n')) {
    const [, run, rest = ''] = /^\s*(`{3,}|~{3,})(.*)$/.exec(line) ?? []
    // Read before the fence changes: the opening line still counts as outside and the closing line
    // as inside. A fence closes only on a run of the same character, at least as long, with
    // nothing after it.
    const isInside = fence !== null
    if (run && fence === null) fence = run
    else if (run && fence && run.startsWith(fence) && !rest.trim()) fence = null
    const isEmpty = !line.trim()
    if (!isInside && (isEmpty || /^#{1,6}\s/.test(line))) blocks.push([])
    if (isInside || !isEmpty) blocks.at(-1)!.push(line)
  }
  return blocks.map((lines) => lines.join('\n').trim()).filter(Boolean)
}

export function splitTextBlocks(text: string): string[] {
  const plain = withPlainEnds(text)
  // Trims line breaks only, so the indentation of a first line stays.
  const pieces = plain.split(/\n{2,}/).map((piece) => piece.replace(/^\n+|\n+$/g, ''))
  const paragraphs = pieces.filter((piece) => piece.trim())
  if (paragraphs.length > 1) return paragraphs
  const lines = plain.split('\n')
  // With fewer than two paragraphs, lines are counted instead: 60 lines give blocks of 24, 24 and
  // 12.
  const blocks = Array.from({ length: Math.ceil(lines.length / linesOfBlock) }, (_, at) =>
    lines
      .slice(at * linesOfBlock, (at + 1) * linesOfBlock)
      .join('\n')
      .trimEnd(),
  )
  return blocks.filter((block) => block.trim())
}

function prettyJson(text: string): string {
  try {
    // JSON that doesn't parse, such as a half-written file, is split as it stands.
    return JSON.stringify(JSON.parse(text), null, 2)
  } catch {
    return text
  }
}

/** Pages and drawings have none. */
export function reviewBlocks(text: string, format: TextFormat): ReviewBlock[] {
  if (format === 'html' || format === 'svg') return []
  const texts =
    format === 'markdown' ? splitMarkdownBlocks(text) : splitTextBlocks(format === 'json' ? prettyJson(text) : text)
  return texts.map((text) => ({ text, excerpt: excerptOf(text) }))
}
