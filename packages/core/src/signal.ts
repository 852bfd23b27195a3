/** Stops listening. Calling it twice does nothing. */
export type Off = () => void

/** A thing one can listen to: `window.onClosed(() => …)` answers the function that ends it. */
export type Listen<Event extends unknown[] = []> = (listener: (...event: Event) => void) => Off

export interface Signal<Event extends unknown[] = []> {
  readonly on: Listen<Event>
  tell(...event: Event): void
  readonly listeners: number
}

/**
 * A list of listeners, told in the order in which they came. One that throws doesn't keep the others from hearing;
 * its error goes to `failed`.
 */
export function createSignal<Event extends unknown[] = []>(failed: (error: unknown) => void = rethrowLater) {
  const listeners = new Set<{ hear: (...event: Event) => void }>()
  const signal: Signal<Event> = {
    on(hear) {
      const entry = { hear }
      listeners.add(entry)
      return () => void listeners.delete(entry)
    },
    tell(...event) {
      for (const entry of [...listeners]) {
        if (!listeners.has(entry)) continue
        try {
          entry.hear(...event)
        } catch (error) {
          failed(error)
        }
      }
    },
    get listeners() {
      return listeners.size
    },
  }
  return signal
}

/** Leaves the error to whoever watches for unhandled ones, once the others have heard. */
function rethrowLater(error: unknown) {
  void Promise.reject(error)
}

/** Something that is about to happen and that a listener may refuse. */
export interface Refusable {
  refuse(): void
  readonly refused: boolean
}

export function createRefusable(): Refusable {
  let refused = false
  return {
    refuse: () => {
      refused = true
    },
    get refused() {
      return refused
    },
  }
}
