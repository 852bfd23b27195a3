/** Runs in the application's window, handed over as text: nothing here may reach outside its function. */

export interface Watched {
  /** Milliseconds from each frame to the next. */
  frames: number[]
  /** From a key to its picture. The browser tells only of those that took 16 ms or more. */
  slowKeys: number[]
  /** The cells in which anything changed. */
  changedCells: string[]
}

/** Answers the function that ends the watch. */
export function watchWindow(): () => Watched {
  const frames: number[] = []
  const slowKeys: number[] = []
  const changed = new Set<string>()

  let last = 0
  let frame = requestAnimationFrame(function count(now) {
    if (last) frames.push(now - last)
    last = now
    frame = requestAnimationFrame(count)
  })
  const keys = new PerformanceObserver((list) => {
    for (const { name, duration } of list.getEntries()) if (name === 'keydown') slowKeys.push(duration)
  })
  keys.observe({ type: 'event', durationThreshold: 16 } as PerformanceObserverInit)
  const changes = new MutationObserver((records) => {
    for (const { target } of records) {
      const cell = (target instanceof Element ? target : target.parentElement)?.closest<HTMLElement>('[data-cell-id]')
      // One that has left the page may still tidy up.
      if (cell?.isConnected) changed.add(cell.dataset['cellId']!)
    }
  })
  const everything = { subtree: true, childList: true, characterData: true, attributes: true }
  changes.observe(document.querySelector('[data-ocean-channel]')!, everything)

  return () => {
    cancelAnimationFrame(frame)
    keys.disconnect()
    changes.disconnect()
    return { frames, slowKeys, changedCells: [...changed] }
  }
}

/** Opens a conversation, and waits until it is on the screen: its entries are named after it. */
export async function switchTo(id: string): Promise<void> {
  location.hash = `#/c/${id}`
  const deadline = performance.now() + 60_000
  do {
    if (performance.now() > deadline) throw new Error(`The conversation ${id} doesn't show.`)
    await new Promise(requestAnimationFrame)
  } while (!document.querySelector(`[data-cell-id^="${id}_"]`))
}
