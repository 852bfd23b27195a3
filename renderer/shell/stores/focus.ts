/** Where the focus goes in the window: from region to region, and back when what had it is gone. */
import { personWaits } from '#renderer/foundation/page/personWaits.ts'
import { modalityOfEvent } from '#renderer/kit/core/focus/modality.ts'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { all, COMPOSER_FIELD, focusedElement, giveFocus, hasLayoutBox, PRESSED_TAB } from './elements.ts'

export { focusedElement }

// Overlays ---------------------------------------------------------------------------------------------------------------

const showing = [
  '[role="menu"], [role="listbox"], [role="dialog"]:not([data-toast]), [role="alertdialog"]:not([data-toast])',
  '[data-palette], [data-thread-switcher], [data-usage-panel]',
].join()

/** A menu, list or dialog is showing, and the keys are its own. What lies in `exclude`, or holds it, doesn't count. */
export function isOverlayOpen(exclude?: string): boolean {
  return all(showing).some(
    (overlay) =>
      !overlay.closest('[hidden], [data-closed], [data-ending-style]') &&
      hasLayoutBox(overlay) &&
      !(exclude && (overlay.closest(exclude) || overlay.querySelector(exclude))),
  )
}

/** Whatever is in one of these goes away with it, and is no place to come back to. */
export const PASSING = [
  '[role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"]',
  '[data-palette], [data-vuzez-about], [data-vuzez-sheet], [data-customize-back], [data-invite]',
].join()

/** Closes on Escape, but last of all: whoever takes the key meanwhile keeps it. */
export function escapeToClose(
  event: KeyboardEvent,
  blocked: boolean,
  close: () => void,
  schedule: (check: () => void) => void = (check) => void setTimeout(check),
): void {
  if (event.key !== 'Escape' || isComposing(event) || event.defaultPrevented || blocked) return
  schedule(() => {
    if (!event.defaultPrevented) close()
  })
}

/**
 * Where the focus comes back to once what opens now has closed. Whoever opens it with the mouse writes on afterwards: on the
 * button, the letters would be commands.
 */
export const focusOrigin = (): HTMLElement | null =>
  (modalityOfEvent() === 'mouse' && firstInReach(COMPOSER_FIELD)) || focusedElement()

/** After something has closed: back to what opened it, or to the sidebar's way there. */
export function restoreSidebarFocus(origin: HTMLElement | null, navName: string, fallback?: () => void): void {
  const stillWaits = personWaits()
  requestAnimationFrame(() => {
    if (!stillWaits()) return
    const item = all('[data-sidebar] [data-nav]').find(({ dataset }) => dataset.nav === navName)
    const candidates = [origin, item, ...all('[data-sidebar] [data-nav-more]')]
    const isTaken = candidates.some((one) => hasLayoutBox(one) && !one.closest(PASSING) && giveFocus(one))
    if (!isTaken) fallback?.()
  })
}

// Regions ----------------------------------------------------------------------------------------------------------------

const MAIN = '[data-shell] main'
/** A section with a name is a region without saying so. */
const READING = ':is([role="region"], section[aria-label])[tabindex="0"]'

/** In the order of F6. */
export const FOCUS_REGIONS: readonly { root: string; preferred?: string }[] = [
  { root: '[data-sidebar], [data-customize-rail]', preferred: '[aria-current="page"], [data-row-id][tabindex="0"]' },
  { root: MAIN, preferred: READING },
  { root: '[data-composer]', preferred: 'textarea:not([disabled])' },
  { root: '[data-right-panel]', preferred: PRESSED_TAB },
  { root: '[data-voice-call]', preferred: '[data-voice-end]' },
]

const FOCUSABLE = [
  'a[href], button:not([disabled]), input:not([disabled]), textarea:not([disabled]), select:not([disabled])',
  'iframe, [tabindex]:not([tabindex="-1"])',
].join()

const OUT_OF_REACH =
  '[inert], [aria-hidden="true"], [role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"]'

export const isInReach = (element: Element | null): element is HTMLElement =>
  hasLayoutBox(element) && !element.closest(OUT_OF_REACH)

export const firstInReach = (selector: string, root?: ParentNode): HTMLElement | null =>
  all(selector, root).find(isInReach) ?? null

export const mainRegion = (): HTMLElement | null => firstInReach(MAIN)

/** The stops of the Tab key. */
export const focusableElements = (root: ParentNode): HTMLElement[] =>
  all(FOCUSABLE, root).filter(
    (element) => element.tabIndex >= 0 && hasLayoutBox(element) && !element.closest('[inert]'),
  )

/** Where Tab leads at the ends of a ring; null where it goes its usual way. */
export function wrapFocusTarget<Stop>(stops: readonly Stop[], current: unknown, backwards: boolean): Stop | null {
  const at = stops.indexOf(current as Stop)
  const isAtEnd = at === -1 || at === (backwards ? 0 : stops.length - 1)
  return (isAtEnd && stops.at(backwards ? -1 : 0)) || null
}

function enter(region: HTMLElement, preferred?: string): boolean {
  const target = (preferred && firstInReach(preferred, region)) || focusableElements(region).find(isInReach)
  return giveFocus(target, { preventScroll: false })
}

export function cycleRegionFocus(direction: 1 | -1): void {
  const from = document.activeElement
  const regions = FOCUS_REGIONS.flatMap(({ root, preferred }) => {
    const element = firstInReach(root)
    return element ? [{ element, preferred }] : []
  })
  const { length } = regions
  // The composer lies in the main region, and comes after it.
  const at = regions.findLastIndex(({ element }) => element.contains(from))
  const start = at === -1 && direction === -1 ? length : at
  for (let step = 1; step <= length; step++) {
    const { element, preferred } = regions[(start + direction * step + length) % length]!
    // A main region that has nothing but its composer would keep the focus there for ever.
    if (enter(element, preferred) && document.activeElement !== from) return
  }
}

/** Where one writes, or else what the window is about. */
export function focusComposerOrMain(): void {
  if (giveFocus(firstInReach(COMPOSER_FIELD))) return
  const main = mainRegion()
  if (main) enter(main, READING)
}

/** A ref for what may go away while it has the focus: then one writes on. */
export const handsFocusOn = (element: HTMLElement | null) => () => {
  if (!element?.contains(document.activeElement)) return
  // It is still on the page now; whether it is leaving shows once this drawing is done.
  queueMicrotask(() => !element.isConnected && !focusedElement() && focusComposerOrMain())
}

/** The same for what leads back to something else in the region around it. */
export const handsFocusTo = (region: string, target: string) => (element: HTMLElement | null) => {
  const around = element?.closest(region)
  return () => {
    if (!element?.contains(document.activeElement)) return
    queueMicrotask(() => {
      if (!element.isConnected && !focusedElement()) giveFocus(around?.querySelector<HTMLElement>(target))
    })
  }
}

const PLACE_TITLE = '[data-place] h1, [data-routines-title], [data-customize] [data-customize-title]'

/** After a drawer has closed, unless the focus has found a place by itself. */
export function restoreRegionFocus(side: 'left' | 'right', remembered: HTMLElement | null, fallback: string): void {
  if (focusedElement()) return
  const title = side === 'left' ? firstInReach(PLACE_TITLE) : null
  giveFocus(title ?? (isInReach(remembered) ? remembered : firstInReach(fallback)))
}
