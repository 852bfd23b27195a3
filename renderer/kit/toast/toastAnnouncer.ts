/** Reads new toasts out. Those that come together are read together. */
import { announce, type AnnouncePriority } from '#renderer/kit/core/page/announce.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import type { ToastRecord } from './toaster.ts'

/** In ms: how long one more toast is waited for, and how long all of them at most. */
const GAP = 100
const LIMIT = 400

const priorities: AnnouncePriority[] = ['assertive', 'polite']

interface Spoken {
  text: string
  priority: AnnouncePriority
}

/** `read` answers what there is to say about a toast; nothing when it is gone. */
export function createToastAnnouncer(read: (id: string) => Spoken | undefined, doc: () => Document) {
  const announced = new Map<string, number>()
  const queue = new Set<string>()
  let first: number | undefined
  let stop: Cleanup | undefined

  function speak() {
    first = undefined
    const texts = [...queue].map(read).filter((spoken) => spoken?.text)
    queue.clear()
    for (const priority of priorities) {
      const ofPriority = texts.filter((spoken) => spoken!.priority === priority).map((spoken) => spoken!.text)
      announce(ofPriority.join('. '), { priority, doc: doc() })
    }
  }

  return {
    hear(visible: readonly ToastRecord[], all: readonly ToastRecord[]) {
      const ids = new Set(all.map(({ id }) => id))
      for (const id of announced.keys()) if (!ids.has(id)) announced.delete(id)
      const fresh = visible.filter(({ id, version }) => announced.get(id) !== version)
      if (!fresh.length) return
      for (const { id, version } of fresh) {
        announced.set(id, version)
        queue.add(id)
      }
      const now = performance.now()
      first ??= now
      stop?.()
      stop = afterTask(speak, Math.max(0, Math.min(GAP, first + LIMIT - now)))
    },
    destroy: () => stop?.(),
  }
}
