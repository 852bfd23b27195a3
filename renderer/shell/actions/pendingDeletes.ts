/** A delete waits for as long as it can be taken back. It goes on when the list that asked for it has closed. */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { type Clock, pause, systemClock } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'
import { UNDO_TOAST_MS } from '#renderer/kit/toast/undoToast.ts'

interface Wait {
  stop: Off
  begin(): Promise<void>
}

const finishWithinMs = 2000

export function createPendingDeletes(clock: Clock) {
  const waits = new Map<string, Wait>()
  const pendingDeletes = createStore<ReadonlySet<string>>(() => new Set())
  const tell = () => pendingDeletes.setState(new Set(waits.keys()), true)

  function end(id: string, wait: Wait) {
    if (waits.get(id) === wait && waits.delete(id)) tell()
  }

  /** What it answers takes the delete back, and says whether that was in time. */
  function scheduleDelete(id: string, run: () => Promise<void>, delay = UNDO_TOAST_MS): () => boolean {
    waits.get(id)?.stop()
    let begun: Promise<void> | null = null
    const wait: Wait = {
      stop: clock.after(delay, () => void wait.begin()),
      begin() {
        wait.stop()
        const settle = () => end(id, wait)
        begun ??= run().then(settle, settle)
        return begun
      },
    }
    waits.set(id, wait)
    tell()
    return () => {
      if (begun || waits.get(id) !== wait) return false
      wait.stop()
      end(id, wait)
      return true
    }
  }

  /** Nobody deletes them once the page has ended: they can't be taken back any longer. */
  async function finishDeletes(): Promise<void> {
    const all = [...waits.values()].map(({ begin }) => begin())
    if (all.length > 0) await Promise.race([Promise.all(all), pause(clock, finishWithinMs)])
  }
  return { pendingDeletes, scheduleDelete, finishDeletes }
}

export const { pendingDeletes, scheduleDelete, finishDeletes } = createPendingDeletes(systemClock)

export const usePendingDeletes = (): ReadonlySet<string> => useStore(pendingDeletes)
