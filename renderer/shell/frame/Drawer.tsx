/** A side panel over a window that is too narrow to have it beside the conversation. */
import { type ReactNode, type RefObject, useEffect, useRef } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { isComposing, listen } from '#renderer/kit/core/page/dom.ts'
import { all, focusedElement, giveFocus, PRESSED_TAB } from '#renderer/shell/stores/elements.ts'
import { focusableElements, isOverlayOpen, restoreRegionFocus, wrapFocusTarget } from '#renderer/shell/stores/focus.ts'
import { Dock, type DockHost } from './docks.tsx'
import styles from './frame.module.css'

type Side = 'left' | 'right'

const sides = {
  left: {
    label: 'nav.sidebar',
    // Without a current item, the first that leads somewhere: the buttons above it have tooltips, which take the first Escape.
    preferred: ['[aria-current="page"]', '[data-nav]'],
    opener: '[data-show-sidebar]',
  },
  right: { label: 'pane.panel', preferred: [PRESSED_TAB], opener: '[data-show-panel]' },
} as const

interface DrawerProps {
  side: Side
  host: DockHost
  wide: boolean
  onClose(): void
}

export function Drawer({ side, host, wide, onClose }: DrawerProps): ReactNode {
  useLocale()
  const drawer = useRef<HTMLDivElement>(null)
  useDrawerFocus(drawer, side)
  useTabTrap(drawer)

  useEffect(() => {
    const links = all('[data-skip-link]')
    for (const link of links) link.inert = true
    return () => {
      for (const link of links) link.inert = false
    }
  }, [])

  useEffect(
    () =>
      listen(window, 'keydown', (event) => {
        if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event)) return
        if (isOverlayOpen('[data-drawer]')) return
        event.preventDefault()
        event.stopImmediatePropagation()
        onClose()
      }),
    [onClose],
  )

  return (
    <>
      <div aria-hidden className={styles.scrim} onClick={onClose} />
      <div
        ref={drawer}
        role="dialog"
        aria-modal
        aria-label={translate(sides[side].label)}
        tabIndex={-1}
        data-drawer=""
        data-side={side}
        data-wide={wide ? '' : undefined}
        className={styles.drawer}
      >
        <Dock host={host} className={styles.fill} />
      </div>
    </>
  )
}

function useDrawerFocus(drawer: RefObject<HTMLElement | null>, side: Side) {
  // Read while drawing: by the time of any effect, what had the focus is inert and may have lost it.
  const origin = useRef(focusedElement())
  useEffect(() => {
    const { preferred, opener } = sides[side]
    const remembered = origin.current
    const frame = requestAnimationFrame(() => {
      const element = drawer.current
      const now = focusedElement()
      // What has opened together with it may want it for itself.
      if (!element || element.contains(now) || (now && now !== remembered && !now.closest('[inert]'))) return
      const first = preferred.flatMap((selector) => all(selector, element))
      ;[...first, ...focusableElements(element), element].some((one) => giveFocus(one))
    })
    return () => {
      cancelAnimationFrame(frame)
      requestAnimationFrame(() => restoreRegionFocus(side, remembered, opener))
    }
  }, [drawer, side])
}

function useTabTrap(drawer: RefObject<HTMLElement | null>) {
  useEffect(
    () =>
      listen(document, 'keydown', (event) => {
        const element = drawer.current
        if (event.key !== 'Tab' || event.defaultPrevented || !element?.contains(event.target as Node)) return
        const stops = focusableElements(element)
        const current = document.activeElement as HTMLElement
        // Rows that the arrow keys lead to are no stops, but Tab goes on from them as usual.
        const onward = event.shiftKey ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING
        if (current !== element && stops.some((stop) => current.compareDocumentPosition(stop) & onward)) return
        const target = wrapFocusTarget(stops, current, event.shiftKey)
        if (!target) return
        event.preventDefault()
        target.focus()
      }),
    [drawer],
  )
}
