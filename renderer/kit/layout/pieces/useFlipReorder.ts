import { type RefObject, useLayoutEffect, useRef } from 'react'
import { MOTION, prefersReducedMotion } from '#renderer/kit/styled/motion.ts'

interface Place {
  left: number
  top: number
}

/** Rows that change places slide there. Each says in `data-flip-id` who it is. */
export function useFlipReorder(
  container: RefObject<HTMLElement | null>,
  keys: readonly string[],
  selector = '[data-flip-id]',
): void {
  const places = useRef<Map<string, Place> | null>(null)
  const order = keys.join('\0')
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new order is what it is for
  useLayoutEffect(() => {
    const list = container.current
    if (!list) return
    const before = places.current
    // Counted from the start of the list's content: a list that was scrolled or shifted has moved none of its rows.
    const box = list.getBoundingClientRect()
    const now = new Map<string, Place>()
    for (const row of list.querySelectorAll<HTMLElement>(selector)) {
      const id = row.dataset['flipId']
      // What is too far away to be drawn has no place yet, and nobody sees it slide.
      if (!id || !row.checkVisibility({ contentVisibilityAuto: true })) continue
      const seen = row.getBoundingClientRect()
      const left = seen.left - box.left + list.scrollLeft
      const top = seen.top - box.top + list.scrollTop
      now.set(id, { left, top })
      const old = before?.get(id)
      if (old) slide(row, old.left - left, old.top - top)
    }
    places.current = now
  }, [container, selector, order])
}

function slide(row: HTMLElement, x: number, y: number) {
  if ((Math.abs(x) < 1 && Math.abs(y) < 1) || prefersReducedMotion()) return
  row.animate([{ transform: `translate3d(${x}px, ${y}px, 0)` }, { transform: 'translate3d(0, 0, 0)' }], {
    duration: MOTION.moveMs,
    easing: MOTION.easePanel,
  })
}

export { useFlipReorder as FlipReorder }
