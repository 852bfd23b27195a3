/**
 * A window begins with dozens of conversations, and reading one whole is the dearest thing that it asks of anybody. The
 * open one is read first, and nothing beside it; the others follow, two at a time.
 */
import type { Clock } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'

const atOnce = 2
/** Who gets no answer for so long doesn't keep the others waiting. */
const patienceMs = 5000

export interface Starts {
  /** Begins it when its turn has come. */
  add(id: string, start: () => Promise<void>): void
  remove(id: string): void
  /** In this order. What the person looks at doesn't wait, and the others wait for it, even if it is still to come. */
  order(ids: readonly string[], open: string | null): void
}

export function createStarts(clock: Clock): Starts {
  const waiting = new Map<string, () => Promise<void>>()
  const begun = new Set<string>()
  let places: ReadonlyMap<string, number> = new Map()
  let first: string | null = null
  let free = atOnce
  let endPatience: Off | null = null

  function begin(id: string, takes: number) {
    const start = waiting.get(id)
    if (!start) return
    waiting.delete(id)
    begun.add(id)
    free -= takes
    let cancel: Off = () => {}
    let isOver = false
    const end = () => {
      if (isOver) return
      isOver = true
      cancel()
      free += takes
      next()
    }
    cancel = clock.after(patienceMs, end)
    start().then(end, end)
  }

  function next() {
    if (first !== null) {
      begin(first, atOnce)
      if (!begun.has(first)) return waitForFirst()
    }
    endPatience?.()
    endPatience = null
    const place = (id: string) => places.get(id) ?? places.size
    while (free > 0 && waiting.size > 0)
      begin(
        [...waiting.keys()].reduce((a, b) => (place(b) < place(a) ? b : a)),
        1,
      )
  }

  function waitForFirst() {
    endPatience ??= clock.after(patienceMs, () => {
      first = null
      next()
    })
  }

  return {
    add: (id, start) => void waiting.set(id, start),
    remove(id) {
      waiting.delete(id)
      begun.delete(id)
    },
    order(ids, open) {
      first = open
      places = new Map([...new Set(ids)].map((id, place) => [id, place]))
      next()
    },
  }
}
