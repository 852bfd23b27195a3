/** Underlines "path:line" in a terminal. The types say what is used of the emulator, which isn't loaded for this. */
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { type FileRefMatch, findFileRefs } from './fileRefs.ts'

export const isPlatformModifier = (event: Pick<MouseEvent, 'metaKey' | 'ctrlKey'>, mac = isMac): boolean =>
  mac ? event.metaKey : event.ctrlKey

interface BufferRow {
  translateToString(trimRight: boolean): string
  getCell?(column: number): { getChars(): string; getWidth(): number } | undefined
}

interface Terminal {
  buffer: { active: { getLine(index: number): BufferRow | undefined } }
}

export interface TerminalLink {
  /** Counted from 1; the end is the last cell. */
  range: Record<'start' | 'end', { x: number; y: number }>
  text: string
  activate(event: MouseEvent): void
  hover(event: MouseEvent): void
  leave(event: MouseEvent): void
}

export interface TerminalLinkOptions {
  mac?: boolean
  requireModifier?: boolean
  onHover?(event: MouseEvent, match: FileRefMatch): void
  onLeave?(event: MouseEvent, match: FileRefMatch): void
}

/** How many cells the text before `offset` takes: a wide character takes two, and one cell may hold many units. */
function cellsBefore(row: BufferRow, offset: number): number {
  let column = 0
  for (let units = 0; units < offset; ) {
    const cell = row.getCell?.(column)
    units += cell?.getChars().length || 1
    column += cell?.getWidth() || 1
  }
  return column
}

export function TerminalLinkProvider(
  terminal: Terminal,
  folder: () => string | null,
  onActivate: (match: FileRefMatch) => void,
  { mac, requireModifier = true, onHover, onLeave }: TerminalLinkOptions = {},
) {
  const linkOf = (match: FileRefMatch, row: BufferRow, y: number): TerminalLink => ({
    range: { start: { x: cellsBefore(row, match.startIndex) + 1, y }, end: { x: cellsBefore(row, match.endIndex), y } },
    text: match.text,
    activate(event) {
      if (requireModifier && !isPlatformModifier(event, mac)) return
      event.preventDefault()
      onActivate(match)
    },
    hover: (event) => onHover?.(event, match),
    leave: (event) => onLeave?.(event, match),
  })

  return {
    provideLinks(y: number, answer: (links: TerminalLink[] | undefined) => void): void {
      const row = terminal.buffer.active.getLine(y - 1)
      const links = row && findFileRefs(row.translateToString(true), folder()).map((match) => linkOf(match, row, y))
      answer(links?.length ? links : undefined)
    },
  }
}
