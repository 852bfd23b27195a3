/** The four moments at which the kit puts things off: later in this task, the next task, the next frame, at leisure. */
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { HAS_DOM } from './dom.ts'

export function inMicrotask(run: () => void): Cleanup {
  let on = true
  queueMicrotask(() => on && run())
  return () => {
    on = false
  }
}

export function afterTask(run: () => void, wait = 0): Cleanup {
  const timer = setTimeout(run, wait)
  return () => clearTimeout(timer)
}

export function afterFrame(run: () => void): Cleanup {
  const frame = requestAnimationFrame(run)
  return () => cancelAnimationFrame(frame)
}

/** In the task behind the next frame: what was drawn in that frame is on its way to the screen. */
export function afterFrameThenTask(run: () => void): Cleanup {
  let cancel = afterFrame(() => {
    cancel = afterTask(run)
  })
  return () => cancel()
}

let waiting: (() => void)[] | null = null

/** What the first picture doesn't need. Runs at once while nothing is painted yet, else when the page has time. */
export function afterFirstPaint(run: () => void): void {
  if (!HAS_DOM) return
  if (!performance.getEntriesByType('paint').length) {
    run()
    return
  }
  if (waiting) {
    waiting.push(run)
    return
  }
  waiting = [run]
  const runAll = () => {
    const batch = waiting ?? []
    waiting = null
    for (const each of batch) each()
  }
  whenIdle(runAll)
}

export function whenIdle(run: () => void): void {
  if ('requestIdleCallback' in window) requestIdleCallback(run)
  else setTimeout(run)
}
