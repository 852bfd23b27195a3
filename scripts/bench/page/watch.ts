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

/**
 * Waits for the next key or press, and answers how many milliseconds after it a picture shows what is looked for: an element
 * with these words in it.
 */
export function watchPicture({ selector, words = '' }: { selector: string; words?: string }) {
  const shown = new Promise<number>((done) => {
    const kinds = ['keydown', 'pointerdown']
    function begin(event: Event) {
      if (event instanceof KeyboardEvent && ['Control', 'Shift'].includes(event.key)) return
      for (const kind of kinds) removeEventListener(kind, begin, true)
      // What comes by it arrives when the frame has been drawn.
      const { port1, port2 } = new MessageChannel()
      const wait = () => requestAnimationFrame(() => port2.postMessage(null))
      port1.onmessage = () => {
        const isShown = [...document.querySelectorAll(selector)].some(
          (element) => element.checkVisibility() && element.textContent.includes(words),
        )
        if (isShown) done(performance.now() - event.timeStamp)
        else wait()
      }
      wait()
    }
    for (const kind of kinds) addEventListener(kind, begin, true)
  })
  // A promise alone would be waited for at once.
  return { shown }
}

/** When the next key is pressed. */
export function nextKey() {
  const once = { capture: true, once: true }
  return { at: new Promise<number>((done) => addEventListener('keydown', () => done(Date.now()), once)) }
}

/** When a picture first shows these words in such an element, and how old the page is then. */
export function firstPicture({ selector, words = '' }: { selector: string; words?: string }) {
  const began = performance.now()
  const seen = new Promise<{ at: number; age: number }>((done, failed) => {
    function look() {
      const isShown = [...document.querySelectorAll(selector)].some(({ textContent }) => textContent.includes(words))
      if (isShown) done({ at: Date.now(), age: performance.now() })
      else if (performance.now() - began > 30_000) failed(new Error(`${selector} ${words} doesn't show.`))
      else requestAnimationFrame(look)
    }
    look()
  })
  return { seen }
}

/** Scrolls down for five seconds, and answers the milliseconds from each frame to the next. */
export async function scrollThrough(selector: string): Promise<number[]> {
  const scroller = document.querySelector(selector)!
  scroller.scrollTop = 0
  const frames: number[] = []
  const began = performance.now()
  let last = await new Promise(requestAnimationFrame)
  while (last - began < 5_000) {
    scroller.scrollTop += 90
    const now = await new Promise(requestAnimationFrame)
    frames.push(now - last)
    last = now
  }
  if (scroller.scrollTop === 0) throw new Error('There is nothing to scroll.')
  return frames
}
