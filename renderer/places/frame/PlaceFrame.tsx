/** What all places have in common: the bar with their name, the way back, and one scroller. */
import { createContext, type ReactNode, useContext, useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import type { PlaceRoute } from '#renderer/foundation/routes/routes.ts'
import { useLayout } from '#renderer/foundation/state/contexts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { listen } from '#renderer/kit/core/page/dom.ts'
import { ScrollArea } from '#renderer/kit/layout/scroll/ScrollArea.tsx'
import { routeTitle } from '#renderer/shell/frame/shellRoute.ts'
import { CollapsedSidebarRail } from '#renderer/shell/slots.ts'
import { focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'
import { escapeToClose, focusComposerOrMain, isOverlayOpen, restoreSidebarFocus } from '#renderer/shell/stores/focus.ts'
import { closePlace, isPlaceAwaited, placeFocusOrigin } from '#renderer/shell/stores/place.ts'
import styles from './place.module.css'

const BarContext = createContext<HTMLElement | null>(null)

/** What the page can do as a whole stands beside its name. */
export function PlaceActions({ children }: { children: ReactNode }): ReactNode {
  const bar = useContext(BarContext)
  return bar && createPortal(children, bar)
}

/** There Escape takes back what was typed. */
const isTypingInField = () => {
  const field = document.activeElement
  return (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) && field.value !== ''
}

function leave(kind: PlaceRoute['kind']) {
  const origin = placeFocusOrigin()
  closePlace()
  restoreSidebarFocus(origin, kind, focusComposerOrMain)
}

export function PlaceFrame({ place, children }: { place: PlaceRoute; children: ReactNode }): ReactNode {
  useLocale()
  const { kind } = place
  const hasSidebar = useLayout(({ medium, leftOpen }) => medium && leftOpen)
  const [bar, setBar] = useState<HTMLElement | null>(null)
  const heading = useRef<HTMLHeadingElement>(null)
  const title = routeTitle({ kind: 'place', place }, null)

  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      if (isPlaceAwaited() || !focusedElement()) giveFocus(heading.current)
    })
    return () => cancelAnimationFrame(frame)
  }, [])
  useEffect(
    () =>
      listen(window, 'keydown', (event) => {
        if (event.key === 'Escape') escapeToClose(event, isOverlayOpen() || isTypingInField(), () => leave(kind))
      }),
    [kind],
  )

  return (
    <main className={styles.place} data-vuzez-center="" data-place={kind} aria-label={title}>
      <div className={styles.sheet} data-place-sheet="">
        <header className={styles.bar}>
          {!hasSidebar && <CollapsedSidebarRail />}
          <h1 ref={heading} tabIndex={-1}>
            {title}
          </h1>
          <div ref={setBar} className={styles.actions} />
        </header>
        <ScrollArea className={styles.scroller}>
          <BarContext value={bar}>
            <div className={styles.page}>{children}</div>
          </BarContext>
        </ScrollArea>
      </div>
    </main>
  )
}
