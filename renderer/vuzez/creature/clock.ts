/** One clock for all creatures of a page. It ticks only while one of them moves where it can be seen. */
import type { Off } from '#core/signal.ts'
import { DesignTokens } from '#renderer/kit/styled/designTokens.ts'

export interface Drawn {
  /** Answers whether there is more to come. */
  draw(now: number): boolean
  /** The colours of the page have changed. */
  restyle(): void
}

interface Seat extends Drawn {
  isSeen: boolean
  /** Has something new to show. */
  isDue: boolean
}

/**
 * Milliseconds from one picture to the next; a cap of 15 a second would make it about 67.
 */
const pace = 1000 / DesignTokens.motion.loop_fps_cap

function createClock() {
  const seats = new Map<Element, Seat>()
  let timer = 0
  let frame = 0
  let last = 0

  // A seat out of sight stays due, so it is drawn as soon as it can be seen again.
  const canDraw = ({ isDue, isSeen }: Seat) => isDue && isSeen && !document.hidden
  const isNeeded = () => [...seats.values()].some(canDraw)

  // Draws at once, whatever the pace. A seat whose draw answers false is left alone until
  // something makes it due again.
  function drawAll() {
    const now = performance.now()
    for (const seat of seats.values()) if (canDraw(seat)) seat.isDue = seat.draw(now)
    plan()
  }

  function plan() {
    // At most one timeout or frame is pending for all seats together, and none while no seat can
    // draw.
    if (timer || frame || !isNeeded()) return
    // The timeout keeps the pace and the frame then meets the screen's refresh. If the last
    // planned picture was 20 ms ago and the pace is 67, it waits 47.
    timer = window.setTimeout(
      () => {
        timer = 0
        frame = requestAnimationFrame(() => {
          frame = 0
          last = performance.now()
          drawAll()
        })
      },
      Math.max(0, pace - (performance.now() - last)),
    )
  }

  function stop() {
    clearTimeout(timer)
    cancelAnimationFrame(frame)
    // Both handles must go back to 0, or plan() would take them for pending and never start again.
    timer = frame = last = 0
  }

  function redrawAll() {
    for (const seat of seats.values()) seat.isDue = true
    drawAll()
  }

  // The observer answers later, not during observe(), so a creature may have left by then and have
  // no seat.
  const sight = new IntersectionObserver((entries) => {
    for (const { target, isIntersecting } of entries) {
      const seat = seats.get(target)
      if (seat) seat.isSeen = isIntersecting
    }
    drawAll()
  })

  new MutationObserver(() => {
    // All creatures drop their old colours before the first of them is drawn again.
    for (const seat of seats.values()) seat.restyle()
    redrawAll()
  }).observe(document.documentElement, { attributeFilter: ['data-theme'] })

  document.addEventListener('visibilitychange', () => (document.hidden ? stop() : drawAll()))

  // The query matches only the present pixel ratio, so it changes once that ratio is left. Each
  // change therefore needs a new query for the new ratio, and the old listener goes after one
  // call.
  function followPixels() {
    const sharpness = matchMedia(`(resolution: ${devicePixelRatio}dppx)`)
    const onChange = () => {
      followPixels()
      redrawAll()
    }
    sharpness.addEventListener('change', onChange, { once: true })
  }
  followPixels()

  return {
    join(canvas: Element, drawn: Drawn): Off {
      // Taken as seen until the observer says otherwise, so the first picture needn't wait for it.
      // Joining alone draws nothing; wake() does.
      seats.set(canvas, { ...drawn, isSeen: true, isDue: true })
      sight.observe(canvas)
      return () => {
        seats.delete(canvas)
        sight.unobserve(canvas)
        if (!isNeeded()) stop()
      }
    },
    /** Draws it now, if it can be seen. */
    wake(canvas: Element) {
      const seat = seats.get(canvas)
      if (!seat) return
      // Due even if hidden now, so that the change isn't lost.
      seat.isDue = true
      if (canDraw(seat)) seat.isDue = seat.draw(performance.now())
      plan()
    },
  }
}

let clock: ReturnType<typeof createClock> | null = null

/**
 * Made on first use, so importing this module touches neither the document nor its observers.
 */
export const creatureClock = () => (clock ??= createClock())
