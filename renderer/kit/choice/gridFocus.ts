/** One stop for Tab in a grid of cells; the arrow keys lead from cell to cell and pass over those that are disabled. */
import { isRtlElement } from '#renderer/kit/core/page/dom.ts'
import { inMicrotask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup, Loose, PrimitiveContext } from '#renderer/kit/core/types.ts'

/**
 * Both count from zero.
 */
export interface GridCell {
  readonly row: number
  readonly col: number
}

export interface GridMove {
  /**
   * Null when no cell was active before the move.
   */
  from: GridCell | null
  reason: string
  event?: Event
  shift?: boolean
}

export interface GridFocusConfig<S extends object = Loose> {
  /** The key of the store that holds the active cell. */
  key: keyof S & string
  /**
   * Sizes are functions and are asked anew on use, so the grid may grow or shrink without being
   * made again.
   */
  rows(): number
  cols(): number
  disabled?(cell: GridCell): boolean
  /** Called before the focus goes there: in a long table the cell may not be drawn yet. */
  reveal?(cell: GridCell): void
  /**
   * Runs after the store is set and the focus is moved or left pending, and only if the active
   * cell changed.
   */
  onMove?(cell: GridCell, details: GridMove): void
  /** How many rows Page Up and Page Down pass. */
  pageSize?(): number
}

/**
 * Two nulls are not the same cell, so a missing active cell matches nothing.
 */
export const isSameCell = (a: GridCell | null, b: GridCell | null) => !!a && !!b && a.row === b.row && a.col === b.col

/**
 * Cells are made anew all the time, so the map of elements needs a key that compares by content.
 */
const place = ({ row, col }: GridCell) => `${row}:${col}`

export type GridFocus = ReturnType<typeof createGridFocus>

export function createGridFocus<S extends object>(
  { store }: Pick<PrimitiveContext<Loose, S>, 'store'>,
  config: GridFocusConfig<S>,
) {
  const { rows, cols, disabled, reveal, onMove, pageSize = () => 10 } = config
  const elements = new Map<string, HTMLElement>()
  // The cell that should have the focus but has no element in the document yet. bind finishes the
  // move when the element arrives.
  let pending: GridCell | null = null

  const activeIn = (state: S) => (state as Loose)[config.key] as GridCell | null
  const active = () => activeIn(store.get())

  const isInside = ({ row, col }: GridCell) => row >= 0 && row < rows() && col >= 0 && col < cols()
  const isEnabled = (cell: GridCell) => isInside(cell) && !disabled?.(cell)

  /** The first enabled cell on the way. From outside the grid one comes in; at the end one stays. */
  function walk(start: GridCell, down: number, right: number): GridCell {
    let cell = start
    // Steps before it tests, so the start itself may lie at -1 or just past the end.
    do cell = { row: cell.row + down, col: cell.col + right }
    while (isInside(cell) && !isEnabled(cell))
    return isInside(cell) ? cell : start
  }

  // tabIndex may ask for this once per cell, and without the cache each would search the grid
  // again. It holds for one state object and one size, so disabled may depend on nothing else.
  let first: { rows: number; cols: number; state: S; cell: GridCell | null } | undefined

  function firstEnabled(state = store.get()): GridCell | null {
    const size = { rows: rows(), cols: cols() }
    if (first && first.state === state && first.rows === size.rows && first.cols === size.cols) return first.cell
    let cell: GridCell | null = null
    for (let row = 0; row < size.rows && !cell; row++) {
      for (let col = 0; col < size.cols && !cell; col++) if (isEnabled({ row, col })) cell = { row, col }
    }
    first = { ...size, state, cell }
    return cell
  }

  function focus(cell: GridCell, { reason = 'imperative', event, shift }: Partial<GridMove> = {}): boolean {
    if (!isEnabled(cell)) return false
    const from = active()
    const moves = !isSameCell(from, cell)
    if (moves) store.set({ [config.key]: { row: cell.row, col: cell.col } } as Loose)
    // Comes after the store is set and before the element is looked up, so that a cell drawn at
    // once by reveal is found.
    reveal?.(cell)
    const el = elements.get(place(cell))
    pending = el?.isConnected ? null : cell
    if (!pending && el !== el!.ownerDocument.activeElement) el!.focus()
    if (moves) onMove?.(cell, { from, reason, event, shift })
    // True also while the focus is still pending.
    return true
  }

  function targetOf({ key, ctrlKey, metaKey }: KeyboardEvent, { row, col }: GridCell, rtl: boolean) {
    const mod = ctrlKey || metaKey
    const right = rtl ? -1 : 1
    const arrows: Record<string, [number, number]> = {
      ArrowUp: [-1, 0],
      ArrowDown: [1, 0],
      ArrowLeft: [0, -right],
      ArrowRight: [0, right],
    }
    const arrow = arrows[key]
    if (arrow) return mod ? undefined : walk({ row, col }, ...arrow)
    // With Ctrl or Meta the search stays in the first column: it enters from row -1 and goes down
    // to the first enabled cell.
    if (key === 'Home') return mod ? walk({ row: -1, col: 0 }, 1, 0) : walk({ row, col: -1 }, 0, 1)
    if (key === 'End') return mod ? walk({ row: rows(), col: cols() - 1 }, -1, 0) : walk({ row, col: cols() }, 0, -1)
    // Starts one row short, as walk steps first. From row 12 with a page of 10 it starts at 3 and
    // lands on 2, or further up if that is disabled.
    if (key === 'PageUp') return walk({ row: Math.max(0, row - pageSize()) + 1, col }, -1, 0)
    if (key === 'PageDown') return walk({ row: Math.min(rows() - 1, row + pageSize()) - 1, col }, 1, 0)
    return undefined
  }

  return {
    active,
    focus,
    isActive: (state: S, cell: GridCell) => isSameCell(activeIn(state), cell),
    // With no active cell the first enabled one is the stop for Tab, so the grid can still be
    // entered.
    tabIndex: (state: S, cell: GridCell) => (isSameCell(activeIn(state) ?? firstEnabled(state), cell) ? '0' : '-1'),

    bind(el: HTMLElement, cell: GridCell): Cleanup {
      elements.set(place(cell), el)
      const cancel = isSameCell(pending, cell)
        ? inMicrotask(() => {
            // Asked again, as the focus may have been sent to another cell before the microtask
            // ran.
            if (isSameCell(pending, cell)) focus(cell)
          })
        : undefined
      return () => {
        cancel?.()
        // A new element may have been bound to the same cell before the old one is cleaned up, and
        // must not be removed with it.
        if (elements.get(place(cell)) === el) elements.delete(place(cell))
      }
    },

    /** Answers whether the key was for the grid. */
    keydown(event: KeyboardEvent): boolean {
      if (event.defaultPrevented || event.altKey) return false
      const current = active() ?? firstEnabled()
      const target = current && targetOf(event, current, isRtlElement(event.target as Element))
      if (!target) return false
      // Done even when the target is the present cell, so an arrow at the edge does not scroll the
      // page.
      event.preventDefault()
      return focus(target, { reason: 'list-navigation', event, shift: event.shiftKey })
    },
  }
}
