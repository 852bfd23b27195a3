/** What all places have in common: the bar with their name, the way back, and one scroller. */
import { createContext, type ReactNode, useContext, useEffect, useMemo, useRef, useState } from 'react'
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
import { closePlace, isPlaceAwaited, openPlace, placeFocusOrigin } from '#renderer/shell/stores/place.ts'
import styles from './place.module.css'

/**
 * The two elements in the bar that pages draw into. Each is null until it is mounted.
 */
interface Bar {
  lead: HTMLElement | null
  actions: HTMLElement | null
}

/**
 * Outside a PlaceFrame both stay null, so PlaceActions and PlaceLead draw nothing there.
 */
const BarContext = createContext<Bar>({ lead: null, actions: null })

/** What the page can do as a whole stands beside its name. */
export function PlaceActions({ children }: { children: ReactNode }): ReactNode {
  // The portal puts the children into the bar, while in React they remain part of the page, with
  // its state and contexts.
  const { actions } = useContext(BarContext)
  return actions && createPortal(children, actions)
}

/** The way to a page that has a name of its own. */
export function PlaceLead({ children }: { children: ReactNode }): ReactNode {
  // Only a project's bar has this element. In other places the children aren't drawn.
  const { lead } = useContext(BarContext)
  return lead && createPortal(children, lead)
}

/** There Escape takes back what was typed. */
const isTypingInField = () => {
  // An empty field doesn't count, so Escape can leave the place from there.
  const field = document.activeElement
  return (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) && field.value !== ''
}

/** One step back: from a thread to its project, to all of them, and out. */
function leave(place: PlaceRoute) {
  const { kind } = place
  // From a thread the project opens without its roomThread, and from the project the list of all.
  // Only the other kinds, 'projects' among them, go on to close the place.
  if (kind === 'project') return openPlace(place.roomThread ? { kind, id: place.id } : { kind: 'projects' })
  // Read while the place is still open, and used after it has closed to give the focus back.
  const origin = placeFocusOrigin()
  closePlace()
  restoreSidebarFocus(origin, kind, focusComposerOrMain)
}

export function PlaceFrame({ place, children }: { place: PlaceRoute; children: ReactNode }): ReactNode {
  useLocale()
  const { kind } = place
  const hasSidebar = useLayout(({ medium, leftOpen }) => medium && leftOpen)
  // State and not a ref: when the element mounts, the setter causes another render, and only then
  // do the portals have somewhere to go.
  const [lead, setLead] = useState<HTMLElement | null>(null)
  const [actions, setActions] = useState<HTMLElement | null>(null)
  // Kept the same object until an element changes, so other renders of the frame don't make each
  // reader of the context render again.
  const bar = useMemo(() => ({ lead, actions }), [lead, actions])
  // A project has no heading here, so the focus goes to the sheet, which can take it because of
  // its tabIndex of -1.
  const heading = useRef<HTMLHeadingElement>(null)
  const sheet = useRef<HTMLDivElement>(null)
  const title = routeTitle({ kind: 'place', place }, null)

  // Runs once for each mount. The router keys the frame by kind, so going from a project to one of
  // its threads doesn't move the focus. It waits for the next frame and leaves a focused element
  // alone unless the place is awaited.
  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      if (isPlaceAwaited() || !focusedElement()) giveFocus(heading.current ?? sheet.current)
    })
    return () => cancelAnimationFrame(frame)
  }, [])
  // Bound anew for each place, or leave would go by an old one and miss that a thread has been
  // opened.
  useEffect(
    () =>
      listen(window, 'keydown', (event) => {
        // Overlays and the typed text are looked at when the key is pressed, not when the listener
        // is bound.
        if (event.key === 'Escape') escapeToClose(event, isOverlayOpen() || isTypingInField(), () => leave(place))
      }),
    [place],
  )

  return (
    <main className={styles.place} data-vuzez-center="" data-place={kind} aria-label={title}>
      <div ref={sheet} tabIndex={-1} className={styles.sheet} data-place-sheet="">
        <header className={styles.bar}>
          {!hasSidebar && <CollapsedSidebarRail />}
          {kind === 'project' ? (
            <div ref={setLead} className={styles.lead} />
          ) : (
            <h1 ref={heading} tabIndex={-1}>
              {title}
            </h1>
          )}
          <div ref={setActions} className={styles.actions} />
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
