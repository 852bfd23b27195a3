/**
 * Gives the keyboard back to a composer after the view has changed. A request stays open for a while, since the composer
 * may not be there yet, or something may still ask for an answer first.
 */
import { type Clock, systemClock } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'
import { composerFocusBlocked } from '#renderer/foundation/kept/composer.ts'
import { personWaits, type StillWaits } from '#renderer/foundation/page/personWaits.ts'

const OPEN_MS = 5000
const RETRY_MS = 50

const isEditable = (element: Element) =>
  element.matches('input, textarea, select') || (element instanceof HTMLElement && element.isContentEditable)

export function createFocusReturn(clock: Clock) {
  /**
   * `forced`: the person has asked for this view, so the focus leaves whatever they pressed, for as long as they wait for
   * it. A fresh page asks softly.
   */
  let request: { at: number; forced: StillWaits | null } | null = { at: clock.elapsed(), forced: null }
  const claimers = new Set<() => void>()

  const closeFocusRequest = () => {
    request = null
  }

  /** False: it is worth another try. */
  function isSettled(field: HTMLTextAreaElement): boolean {
    const focused = document.activeElement
    if (!request || clock.elapsed() - request.at >= OPEN_MS || !field.isConnected || focused === field) return true
    if (field.disabled || !field.checkVisibility() || composerFocusBlocked()) return false

    const composer = focused?.closest('[data-composer]')
    if (focused && focused !== document.body && !composer && (!request.forced?.() || isEditable(focused))) return true
    if (composer && !composer.contains(field)) return false
    field.focus({ preventScroll: true })
    // For whoever measures the start: from here on, keys arrive.
    if (!request.forced) performance.mark('composer-takes-keys')
    return document.activeElement === field
  }

  /** Lets a field answer requests, the one that is open first. */
  function claimFocus(field: HTMLTextAreaElement): Off {
    let cancel: Off = () => {}
    function claim() {
      cancel()
      if (isSettled(field)) closeFocusRequest()
      else cancel = clock.after(RETRY_MS, claim)
    }
    claimers.add(claim)
    claim()
    return () => {
      claimers.delete(claim)
      cancel()
    }
  }

  return {
    claimFocus,
    closeFocusRequest,

    requestComposerFocus() {
      request = { at: clock.elapsed(), forced: personWaits() }
      requestAnimationFrame(() => {
        for (const claim of [...claimers]) claim()
      })
    },

    /** A field that holds the focus goes away: the next one takes over, unless something else is faster. */
    passFocusOn() {
      const isOpen = request !== null && clock.elapsed() - request.at < OPEN_MS
      request = { at: clock.elapsed(), forced: isOpen ? request!.forced : null }
    },
  }
}

/** That of this page. */
export const { claimFocus, closeFocusRequest, passFocusOn, requestComposerFocus } = createFocusReturn(systemClock)
