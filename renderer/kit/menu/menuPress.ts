/** How a menu is opened by its triggers. With a mouse one may press, go on to an item, and let go there. */
import { closestComposed, eventTarget, isApplePlatform, listen } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import type { MenuApi, MenuFocus, MenuInternal } from './types.ts'

/** A press that is shorter than this, in ms, is a click, wherever it ends. */
const CLICK_TIME = 200

const ITEM_SELECTOR = '[role="menuitem"],[role="menuitemcheckbox"],[role="menuitemradio"]'
const reason = 'trigger-press'

/** Of the second mouse button, or what stands for it. */
export const isSecondaryPress = (event: Event | undefined) =>
  event instanceof MouseEvent && (event.button === 2 || (event.button === 0 && event.ctrlKey && isApplePlatform()))

type Press = Pick<
  MenuInternal,
  'pointerPress' | 'consumePressClick' | 'triggerPress' | 'triggerKeydown' | 'contextOpen'
>

export function createMenuPress(menu: MenuApi): Press {
  const { control, store } = menu.internal
  /** The press has done its work; the click that follows is to do nothing. */
  let consumesClick = false
  let stopWaiting: Cleanup | undefined

  /** Opens, closes, or takes the menu over from another trigger. Answers whether it is there now. */
  function press(trigger: string, payload: unknown, event: Event, focus: MenuFocus): boolean {
    const { open, trigger: current } = store.get()
    if (!open) menu.show({ reason, event, focus, trigger, payload })
    else if (current !== null && current !== trigger) control.takeOver({ reason, event, trigger, payload })
    else return !menu.hide({ reason, event, focus: true })
    return true
  }

  function release(up: PointerEvent) {
    const target = eventTarget(up)
    const el = closestComposed(target, ITEM_SELECTOR)
    const entry = el && menu.internal.findEntry(el)
    if (entry) {
      if (!entry.disabled() && !entry.openSubmenu) entry.activate(up)
    } else if (target && !el && !menu.treeContains(target)) {
      menu.hide({ reason: 'trigger-release', event: up, focus: false })
    }
  }

  return {
    pointerPress(el, event, key, payload) {
      const { pointerId } = event
      const began = performance.now()
      const isOpen = press(key, payload, event, 'popup')
      consumesClick = true
      stopWaiting?.()
      const ofPointer = (handle: (event: PointerEvent) => void) => (other: PointerEvent) => {
        if (other.pointerId !== pointerId) return
        stopWaiting?.()
        handle(other)
      }
      const view = el.ownerDocument.defaultView ?? window
      const stops = [
        listen(
          view,
          'pointerup',
          ofPointer((up) => {
            if (el.contains(eventTarget(up))) return
            consumesClick = false
            if (isOpen && performance.now() - began >= CLICK_TIME) release(up)
          }),
        ),
        // The press has become a drag of something else: neither release nor click will come.
        listen(
          view,
          'pointercancel',
          ofPointer(() => {
            consumesClick = false
          }),
        ),
      ]
      stopWaiting = () => {
        for (const stop of stops) stop()
      }
    },

    consumePressClick(event) {
      const consumes = consumesClick && event instanceof MouseEvent && event.detail > 0
      consumesClick = false
      return consumes
    },

    triggerPress(key, { disabled, payload }, event) {
      if (!disabled && !menu.internal.consumePressClick(event)) press(key, payload, event, 'first')
    },

    triggerKeydown(el, trigger, { disabled, payload }, event) {
      const { key } = event
      const presses = el.localName !== 'button' && (key === 'Enter' || key === ' ')
      if (disabled || !(key === 'ArrowDown' || key === 'ArrowUp' || presses)) return
      event.preventDefault()
      menu.show({ reason, event, focus: key === 'ArrowUp' ? 'last' : 'first', trigger, payload })
    },

    contextOpen(anchor, { event, by, key: trigger, payload }) {
      const focus = by === 'keyboard' ? 'first' : 'popup'
      if (store.get().open) control.takeOver({ reason, event, trigger, payload, anchor })
      // Open already, it takes the focus back that the press has moved.
      menu.show({ reason, event, by, focus, trigger, payload, anchor })
    },
  }
}
