/** A table that is one stop for Tab: arrows move through its cells, and letters lead to the row that begins with them. */
import type { ReactNode } from 'react'
import { closestComposed, containsComposed } from '#renderer/kit/core/page/dom.ts'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { createParts, type PartElementProps } from '#renderer/kit/core/react/createParts.ts'
import { renderPart } from '#renderer/kit/core/react/renderPart.ts'
import type { PrimitiveContext } from '#renderer/kit/core/types.ts'
import { createTypeahead, isTypeaheadKey } from '#renderer/kit/overlay/typeahead.ts'
import { type ChangeDetector, slotSelects } from '#renderer/kit/popup/slotSelects.ts'
import { createGridFocus, type GridCell, isSameCell } from './gridFocus.ts'

export interface TableGridOptions {
  /** With the row of headers, which is row 0. */
  rows?: number
  cols?: number
  /** What the rows below the headers are found by. */
  labels?: readonly string[]
}

/**
 * Null until a cell becomes active. `grid.tabIndex` gets this state to work out each cell's tab
 * stop.
 */
interface TableGridState {
  active: GridCell | null
}

function createTableGridApi(ctx: PrimitiveContext<TableGridOptions, TableGridState>) {
  const { options } = ctx
  const typeahead = createTypeahead()
  const grid = createGridFocus(ctx, {
    key: 'active',
    // Functions, because the options can change after the grid is made. A missing count is 0.
    rows: () => options().rows ?? 0,
    cols: () => options().cols ?? 0,
  })

  // The grid's own keys go first, and typeahead gets only what they leave over. It also needs
  // labels and an active cell, since the search starts from that cell's row.
  function keydown(event: KeyboardEvent) {
    const { labels } = options()
    const active = grid.active()
    if (grid.keydown(event) || event.defaultPrevented || !isTypeaheadKey(event) || !labels || !active) return
    // The header is row 0 and has no label, so row r has the label r - 1, and a match at index i
    // is row i + 1. From row 3 the search starts at index 2; a match at 4 focuses row 5 in the
    // same column. A negative result leaves the focus where it is.
    const found = typeahead(event.key, labels, active.row - 1)
    if (found >= 0) grid.focus({ row: found + 1, col: active.col }, { reason: 'list-navigation', event })
  }

  return { grid, keydown }
}

/** A menu or dialog that was opened from a cell keeps its keys and presses. */
function isFromNestedPopup(event: Event, cell: HTMLElement): boolean {
  // A target outside the cell's own subtree can still send its events here, as React does from a
  // portal, and counts as nested. Inside the subtree, a popup counts only if the cell contains it:
  // when the whole table stands in a dialog, that dialog is found too, but it is around the cell,
  // and the key stays with the grid.
  const { target } = event
  if (target === cell) return false
  if (!containsComposed(cell, target as Node)) return true
  const popup = closestComposed(target as Node, '[popover], [role="menu"], [role="dialog"]')
  return containsComposed(cell, popup)
}

interface CellProps extends GridCell {
  kind?: 'gridcell' | 'columnheader' | 'rowheader'
}

const cellOf = ({ row = 0, col = 0 }: Partial<GridCell>): GridCell => ({ row, col })

/**
 * Row 2, column 3 gives '2:3'. The same text is the id of a cell and the key by which
 * `activeMoved` reports it, so both have to be made here.
 */
const place = (cell: GridCell | null) => (cell ? `${cell.row}:${cell.col}` : 'none')

/**
 * A move from 2:3 to 2:4 concerns those two cells and no others. Each cell also listens for
 * 'none', so a change from or to no active cell reaches them all.
 */
const activeMoved: ChangeDetector = (before, after, report) => {
  if (isSameCell(before, after)) return
  report(place(before))
  report(place(after))
}

export const tableGrid = definePrimitive({
  name: 'table-grid',
  options: { rows: 'number', cols: 'number', labels: 'value' },
  state: (_: TableGridOptions): TableGridState => ({ active: null }),
  api: createTableGridApi,
  slots: (slot) => ({
    root: slot({ role: 'grid', keys: { none: 'Focus stays on a cell, whose keydown handles them.' } }),
    row: slot({ role: 'row' }),
    cell: slot({
      // Its id is its place: without one, all cells would be one part.
      props: { id: 'string', row: 'number', col: 'number', kind: 'string' },
      role: (_, { props }) => props.kind ?? 'gridcell',
      roles: ['gridcell', 'columnheader', 'rowheader'],
      focus: 'roving',
      keys: [
        ...['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight', 'Home', 'End', 'mod+Home', 'mod+End'],
        ...['PageUp', 'PageDown', 'typeahead'],
      ],
      selects: slotSelects({ active: { values: ({ key }) => [key, 'none'], moved: activeMoved } }),
      attrs: (state, { props, api }) => ({ tabindex: api.grid.tabIndex(state, cellOf(props)) }),
      on: {
        keydown(event, { el, api }) {
          if (!isFromNestedPopup(event, el)) api.keydown(event)
        },
        pointerdown(event, { el, props, api }) {
          if (!isFromNestedPopup(event, el)) api.grid.focus(cellOf(props), { reason: 'item-press', event })
        },
      },
      bind: (el, { props, api }) => api.grid.bind(el, cellOf(props)),
    }),
  }),
})

export const { Root: TableGrid, Row: TableGridRow } = createParts(tableGrid, { root: 'table', row: 'tr' })

/**
 * The id is made from the place and not left to the caller, as it must match what is reported for
 * the active cell. A pair of row and column may therefore occur only once in a table.
 */
export const TableGridCell = ({ row, col, kind, ...props }: PartElementProps<'td', CellProps>): ReactNode =>
  renderPart(tableGrid, 'cell', { id: place({ row, col }), row, col, kind }, props, 'td')
