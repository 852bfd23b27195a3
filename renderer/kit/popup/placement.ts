/**
 * Keeps a popup beside its anchor while the page scrolls, grows and moves. It reads first and writes last, and writes
 * nothing when nothing has changed: most of the time one comparison of a text is all there is to do.
 */
import { composedAncestors } from '#renderer/kit/core/page/dom.ts'
import { registerCssProperties, setStyleTemporarily } from '#renderer/kit/core/page/styleSheets.ts'
import { afterFrame, afterTask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup, Placement, PopupAnchor } from '#renderer/kit/core/types.ts'
import { trackLayoutChanges, trackShadowRoot } from './layoutChanges.ts'
import {
  anchorRect,
  arrowOf,
  isElement,
  isPlaceless,
  isVirtual,
  layOut,
  type PlacementOptions,
  settingsOf,
  viewportRect,
} from './placementLayout.ts'

/** Keep their values to the popup: inherited, each change would restyle all that is in it. */
export const SIZE_PROPERTIES = ['--available-height', '--available-width'] as const

/** Frames without a change after which the work ends. */
const QUIET_FRAMES = 3
/** How long changes that seldom move anything are left alone after one that didn't. */
const REST_MS = 100
/** Catches what nothing has told of. */
const CHECK_MS = 500

// Writing --------------------------------------------------------------------------------------------------------------

type Values = Record<string, string | null>

/** Writes only what differs from what it wrote before. */
function createWriter(el: HTMLElement) {
  // Remembers what was written, not what the element holds: a change made by others goes unnoticed
  // until reset.
  let written: Values = {}
  const changed = (name: string, value: string | null) => {
    if (written[name] === value) return false
    written[name] = value
    return true
  }
  return {
    styles(values: Values) {
      for (const name in values) if (changed(name, values[name]!)) el.style.setProperty(name, values[name]!)
    },
    attributes(values: Values) {
      for (const name in values) {
        const value = values[name]!
        // The prefix keeps an attribute apart from a style of the same name, as both share one
        // record.
        if (!changed(`@${name}`, value)) continue
        if (value === null) el.removeAttribute(name)
        else el.setAttribute(name, value)
      }
    },
    reset() {
      written = {}
    },
  }
}

type Writer = ReturnType<typeof createWriter>

type OrGetter<Value> = Value | (() => Value)

const read = <Value>(value: OrGetter<Value>) => (typeof value === 'function' ? (value as () => Value)() : value)

/**
 * Places the popup before it returns, then looks again frame by frame until nothing changes. The
 * result is itself the function that stops everything, with place and follow attached.
 */
export function PopupPlacement(
  anchor: OrGetter<PopupAnchor | null>,
  el: HTMLElement,
  options: OrGetter<PlacementOptions>,
): Placement {
  const writer = createWriter(el)
  let arrowWriter: { arrow: HTMLElement; writer: Writer } | null = null
  let geometry = ''
  // Once true, it stays true: an anchor that has lost its place can then no longer move the popup.
  let placed = false
  let settled = false
  let stopped = false
  let lastAnchor: PopupAnchor | null = null
  let stopRoots: Cleanup[] = []

  /** Answers whether anything has changed. */
  function compute(): boolean {
    if (stopped) return false
    // Read once per run, so that settings and arrow come from the same options.
    const given = read(options)
    const settings = settingsOf(given)
    const arrow = arrowOf(given)
    const now = read(anchor)
    if (!now) return false
    const rect = anchorRect(now)
    if (placed && isPlaceless(now, rect)) return false
    if (now !== lastAnchor) {
      lastAnchor = now
      followRoots(now)
    }

    // Transitions are off for the first layout and the one after place. Geometry is empty in both
    // cases, so the early return below can't be taken with the transition still off.
    const restoreTransition = settled ? undefined : setStyleTemporarily(el, 'transition', 'none')
    const viewport = viewportRect(el.ownerDocument)
    // Holds what a new layout is judged by; an input missing here could change without effect. The
    // offset sizes ignore transforms, so a popup that is growing doesn't look changed.
    const seen = [
      ...[rect.x, rect.y, rect.width, rect.height, el.offsetWidth, el.offsetHeight],
      ...[viewport.x, viewport.y, viewport.width, viewport.height, arrow?.offsetWidth, arrow?.offsetHeight],
      ...Object.values(settings),
    ].join()
    // The arrow is compared by identity, since another one of the same size gives the same text
    // but has no styles yet.
    if (seen === geometry && arrow === (arrowWriter?.arrow ?? null)) return false
    const { styles, attributes, arrowStyles, arrowAttributes } = layOut(el, rect, viewport, settings, arrow)
    geometry = seen
    writer.styles(styles)
    writer.attributes(attributes)
    // Each arrow gets a writer with an empty memory, so nothing is skipped because an earlier
    // arrow had it.
    if (arrow !== arrowWriter?.arrow) arrowWriter = arrow && { arrow, writer: createWriter(arrow) }
    arrowWriter?.writer.styles(arrowStyles)
    arrowWriter?.writer.attributes({ ...attributes, ...arrowAttributes })
    if (restoreTransition) {
      // The place is taken before transitions run again: nothing flies in from the corner.
      getComputedStyle(el).getPropertyValue('left')
      restoreTransition()
    }
    placed = settled = true
    return true
  }

  function followRoots(now: PopupAnchor) {
    for (const stop of stopRoots) stop()
    // An anchor may lie in nested shadow trees, and each of them can scroll. Many ancestors share
    // a root, hence the set below; the document's own root is left out.
    const roots = isElement(now) ? [...composedAncestors(now)].map((node) => node.getRootNode()) : []
    stopRoots = [...new Set(roots)].filter((root) => root instanceof ShadowRoot).map(trackShadowRoot)
  }

  // When to look ---------------------------------------------------------------------------------------------------------

  let quiet = 0
  let moved = false
  let stopFrame: Cleanup | undefined
  let stopRest: Cleanup | undefined
  let missed = false

  const nextFrame = () => {
    // At most one frame is pending. It is cleared before compute runs, so that the callback can
    // ask for the next one.
    stopFrame ??= afterFrame(() => {
      stopFrame = undefined
      const changed = compute()
      moved ||= changed
      quiet = changed ? 0 : quiet + 1
      // A change starts the count of quiet frames anew. A virtual anchor keeps the loop going
      // until stop, as nothing tells of its moves.
      if (quiet < QUIET_FRAMES || (lastAnchor && isVirtual(lastAnchor))) nextFrame()
      else if (!moved) rest()
    })
  }

  // A likely change earns three quiet frames. An unlikely one relies on a pending frame, is noted
  // during a rest, or else gets a single look: the count starts at 2, and one unchanged frame
  // makes it 3.
  function wake(likely: boolean) {
    if (stopped) return
    if (likely) {
      quiet = 0
    } else {
      if (stopFrame) return
      if (stopRest) {
        missed = true
        return
      }
      quiet = QUIET_FRAMES - 1
    }
    moved = false
    nextFrame()
  }

  function rest() {
    // Begins only after a look that found nothing moved. However many changes were missed
    // meanwhile, one look follows, so a steady stream costs about one per rest.
    stopRest ??= afterTask(() => {
      stopRest = undefined
      if (!missed) return
      missed = false
      wake(false)
    }, REST_MS)
  }

  registerCssProperties(SIZE_PROPERTIES)
  Object.assign(el.style, { position: 'fixed', inset: 'auto', margin: '0' })
  // Goes through the writer, so that a final place of 0px is known to be there already.
  writer.styles({ left: '0px', top: '0px' })
  compute()
  wake(true)
  const stopTracking = trackLayoutChanges(wake, el)
  const check = setInterval(() => {
    // While frames are running they do the looking, so the check stays out of their way.
    if (!stopFrame && compute()) wake(true)
  }, CHECK_MS)

  const askedFor = () => Object.values(settingsOf(read(options))).join()
  let asked = askedFor()

  const stop = () => {
    if (stopped) return
    stopped = true
    clearInterval(check)
    stopFrame?.()
    stopRest?.()
    stopTracking()
    for (const stopRoot of stopRoots) stopRoot()
  }
  return Object.assign(stop, {
    place() {
      // Forgets geometry, transitions and written values together, so that everything is laid out
      // and written afresh even if no input has changed.
      geometry = ''
      settled = false
      writer.reset()
      arrowWriter = null
      compute()
      wake(true)
    },
    follow() {
      const now = askedFor()
      // Cheap enough to call often: without new settings or another arrow it does nothing. It
      // doesn't compare anchors.
      if (now === asked && arrowOf(read(options)) === (arrowWriter?.arrow ?? null)) return
      asked = now
      compute()
      wake(true)
    },
  })
}
