/** The pointer highlights what it moves over, and opens submenus. */
import { activeElementDeep } from '#renderer/kit/core/page/dom.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { createPointerGraceArea, type Point } from './graceArea.ts'
import type { MenuApi, MenuEntry } from './types.ts'

const DELAY = 100

/**
 * Viewport coordinates, so a point stays the same when the menu scrolls beneath it.
 */
const pointOf = ({ clientX: x, clientY: y }: PointerEvent): Point => ({ x, y })

/**
 * Handlers that share the last pointer position, the safe area towards an open submenu and one
 * pending opening.
 */
export function createMenuHover(menu: MenuApi) {
  const { store } = menu.internal
  const safeArea = createPointerGraceArea()
  let last: Point | undefined
  let stopOpening: Cleanup | undefined
  const cancelHoverOpen = () => stopOpening?.()

  const openChild = () => [...menu.internal.children].find((child) => child.isOpen())

  function hover(entry: MenuEntry, event: PointerEvent) {
    const { internal } = menu
    const child = openChild()
    const isChildsOwn = child?.triggerElement() === entry.el
    const leavesChild = child && !isChildsOwn
    // While the pointer is within the area towards the open submenu, entries that it crosses
    // change nothing. The callback lets the safe area take up this entry later.
    if (leavesChild && safeArea.contains(pointOf(event), () => hover(entry, event))) return
    safeArea.stop()
    // A submenu that refuses to close keeps the highlight where it is, and nothing new is
    // scheduled.
    if (leavesChild && !child.hide({ reason: 'submenu-switch', event, focus: false })) return
    const hasFocus = activeElementDeep(entry.el.ownerDocument) === entry.el
    // The same key is highlighted again when the focus has gone elsewhere.
    if (store.get().highlighted !== entry.key || !hasFocus) internal.highlight(entry.key)
    cancelHoverOpen()
    if (!entry.openSubmenu || isChildsOwn) return
    stopOpening = afterTask(() => {
      if (!entry.disabled()) entry.openSubmenu?.('none', 'trigger-hover', event)
    }, menu.options().delay ?? DELAY)
  }

  return {
    safeArea,
    cancelHoverOpen,
    trackPointer(event: PointerEvent) {
      if (event.pointerType !== 'touch') last = pointOf(event)
    },
    /** An entry that scrolls under a resting pointer stays as it is. */
    hoverItem(el: HTMLElement, event: PointerEvent) {
      const { x, y } = pointOf(event)
      // With the last move at 40, 60 and this event at 40, 60 too, an existing highlight survives.
      // With nothing highlighted, the entry is hovered all the same.
      const rests = last?.x === x && last.y === y && store.get().highlighted !== null
      const entry = menu.internal.entryOf(el)
      if (event.pointerType !== 'touch' && !rests && entry) hover(entry, event)
    },
    leaveTrigger(event: PointerEvent, submenu: MenuApi) {
      if (event.pointerType === 'touch') return
      const popup = submenu.isOpen() && submenu.popupElement()
      if (popup) safeArea.start(pointOf(event), popup)
      else cancelHoverOpen()
    },
    leaveContent(event: PointerEvent) {
      const into = event.relatedTarget
      // Leaving the window gives no related node, and stepping into a submenu stays within the
      // tree: both keep the highlight.
      if (event.pointerType === 'touch' || !(into instanceof Node) || menu.treeContains(into)) return
      if (!openChild() && store.get().highlighted !== null) menu.internal.highlight(null)
    },
  }
}
