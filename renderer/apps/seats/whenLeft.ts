import type { Off } from '#core/signal.ts'

/** Runs it as soon as nobody works in the frame of that name. What it answers gives that up. */
export function whenLeft(frame: string | null, run: () => void): Off {
  const waiting = new AbortController()
  function look() {
    const { activeElement: focused } = document
    if (waiting.signal.aborted || (focused instanceof HTMLIFrameElement && focused.name === frame)) return
    waiting.abort()
    run()
  }
  // Where the focus goes shows only afterwards.
  addEventListener('focus', () => setTimeout(look), { signal: waiting.signal, capture: true })
  look()
  return () => waiting.abort()
}
