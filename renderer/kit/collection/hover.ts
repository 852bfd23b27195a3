/** The pointer highlights the rows that it moves over. While it rests, the list may move beneath it: that says nothing. */
export function createHover(highlight: (key: string, event: PointerEvent) => void) {
  let at: { x: number; y: number } | undefined
  let hovering = false

  return {
    /** A row that is pointed at can be seen well enough: nothing scrolls under the hand. */
    hovering: () => hovering,
    hover(key: string, event: PointerEvent) {
      const { clientX: x, clientY: y, pointerType } = event
      if (pointerType === 'touch' || (at?.x === x && at.y === y)) return
      at = { x, y }
      hovering = true
      try {
        highlight(key, event)
      } finally {
        hovering = false
      }
    },
  }
}
