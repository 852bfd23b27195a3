/**
 * Tells placed popups that something on the page may have moved. One set of listeners serves all of them, and only while
 * there are any.
 */
import { listen } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'

/** `likely`: what has happened moves things. Else it seldom does, and happens all the time while a reply streams. */
export type Wake = (likely: boolean) => void

const MOVING = ['scroll', 'load', 'transitionstart', 'animationstart']
/**
 * Every other type that is listened for counts as likely, so `focusin`, `resize` and `loadingdone`
 * do too.
 */
const SELDOM_MOVING = ['input', 'pointermove']

/**
 * Holds one wake for each element: tracking an element again replaces its earlier one.
 */
const placed = new Map<HTMLElement, Wake>()
let stopWatching: Cleanup | undefined

const isInside = (el: HTMLElement, target: EventTarget | null) => target instanceof Node && el.contains(target)

/**
 * What happens inside a popup doesn't wake that popup, though it wakes the others. A target that
 * is no node, such as the window, is inside none of them and wakes them all.
 */
function wakeOutside(target: EventTarget | null, likely: boolean) {
  for (const [el, wake] of placed) if (!isInside(el, target)) wake(likely)
}

const heard = (event: Event) => wakeOutside(event.target, !SELDOM_MOVING.includes(event.type))

/**
 * Wakes a popup at most once for a batch, and only if some change in it lies outside that popup.
 * Batches with nothing but `aria-activedescendant` wake nobody.
 */
function mutated(records: MutationRecord[]) {
  const relevant = records.filter(({ attributeName }) => attributeName !== 'aria-activedescendant')
  for (const [el, wake] of placed) if (relevant.some(({ target }) => !el.contains(target))) wake(false)
}

/**
 * Capturing is needed because `load`, and `scroll` on an element, don't bubble up to the root.
 */
function watch(root: Document | ShadowRoot, events: readonly string[]): Cleanup {
  const stops = events.map((type) => listen(root, type, heard, { capture: true, passive: true }))
  const observer = new MutationObserver(mutated)
  observer.observe(root, { subtree: true, childList: true, attributes: true, characterData: true })
  return () => {
    observer.disconnect()
    for (const stop of stops) stop()
  }
}

function watchPage(doc: Document): Cleanup {
  const passive = { capture: true, passive: true }
  const viewport = doc.defaultView?.visualViewport
  const stops = [
    watch(doc, [...MOVING, ...SELDOM_MOVING, 'focusin']),
    listen(doc.defaultView ?? window, 'resize', heard, passive),
    listen(doc.fonts, 'loadingdone', heard),
    ...(viewport ? ['resize', 'scroll'].map((type) => listen(viewport, type, heard, passive)) : []),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

export function trackLayoutChanges(wake: Wake, el: HTMLElement): Cleanup {
  placed.set(el, wake)
  // Only the first popup sets up the page's listeners; later ones find them running.
  stopWatching ??= watchPage(el.ownerDocument)
  const sizes = new ResizeObserver(() => wake(true))
  sizes.observe(el)
  return () => {
    sizes.disconnect()
    // If the element has been tracked again meanwhile, the entry belongs to the newer caller and
    // has to stay.
    if (placed.get(el) === wake) placed.delete(el)
    if (placed.size) return
    stopWatching?.()
    // Without this reset `??=` would not start the listeners again for the next popup.
    stopWatching = undefined
  }
}

// Shadow trees keep their events and changes to themselves --------------------------------------------------------------

const roots = new Map<ShadowRoot, { leases: number; stop: Cleanup }>()

export function trackShadowRoot(root: ShadowRoot): Cleanup {
  let entry = roots.get(root)
  // The listeners are shared by all who track this root. With two leases the first cleanup goes
  // from 2 to 1 and keeps them, and the second reaches 0 and stops them. So each cleanup must run
  // just once.
  if (!entry) roots.set(root, (entry = { leases: 0, stop: watch(root, MOVING) }))
  entry.leases++
  return () => {
    if (--entry.leases) return
    roots.delete(root)
    entry.stop()
  }
}
