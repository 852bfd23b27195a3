/** The turns of a conversation, each by the prompt that began it. */
import { start } from '#renderer/foundation/thread/clip.ts'
import type { CellOf, TranscriptCell } from '#renderer/transcript/cells/kinds.ts'

export interface TurnDot {
  /** That of the prompt's cell. */
  id: string
  cellIndex: number
  /** The prompt on one short line. */
  preview: string
}

/** As the card beside the dots tells it. */
export interface TurnPreview {
  prompt: string
  reply: string
  time: string
}

const cut = (text: string, limit: number) => (text.length > limit ? `${start(text, limit - 1)}…` : text)

export const oneLinePreview = (text: string): string => cut(text.replace(/\s+/g, ' ').trim(), 72)

const firstLine = (code: string) =>
  code
    .replace(/^[^\n]*\n?/, '')
    .trim()
    .split('\n', 1)[0]!

/** Markdown as plain words on one line; of code, the first line. */
export function plainPreview(text: string, limit: number): string {
  const plain = text
    .replace(/```([\s\S]*?)```/g, (_, code: string) => firstLine(code))
    .replace(/!\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/`([^`]*)`/g, '$1')
    .replace(/^(?:#{1,6}\s+|\s*[-*+]\s+)/gm, '')
    .replace(/[*_~]+/g, '')
  return cut(plain.replace(/\s+/g, ' ').trim(), limit)
}

export const turnDots = (cells: readonly TranscriptCell[]): TurnDot[] =>
  cells.flatMap((cell, cellIndex) =>
    cell.kind === 'person' ? { id: cell.id, cellIndex, preview: oneLinePreview(start(cell.row.text, 400)) } : [],
  )

/** No text is worked through further than a card could show of it. */
const worthReading = 8000

export function turnPreview(cells: readonly TranscriptCell[], { cellIndex, preview }: TurnDot): TurnPreview {
  const { row } = cells[cellIndex] as CellOf<'person'>
  const plain = (text: string, limit: number) => plainPreview(start(text, worthReading), limit)
  let reply = ''
  for (let at = cellIndex + 1; reply === '' && at < cells.length; at++) {
    const cell = cells[at]!
    if (cell.kind === 'person') break
    if (cell.kind === 'reply') reply = plain(cell.row.text, 240)
  }
  return { prompt: plain(row.text, 180) || preview, reply, time: row.time }
}

/** The turn in which the cell at `cellIndex` lies. */
export const activeTurnDot = (dots: readonly TurnDot[], cellIndex: number): number =>
  Math.max(
    0,
    dots.findLastIndex((dot) => dot.cellIndex <= cellIndex),
  )

/** Where the card's middle stands: beside its dot, but never over an end of the minimap. */
export function clampPreviewTop(dotMiddle: number, cardHeight: number, height: number): number {
  if (cardHeight >= height) return height / 2
  return Math.max(cardHeight / 2, Math.min(dotMiddle, height - cardHeight / 2))
}
