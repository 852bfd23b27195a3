/**
 * Renders popups and toasts into another element of the page. React can hide a part of the page and keep it; what that
 * part has rendered elsewhere, and what lies in the top layer, must then be hidden too.
 */
import {
  cloneElement,
  createContext,
  createElement,
  Fragment,
  type ReactElement,
  type ReactNode,
  type Ref,
  useContext,
  useInsertionEffect,
  useLayoutEffect,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { activeElementDeep, containsComposed, portalTarget } from '#renderer/kit/core/page/dom.ts'
import { setStyleTemporarily } from '#renderer/kit/core/page/styleSheets.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { mergeRefs } from './elementProps.ts'

/** Where popups are rendered: one element at the page's root, which is never made inert. */
export const PortalContainerContext = createContext<Element | null>(null)

export const usePortalContainer = (container?: Element | null) => usePropOrContext(container, PortalContainerContext)

export function usePropOrContext<Value>(value: Value | null | undefined, context: React.Context<Value>): Value {
  const around = useContext(context)
  return value ?? around
}

export const portalTo = (element: ReactNode, container?: Element | null): ReactNode =>
  container ? createPortal(element, container) : element

type PortalElement = ReactElement<{ ref?: Ref<Element> }>

export const renderInPortal = (element: PortalElement, container?: Element | null) =>
  createElement(PortalHost, { element, container })

interface PortalHostProps {
  element: PortalElement
  container?: Element | null
}

export function PortalHost({ element, container }: PortalHostProps): ReactNode {
  const target = portalTarget(container)
  const [tracker] = useState(createPortalTracker)
  const tracked = cloneElement(element, { ref: mergeRefs(element.props.ref, tracker.track) })
  const inside = container ? createElement(PortalContainerContext, { value: container }, tracked) : tracked
  // Runs after everything inside has been put on the page, as the marker's runs before.
  useInsertionEffect(() => tracker.placed())
  return createElement(Fragment, null, createElement(PortalMarker, { tracker, target }), portalTo(inside, target))
}

/** Stands before the portal, so that React reaches it first. */
function PortalMarker({ tracker, target }: { tracker: PortalTracker; target: Element | null }) {
  useInsertionEffect(() => tracker.placing(target))
  useLayoutEffect(() => {
    tracker.shown()
    return () => tracker.hidden()
  }, [tracker])
  return null
}

type PortalTracker = ReturnType<typeof createPortalTracker>

function createPortalTracker() {
  const elements = new Set<Element>()
  let place: { target: Element; before: Element[] } | null = null
  let isShown = false
  let restore: Cleanup[] | null = null

  const queueHide = () =>
    queueMicrotask(() => {
      if (isShown || restore) return
      restore = []
      for (const el of elements) if (el.isConnected && el instanceof HTMLElement) restore.push(hideElementTree(el))
    })

  return {
    track(el: Element | null) {
      for (const old of elements) if (!old.isConnected) elements.delete(old)
      if (el) elements.add(el)
    },
    placing(target: Element | null) {
      place = target && { target, before: [...target.children] }
    },
    placed() {
      if (!place) return
      const { target, before } = place
      place = null
      // Only what has come meanwhile: the rest of the container belongs to other popups.
      for (let at = target.lastElementChild; at && !before.includes(at); at = at.previousElementSibling)
        elements.add(at)
      if (!isShown) queueHide()
    },
    shown() {
      isShown = true
      for (const each of restore ?? []) each()
      restore = null
    },
    hidden() {
      isShown = false
      queueHide()
    },
  }
}

export function hideElementTree(el: HTMLElement): Cleanup {
  const active = activeElementDeep(el.ownerDocument)
  if (active instanceof HTMLElement && containsComposed(el, active)) active.blur()
  for (const popover of [el, ...el.querySelectorAll<HTMLElement>('[popover]')]) {
    try {
      popover.hidePopover()
    } catch {
      // It wasn't shown.
    }
  }
  return getComputedStyle(el).display === 'none' ? () => {} : setStyleTemporarily(el, 'display', 'none', 'important')
}
