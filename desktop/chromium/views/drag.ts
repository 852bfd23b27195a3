/**
 * What is dragged from one place of a page to another. Elsewhere the desktop carries it; a browser without windows has none,
 * and is told each step.
 */
import type { Protocol } from 'devtools-protocol'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import type { Size } from '#desktop/shell.ts'

export function createDrag(session: Session, size: () => Size) {
  let data: Protocol.Input.DragData | null = null
  let at = { x: 0, y: 0, modifiers: 0 }
  let isDown = false

  async function step(type: Protocol.Input.DispatchDragEventRequest['type']) {
    if (data) await session.send('Input.dispatchDragEvent', { ...at, type, data }).catch(() => {})
  }

  function letGo() {
    const { width, height } = size()
    // Whoever leaves the page with it doesn't want it dropped at its edge.
    const isInside = at.x > 0 && at.y > 0 && at.x < width && at.y < height
    const end = step(isInside ? 'drop' : 'dragCancel')
    data = null
    return end
  }

  session.tell('Input.setInterceptDrags', { enabled: true })
  session.on('Input.dragIntercepted', (event) => {
    data = event.data
    void step('dragEnter')
    void step('dragOver')
    // The hand may be quicker than the page.
    if (!isDown) void letGo()
  })

  return {
    /** Null while nothing is dragged: then the page hears of the pointer itself. */
    take({ type, x, y, modifiers = 0 }: Protocol.Input.DispatchMouseEventRequest): Promise<void> | null {
      at = { x, y, modifiers }
      // A page that went away has left its own behind.
      if (type === 'mousePressed') data = null
      isDown = type === 'mousePressed' || (isDown && type !== 'mouseReleased')
      if (!data) return null
      const over = step('dragOver')
      return isDown ? over : letGo()
    },
    /** True: there was something to give up. */
    cancel(): boolean {
      if (!data) return false
      void step('dragCancel')
      data = null
      return true
    },
  }
}
