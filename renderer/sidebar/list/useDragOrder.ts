/** An order of the person's own: rows are dragged into it, or moved by key. */
import { type DragEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { moveInCustomOrder } from '#renderer/foundation/state/list/order.ts'
import type { Session } from './session.ts'
import type { ListView } from './useListView.ts'

/**
 * Turns drags and key steps into changes of the custom order; both end in `move`, which accepts
 * local rows alone. The drag events write the `drag` state, and a layout effect copies it, with
 * the newest sections and preferences, into a ref. The handlers are built once, so whatever they
 * need later must be read from that ref.
 */
export type DropPosition = 'before' | 'after'

interface Drag {
  id: string
  overId: string | null
  position: DropPosition
}

export type DragOrder = ReturnType<typeof useDragOrder>['order']

const movable = (rows: readonly Session[]) => rows.filter(({ local }) => local).map(({ id }) => id)

export function useDragOrder({ sections, preferences }: ListView) {
  const [drag, setDrag] = useState<Drag | null>(null)
  // The handlers stay the same, so that rows aren't drawn again for them.
  const now = useRef({ sections, preferences, drag })
  useLayoutEffect(() => {
    now.current = { sections, preferences, drag }
  })

  const order = useMemo(() => {
    // A drag begun in this list is known from the state. The text is for the drop: while a drag is
    // still moving, browsers don't let it be read.
    const draggedIn = (event: DragEvent) => now.current.drag?.id ?? event.dataTransfer.getData('text/plain')

    function move(id: string, target: string, position: DropPosition) {
      const shown = now.current.sections.flatMap(({ rows }) => movable(rows))
      // Any text can be dropped here.
      if (id === target || !shown.includes(id)) return
      now.current.preferences.changeCustomOrder((kept) => moveInCustomOrder(kept, shown, id, target, position))
    }

    return {
      handlersOf: (id: string) => ({
        onDragStart(event: DragEvent) {
          event.dataTransfer.setData('text/plain', id)
          event.dataTransfer.effectAllowed = 'move'
          setDrag({ id, overId: null, position: 'before' })
        },
        onDragOver(event: DragEvent) {
          const dragged = draggedIn(event)
          if (!dragged || dragged === id) return
          event.preventDefault()
          event.dataTransfer.dropEffect = 'move'
          // With a top of 100 and a height of 40, a pointer at 119 gives 'before' and one at 120
          // 'after'.
          const { top, height } = event.currentTarget.getBoundingClientRect()
          const position = event.clientY < top + height / 2 ? 'before' : 'after'
          // The event keeps firing over a row; returning the same object spares a render until the
          // row or half changes.
          setDrag((old) =>
            old?.overId === id && old.position === position ? old : { id: dragged, overId: id, position },
          )
        },
        onDrop(event: DragEvent) {
          event.preventDefault()
          const { drag } = now.current
          move(draggedIn(event), id, drag?.overId === id ? drag.position : 'before')
          setDrag(null)
        },
        onDragEnd: () => setDrag(null),
      }),

      /** Past its neighbour in the section. */
      step(id: string, direction: -1 | 1) {
        const neighbours = now.current.sections.map(({ shown }) => movable(shown)).find((ids) => ids.includes(id))
        // With a, b, c in the section, b by 1 lands after c. For a by -1 the index is -1, which
        // finds nothing, so nothing moves.
        const target = neighbours?.[neighbours.indexOf(id) + direction]
        if (target) move(id, target, direction < 0 ? 'before' : 'after')
      },
    }
  }, [])

  return { order, drag }
}
