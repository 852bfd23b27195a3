/** A delete waits for as long as it can be taken back. It goes on when the list that asked for it has closed. */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { type Clock, systemClock } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'
import { UNDO_TOAST_MS } from '#renderer/kit/toast/undoToast.ts'

export function createPendingDeletes(clock: Clock) {
  /** What ends each one's wait; null once it is being deleted. */
  const waits = new Map<string, Off | null>()
  const pendingDeletes = createStore<ReadonlySet<string>>(() => new Set())
  const tell = () => pendingDeletes.setState(new Set(waits.keys()), true)

  /** What it answers takes the delete back, and says whether that was in time. */
  function scheduleDelete(id: string, run: () => Promise<void>, delay = UNDO_TOAST_MS): () => boolean {
    waits.get(id)?.()
    const stop = clock.after(delay, () => {
      waits.set(id, null)
      const settle = () => {
        if (waits.get(id) === null && waits.delete(id)) tell()
      }
      run().then(settle, settle)
    })
    waits.set(id, stop)
    tell()
    return () => {
      if (waits.get(id) !== stop) return false
      stop()
      waits.delete(id)
      tell()
      return true
    }
  }
  return { pendingDeletes, scheduleDelete }
}

export const { pendingDeletes, scheduleDelete } = createPendingDeletes(systemClock)

export const usePendingDeletes = (): ReadonlySet<string> => useStore(pendingDeletes)
