/**
 * A thought can grow faster than anybody reads. When what came within a moment would fill the view by itself, all up to its
 * last whole paragraph is folded away behind that paragraph's first sentence.
 */
import type { MarkdownNode } from '#renderer/content/markdown/nodes.ts'
import { renderMarkdown } from '#renderer/content/markdown/render.ts'

export interface ReadingPoint {
  /** Where in the text the folded part ends. */
  end: number
  excerpt: string
}

/** How much text the view holds. */
export interface Measure {
  columns: number
  lines: number
}

const windowMs = 1500

export class ReadingCheckpoint {
  #previous: string | null = null
  /** When and where the text began that has come too recently to be read. */
  #since = 0
  #from = 0
  #point: ReadingPoint | null = null

  /** `active`: the person follows the thought as it comes. Otherwise everything counts as read. */
  observe(text: string, now: number, measure: Measure, active: boolean): ReadingPoint | null {
    const previous = this.#previous
    this.#previous = text
    if (previous === null || !text.startsWith(previous)) {
      this.#point = null
      this.#beginAt(text.length, now)
    } else if (!active) this.#beginAt(text.length, now)
    else if (now - this.#since > windowMs) this.#beginAt(previous.length, now)

    if (!overflowsViewport(text.slice(this.#from), measure)) return this.#point
    const start = this.#point?.end ?? 0
    const next = findReadingCheckpoint(text, start)
    if (next && text.slice(next.end).trim() && overflowsViewport(text.slice(start, next.end), measure)) {
      this.#point = next
      this.#beginAt(text.length, now)
    }
    return this.#point
  }

  #beginAt(from: number, now: number) {
    this.#from = from
    this.#since = now
  }
}

export function overflowsViewport(text: string, { columns, lines }: Measure): boolean {
  let rows = 0
  for (const line of text.split('\n')) {
    rows += Math.max(1, Math.ceil(line.length / Math.max(1, columns)))
    if (rows >= Math.max(4, lines)) return true
  }
  return false
}

/** The end of the last whole paragraph after `from`. Code is never cut. */
export function findReadingCheckpoint(text: string, from: number): ReadingPoint | null {
  let end = from
  let fence: string | null = null
  let firstLine = ''
  let closed: { firstLine: string; end: number } | null = null

  for (const whole of text.slice(from).split('\n')) {
    end += whole.length + 1
    const line = whole.trim()
    const marker = /^(?:`{3,}|~{3,})/.exec(line)?.[0]
    if (fence) {
      if (line === marker && marker.startsWith(fence)) fence = null
    } else if (marker) fence = marker
    else if (line) firstLine ||= line.replace(/^#{1,6}\s+/, '')
    else if (end < text.length) {
      if (firstLine) closed = { firstLine, end }
      firstLine = ''
    }
  }
  const words = closed && renderMarkdown(closed.firstLine).map(wordsOf).join(' ').trim()
  return closed && words ? { end: closed.end, excerpt: firstSentence(words) } : null
}

const wordsOf = (node: MarkdownNode): string =>
  typeof node === 'string' ? node : (node.label ?? node.children.map(wordsOf).join(''))

const longestExcerpt = 120

function firstSentence(text: string): string {
  // The wide signs bring their own space.
  const sentence = /^.*?(?:[.!?](?=\s|$)|[。！？])/s.exec(text)?.[0] ?? text
  const characters = [...sentence]
  if (characters.length <= longestExcerpt) return sentence
  const start = characters.slice(0, longestExcerpt - 3).join('')
  return `${start.trimEnd()}…`
}
