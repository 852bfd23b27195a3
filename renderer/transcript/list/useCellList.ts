/**
 * Says which cells are drawn. They stand in the normal flow, between empty gaps of the height of all the others, so the
 * browser itself keeps the reader's place when something above it grows, a picture loads or the window narrows.
 */
import { defaultRangeExtractor, type Range, useVirtualizer, type Virtualizer } from '@tanstack/react-virtual'
import { type RefObject, useCallback, useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import { shallow } from 'zustand/shallow'
import type { TranscriptCell } from '#renderer/transcript/cells/kinds.ts'
import type { TranscriptModel } from '#renderer/transcript/cells/model.ts'
import type { Follower } from './follower.ts'
import { useReadAhead } from './useReadAhead.ts'

export type CellList = Virtualizer<HTMLElement, HTMLElement>

/** In px, for cells that were never drawn. */
const guessHeight = (cell: TranscriptCell | undefined) => (cell?.kind === 'work' ? 40 : 96)
const airAbove = 24
/** What is scrolled to stays clear of the pinned prompt and of the way down. */
const clearance = 48

/** So many characters take too long to draw for a reply that nobody sees. */
const longReply = 16_384
/** In cells. Whoever jumps farther away doesn't select. */
const farthestDrag = 200

export function useCellList(
  { cells, order }: TranscriptModel,
  scroller: RefObject<HTMLElement | null>,
  follower: Follower,
) {
  const selection = useSyncExternalStore(followSelection, () => selected)
  const list: CellList = useVirtualizer({
    count: cells.length,
    getScrollElement: () => scroller.current,
    estimateSize: (index) => guessHeight(cells[index]),
    // Another function makes the list count all cells anew, so one more word of a reply must not bring one.
    getItemKey: useCallback((index: number) => order[index] ?? index, [order]),
    rangeExtractor(range) {
      const indexOf = (cell: CellElement) => (cell && scroller.current?.contains(cell) ? indexIn(order, cell) : -1)
      const stay = [focusedCell(scroller.current), cellAround(scroller.current?.querySelector(readAloud))].map(indexOf)
      return cellsToDraw(range, cells, selection?.map(indexOf) ?? null, stay)
    },
    overscan: 6,
    paddingStart: airAbove,
    scrollPaddingStart: clearance,
    scrollPaddingEnd: clearance,
    initialRect: { width: innerWidth, height: innerHeight },
    // Without it a fast wheel shows holes.
    useFlushSync: true,
  })
  list.shouldAdjustScrollPositionOnItemSizeChange = never

  const drawn = useRef<Drawn | null>(null)
  const totalSize = list.getTotalSize()
  if (drawn.current?.order !== order) {
    if (follower.store.getState().following) list.scrollOffset = totalSize
    else if (drawn.current) moveWithReader(list, drawn.current, order)
    drawn.current = { order, inView: [] }
  }
  const items = list.getVirtualItems()

  useLayoutEffect(() => {
    drawn.current = { order, inView: items.filter(({ index }) => index >= (list.range?.startIndex ?? 0)) }
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: cells have come or gone
  useLayoutEffect(follower.pin, [order])
  useReadAhead(cells, items[0]?.index ?? 0)
  return { list, items, totalSize }
}

const never = () => false

interface Drawn {
  order: readonly string[]
  inView: readonly { index: number; start: number }[]
}

/** Cells have come or gone above the reader. The browser keeps the place only if what they read is still drawn. */
function moveWithReader(list: CellList, before: Drawn, order: readonly string[]) {
  for (const { index, start } of before.inView) {
    const now = order.indexOf(before.order[index]!)
    if (now < 0) continue
    list.scrollOffset = (list.scrollOffset ?? 0) + list.measurementsCache[now]!.start - start
    return
  }
}

/**
 * `stay`: what has the focus and what is read aloud stay however far away they are, or focus and voice would be lost. So
 * does what a selection holds, or it would be missing in what is copied. `selection` has the cells of its two ends. -1
 * stands for what lies outside.
 */
export function cellsToDraw(
  range: Range,
  cells: readonly TranscriptCell[],
  selection: readonly number[] | null,
  stay: readonly number[],
) {
  const indexes = defaultRangeExtractor(range).filter((index) => {
    const cell = cells[index]
    const isNear = index >= range.startIndex - 1 && index <= range.endIndex + 1
    return selection !== null || isNear || cell?.kind !== 'reply' || cell.row.text.length < longReply
  })
  const drawn = new Set([...indexes, ...stay.filter((index) => index >= 0)])
  const ends = selection?.filter((end) => end >= 0) ?? []
  // The pointer has left the transcript, which scrolls on meanwhile.
  if (ends.length === 1 && Math.abs(ends[0]! - range.startIndex) < farthestDrag) {
    ends.push(range.startIndex, range.endIndex)
  }
  for (let index = Math.min(...ends); index <= Math.max(...ends); index++) drawn.add(index)
  return drawn.size === indexes.length ? indexes : [...drawn].sort((a, b) => a - b)
}

type CellElement = HTMLElement | null | undefined

const cellAround = (node: Node | null | undefined): CellElement =>
  (node instanceof Element ? node : node?.parentElement)?.closest<HTMLElement>('[data-cell-id]')

function indexIn(order: readonly string[], { dataset }: HTMLElement): number {
  const { cellId = '', index } = dataset
  return order[Number(index)] === cellId ? Number(index) : order.indexOf(cellId)
}

const readAloud = '[data-reply-tts]:not([data-reply-tts="idle"])'
const popup = '[role="dialog"], [role="alertdialog"], [role="menu"]'
const opener = ':is([aria-haspopup], [data-slot$="context-trigger"])[data-open]'

/** Who is in a dialog or menu is still in the cell that it was opened from: it would close as soon as that is gone. */
function focusedCell(scroller: HTMLElement | null): CellElement {
  const focused = document.activeElement
  return cellAround(focused?.closest(popup) ? scroller?.querySelector(opener) : focused)
}

/**
 * The cells in which the selection begins and ends. Asking it makes the browser lay out the page, so it is asked only
 * when it has changed.
 */
let selected: readonly CellElement[] | null = null

function followSelection(heard: () => void) {
  const look = () => {
    const selection = getSelection()
    const ends = selection?.type === 'Range' ? [selection.anchorNode, selection.focusNode].map(cellAround) : null
    if (!shallow(ends, selected)) selected = ends
    heard()
  }
  look()
  document.addEventListener('selectionchange', look)
  return () => document.removeEventListener('selectionchange', look)
}
