/** What opens below its heading: the size that it grows to, and the focus, which never stays in what has closed. */
import { startEnterTransition, startExitTransition } from '#renderer/kit/core/focus/transitions.ts'
import { focusQuietly } from '#renderer/kit/core/focus/modality.ts'
import { activeElementDeep, containsComposed } from '#renderer/kit/core/page/dom.ts'
import { onPartProps } from '#renderer/kit/core/parts/registry.ts'
import type { Cleanup, PartRecord } from '#renderer/kit/core/types.ts'
import { clickFromKeyboard, elementKind } from '#renderer/kit/popup/buttonLike.ts'
import { bindFindablePresence } from './findable.ts'

/** `mount`: was open from the start. `instant`: somebody is led into it, and waits for nothing. */
export type OpeningKind = 'mount' | 'instant' | 'animate'

export const openingKind = (reason: string | undefined): OpeningKind =>
  reason === undefined ? 'mount' : reason === 'find-in-page' ? 'instant' : 'animate'

const MEMORY_MS = 100

/** Carries the reason of a change to whoever sees the change, also by way of a page that controls it. */
export function createReasonMemory(fallback = 'imperative') {
  let kept = fallback
  let at = Number.NEGATIVE_INFINITY
  return {
    set(reason: string) {
      kept = reason
      at = performance.now()
    },
    take(): string {
      const reason = performance.now() - at < MEMORY_MS ? kept : fallback
      kept = fallback
      return reason
    },
  }
}

export interface DisclosureHooks {
  size(el: HTMLElement, height: string, width?: string): void
  isOpen(): boolean
  /** Closed, but still to be seen. */
  isExiting(): boolean
  isFindable(): boolean
  opening(): OpeningKind
  reveal(event: Event): void
  trigger(): HTMLElement | null
  subscribe(listener: () => void): Cleanup
  settled(open: boolean): void
  exited(): void
}

/** Hears of the state, and of the part's own props. */
export function subscribeStoreAndProps(part: PartRecord, listener: () => void): Cleanup {
  const stops = [part.store.subscribe(listener), onPartProps(part, listener)]
  return () => {
    for (const stop of stops) stop()
  }
}

export function bindDisclosurePanel(el: HTMLElement, hooks: DisclosureHooks): Cleanup {
  const { size, isOpen, isExiting, isFindable: findable, opening, reveal, trigger, settled, exited } = hooks
  let transition: Cleanup | undefined
  const presence = bindFindablePresence(el, { shown: () => isOpen() || isExiting(), findable, reveal })

  function open() {
    transition?.()
    transition = undefined
    const kind = opening()
    if (kind !== 'animate') {
      for (const animation of el.getAnimations()) animation.finish()
      size(el, 'auto')
      if (kind === 'instant') settled(true)
      return
    }
    el.removeAttribute('data-closed')
    el.setAttribute('data-open', '')
    transition = startEnterTransition(el, () => {
      size(el, 'auto')
      settled(true)
    })
    size(el, `${el.scrollHeight}px`, `${el.scrollWidth}px`)
  }

  function close() {
    transition?.()
    transition = undefined
    const button = containsComposed(el, activeElementDeep(el.ownerDocument)) ? trigger() : null
    if (button) focusQuietly(button)
    if (!isExiting()) {
      size(el, '0px')
      settled(false)
      return
    }
    el.removeAttribute('data-open')
    el.setAttribute('data-closed', '')
    const { height, width } = getComputedStyle(el)
    size(el, height, width)
    el.getBoundingClientRect()
    transition = startExitTransition(el, () => {
      size(el, '0px')
      exited()
      settled(false)
    })
  }

  let last = isOpen()
  if (last) open()
  else size(el, '0px')
  const stop = hooks.subscribe(() => {
    presence.check()
    if (isOpen() === last) return
    last = !last
    if (last) open()
    else close()
  })
  return () => {
    presence()
    stop()
    transition?.()
  }
}

// The trigger ------------------------------------------------------------------------------------------------------------

/** Any element may be one. */
export function makeButtonLike(el: HTMLElement): void {
  const kind = elementKind(el)
  if (kind === 'button') return
  if (!el.hasAttribute('role')) el.setAttribute('role', 'button')
  if (kind !== 'link' && !el.hasAttribute('tabindex')) el.setAttribute('tabindex', '0')
}

export function activateOnKey(event: KeyboardEvent, el: HTMLElement): void {
  const kind = elementKind(el)
  if (event.target !== el || kind === 'button' || (event.key !== 'Enter' && event.key !== ' ')) return
  // Enter follows a link by itself.
  if (kind === 'link' && (event.key === 'Enter' || el.getAttribute('role') !== 'button')) return
  event.preventDefault()
  if (!event.repeat) clickFromKeyboard(event, el)
}

/** Safari doesn't focus a button that is clicked, and the keyboard goes on from there. */
export function focusWithoutScroll(el: HTMLElement): void {
  if (activeElementDeep(el.ownerDocument) !== el) focusQuietly(el)
}
