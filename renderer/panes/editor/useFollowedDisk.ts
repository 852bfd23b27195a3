import { useEffect } from 'react'
import { onTheBeat, systemClock } from '#core/clock.ts'
import type { OpenFile } from './openFile.ts'

const lookAgainMs = 4000

/** Reads the file, and goes on looking whether it is still the same for as long as somebody sees it. */
export function useFollowedDisk(file: OpenFile | null): void {
  useEffect(() => {
    if (!file) return
    const { state, draft, load, check } = file
    let cancel = () => {}
    let isOver = false
    let isBusy = false
    async function follow() {
      cancel()
      if (document.hidden || isBusy) return
      isBusy = true
      await (state.getState().disk === null ? load() : check())
      isBusy = false
      if (!isOver) cancel = systemClock.after(onTheBeat(systemClock, lookAgainMs), () => void follow())
    }
    void follow()
    // What was written is undone, or was saved in another window: only the disk knows what stands there now.
    const stop = draft.subscribe(({ value }, before) => {
      if (!value && before.value) void follow()
    })
    document.addEventListener('visibilitychange', follow)
    return () => {
      isOver = true
      cancel()
      stop()
      document.removeEventListener('visibilitychange', follow)
    }
  }, [file])
}
