/** A toast goes with a finger, or a mouse, towards the edge at which it stands. */
import { eventTarget, isRtlElement } from '#renderer/kit/core/page/dom.ts'
import type { DragArbiter } from '#renderer/kit/overlay/dragArbiter.ts'
import { startSwipe } from '#renderer/kit/overlay/swipe.ts'
import { swipeDirectionsFor } from './stack.ts'

const FIELDS = 'input,textarea,select,[contenteditable]:not([contenteditable="false"])'

interface CaretPlace {
  readonly offsetNode: Node
}
type WithCaret = Document & { caretPositionFromPoint?(x: number, y: number): CaretPlace | null }

/** Words that a mouse may be about to select. */
export function isPointerOverText({ clientX: x, clientY: y }: MouseEvent, doc: Document): boolean {
  // Where the browser lacks this method the answer is false, and a mouse can swipe from text too.
  const node = (doc as WithCaret).caretPositionFromPoint?.(x, y)?.offsetNode
  if (!(node instanceof Text)) return false
  let at = node.parentElement
  // A computed `auto` says nothing by itself, so the nearest ancestor with another value decides.
  // If none has one, the text can be selected.
  while (at && getComputedStyle(at).userSelect === 'auto') at = at.parentElement
  if (at && getComputedStyle(at).userSelect === 'none') return false
  const range = doc.createRange()
  range.selectNodeContents(node)
  // The caret found is the nearest one, even for a point beside the words, so the point must also
  // lie within one of the boxes of the text.
  return [...range.getClientRects()].some(
    ({ left, top, right, bottom }) => x >= left && x <= right && y >= top && y <= bottom,
  )
}

interface SwipeNeeds {
  arbiter: DragArbiter
  side: string
  align: string
  onStart(): void
  onEnd(): void
  /** Answers whether the toast is gone. */
  dismiss(event: PointerEvent): boolean
}

export function swipeToast(el: HTMLElement, pressed: PointerEvent, needs: SwipeNeeds): void {
  const { arbiter, side, align, onStart, onEnd, dismiss } = needs
  const target = eventTarget(pressed)
  // `closest` exists on elements only; from any other node the search starts at its parent.
  const field = (target instanceof Element ? target : target?.parentElement)?.closest(FIELDS)
  const selects = pressed.pointerType === 'mouse' && isPointerOverText(pressed, el.ownerDocument)
  // Nothing has been touched up to here, so a refused press goes on to the field or the selection
  // as usual.
  if (!arbiter.accepts(pressed) || field || selects) return
  const place = (x: string, y: string) => {
    el.style.setProperty('--toast-swipe-x', x)
    el.style.setProperty('--toast-swipe-y', y)
  }
  startSwipe(arbiter, el, pressed, swipeDirectionsFor(side, align, isRtlElement(el)), {
    onStart() {
      el.ownerDocument.getSelection()?.removeAllRanges()
      el.setAttribute('data-swiping', '')
      onStart()
    },
    onMove: ({ x, y }) => place(`${x}px`, `${y}px`),
    onEnd(direction, event) {
      el.removeAttribute('data-swiping')
      onEnd()
      // The way out begins with the close, and style sheets must know by then where it leads.
      if (direction) el.setAttribute('data-swipe-direction', direction)
      // When the close is refused, the toast stays and has to lose the direction as well as the
      // offset.
      if (direction && dismiss(event)) return
      el.removeAttribute('data-swipe-direction')
      // Empty values remove the properties, so the style sheet's own position applies again.
      place('', '')
    },
  })
}
