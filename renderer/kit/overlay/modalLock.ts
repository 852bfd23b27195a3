/** What a modal popup does to the page behind it: nothing there can be used, and nothing scrolls. */
import { afterFrameThenTask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup, PopupLayer } from '#renderer/kit/core/types.ts'
import { type InertHandle, inertOutside } from './inertness.ts'
import { activeLayers } from './layers.ts'
import { lockPageScroll } from './scrollLock.ts'

const elementsOfLayers = new WeakMap<PopupLayer, readonly HTMLElement[]>()

/** Notes what belongs to a layer, and keeps it usable beneath the locks of those that are open already. */
export function keepAboveLocks(layer: PopupLayer, elements: readonly HTMLElement[]): Cleanup {
  elementsOfLayers.set(layer, elements)
  const releases = activeLayers().flatMap((other) =>
    other === layer || !other.keep ? [] : elements.map((el) => other.keep!(el)),
  )
  return () => {
    for (const release of releases) release()
  }
}

export interface ModalLock {
  take(): void
  /** Behind the next frame: the popup is on the screen first. */
  takeSoon(taken: () => void): void
  /** The page can be used again, and the focus can go there; it still doesn't scroll. */
  releaseInert(): void
  release(): void
}

export function createModalLock(layer: PopupLayer, own: () => Iterable<HTMLElement>): ModalLock {
  let inert: InertHandle | undefined
  let thaw: Cleanup | undefined
  let cancel: Cleanup | undefined

  function take() {
    cancel?.()
    if (inert) return
    // What opened in the meantime lies above, whoever opened it.
    const above = activeLayers().filter(({ order }) => order > layer.order)
    thaw ??= lockPageScroll(layer.el.ownerDocument, layer.el)
    inert = inertOutside([...own(), ...above.flatMap((other) => elementsOfLayers.get(other) ?? [])])
    layer.keep = inert.keep
  }

  function releaseInert() {
    cancel?.()
    inert?.()
    inert = undefined
    layer.keep = undefined
  }

  return {
    take,
    takeSoon(taken) {
      cancel = afterFrameThenTask(() => {
        if (!layer.active()) return
        take()
        taken()
      })
    },
    releaseInert,
    release() {
      releaseInert()
      thaw?.()
      thaw = undefined
    },
  }
}
