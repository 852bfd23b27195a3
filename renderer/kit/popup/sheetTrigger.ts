/**
 * The field of a list that may come as a sheet. A finger on it opens the sheet without giving the field the focus, which
 * would raise the on-screen keyboard before anybody wants to type. The sheet shows the field itself: React makes its element
 * anew there, and once more on the page after the close, and the focus has to follow.
 */
import { focusQuietly, modalityOfEvent } from '#renderer/kit/core/focus/modality.ts'
import { listen } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup, PrimitiveStore } from '#renderer/kit/core/types.ts'
import type { PopupState, PresentationHook } from './types.ts'

interface SheetTriggerNeeds {
  store: PrimitiveStore<PopupState>
  presentation: Pick<PresentationHook, 'resolve'>
  /** Answers whether the popup may be opened at all. */
  open(event: TouchEvent): boolean
}

/** The popups whose field had the focus when it was last there. */
const focused = new WeakSet<PrimitiveStore>()

export function bindSheetTrigger(el: HTMLElement, { store, presentation, open }: SheetTriggerNeeds): Cleanup {
  const hadFocus = focused.delete(store)
  if (hadFocus && store.get().presentation === 'sheet' && modalityOfEvent() !== 'touch') {
    queueMicrotask(() => el.isConnected && focusQuietly(el))
  }

  function lifted(event: TouchEvent) {
    // While the page scrolls under the finger, its end can't be cancelled.
    if (store.get().open || !event.cancelable || presentation.resolve() !== 'sheet') return
    if (isOver(el, event) && open(event)) event.preventDefault()
  }

  const stops = [
    listen(el, 'touchend', lifted, { passive: false }),
    listen(el, 'focus', () => focused.add(store)),
    // Without another element that gets it, the field has only left the page, or the person the window.
    listen(el, 'blur', ({ relatedTarget }) => relatedTarget && focused.delete(store)),
  ]
  return () => {
    for (const stop of stops) stop()
    if (el.ownerDocument.activeElement === el) focused.add(store)
  }
}

/** Who thinks better of it moves the finger away before lifting it. */
function isOver(el: HTMLElement, { changedTouches: [touch] }: TouchEvent): boolean {
  return el.contains(el.ownerDocument.elementFromPoint(touch!.clientX, touch!.clientY))
}
