/** Makes everything outside a dialog unreachable for pointer, keyboard and screen reader. */
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { persistentElements } from './persistent.ts'
import { modalLocks } from './modalLocks.ts'

/** What speaks to screen readers must go on speaking. */
const LIVE_REGION_SELECTOR = '[aria-live]:not([aria-live="off"]),[role="status"],[role="alert"],[role="log"],output'

/** The value of the attribute where a lock has set it. A page that sets it meanwhile writes over that, and so keeps it. */
const BY_LOCK = 'inert'

const parentOf = (node: Node): Node | null => node.parentNode ?? (node instanceof ShadowRoot ? node.host : null)

export function makeOutsideInert(kept: Iterable<Element>): Cleanup {
  const given = [...kept]
  const doc = given[0]?.ownerDocument ?? document
  const all = new Set([...given, ...doc.querySelectorAll(LIVE_REGION_SELECTOR), ...persistentElements()])
  const outermost = [...all].filter((el) => ![...all].some((other) => other !== el && other.contains(el)))

  const spared = new Set<Node>()
  for (const el of outermost) for (let at: Node | null = el; at; at = parentOf(at)) spared.add(at)

  const counts = modalLocks().inert
  const locked: HTMLElement[] = []
  for (const el of outermost) {
    for (let at: Node | null = el; at && at !== doc.body; at = parentOf(at)) {
      for (const sibling of at.parentNode?.children ?? []) {
        if (spared.has(sibling) || !(sibling instanceof HTMLElement)) continue
        const count = counts.get(sibling) ?? 0
        if (!count && sibling.inert) continue
        if (!sibling.inert) sibling.setAttribute('inert', BY_LOCK)
        counts.set(sibling, count + 1)
        locked.push(sibling)
      }
    }
  }
  return () => {
    for (const el of locked.splice(0)) {
      const count = counts.get(el) ?? 0
      if (count > 1) counts.set(el, count - 1)
      else {
        counts.delete(el)
        if (el.getAttribute('inert') === BY_LOCK) el.inert = false
      }
    }
  }
}

export interface InertHandle {
  (): void
  /** Leaves one more element usable. */
  keep(el: Element): Cleanup
}

/** The same, for as long as the handle isn't called, with elements that come and go. */
export function inertOutside(kept: Iterable<Element>): InertHandle {
  const elements = [...kept]
  let release: Cleanup | null = makeOutsideInert(elements)

  /** The new lock comes before the old one goes, so that nothing is reachable in between. */
  const apply = () => {
    const before = release
    release = makeOutsideInert(elements)
    before?.()
  }

  const handle = () => {
    release?.()
    release = null
  }
  const keep = (el: Element) => {
    if (!release) return () => {}
    elements.push(el)
    apply()
    let there = true
    return () => {
      if (!there || !release) return
      there = false
      elements.splice(elements.lastIndexOf(el), 1)
      apply()
    }
  }
  return Object.assign(handle, { keep })
}
