/**
 * A reply comes in pieces, more of them than a screen can show. Each is in the state at once; those who draw it hear of
 * them once for each picture of the screen, and once a second while nobody can see it. Everything else is told at once.
 */
import type { Off } from '#core/signal.ts'
import type { ThreadState, ThreadStore } from '#renderer/foundation/thread/types.ts'

const hiddenMs = 1000

/** These change with every event and are drawn by nobody. */
const unseen = new Set<keyof ThreadState>(['entries', 'engineSeq', 'envelopeCursor'])

/** Nothing is different but that what was being written has grown. */
export function isOnlyText(state: ThreadState, previous: ThreadState): boolean {
  for (const field in state) {
    const name = field as keyof ThreadState
    if (!unseen.has(name) && state[name] !== previous[name]) return false
  }
  return state.entries.outline === previous.entries.outline
}

interface Pace {
  listeners: Set<() => void>
  off: Off
}

const paces = new WeakMap<ThreadStore, Pace>()

/** Everybody who follows a conversation here hears of it at the same moment, so that it is drawn in one go. */
export function followThread(store: ThreadStore, listener: () => void): Off {
  let pace = paces.get(store)
  if (!pace) paces.set(store, (pace = begin(store)))
  const { listeners, off } = pace
  const own = () => listener()
  listeners.add(own)
  return () => {
    if (!listeners.delete(own) || listeners.size > 0) return
    off()
    paces.delete(store)
  }
}

function begin(store: ThreadStore): Pace {
  const listeners = new Set<() => void>()
  let cancel: Off | null = null
  const tell = () => {
    cancel?.()
    cancel = null
    for (const listener of [...listeners]) listener()
  }
  const off = store.subscribe((state, previous) => {
    if (!isOnlyText(state, previous)) tell()
    else cancel ??= nextPicture(tell)
  })
  return {
    listeners,
    off() {
      off()
      cancel?.()
    },
  }
}

/** A page that nobody sees gets no pictures. */
function nextPicture(run: () => void): Off {
  const frame = requestAnimationFrame(run)
  const timer = setTimeout(run, hiddenMs)
  return () => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
  }
}
