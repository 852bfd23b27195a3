/** A page that nobody needs rests: its window is minimised, so that nothing in it is drawn and its timers are slow. */
import type { Clock } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'

/** Somebody who leaves often comes back at once. */
const restAfter = 2_000

/** `all`: the pages of the same browser that are awake, by their window. A page can have opened another in its own. */
export function createAwake(root: Session, session: Session, clock: Clock, all: Map<number, number>) {
  const targetId = session.target!.targetId
  const found = root.send('Browser.getWindowForTarget', { targetId }).then(({ windowId }) => windowId)
  found.catch(() => {})
  let needed = 0
  let awake = true
  let forget: Off = () => {}
  rest()

  function rest() {
    forget()
    forget = clock.after(restAfter, async () => {
      const windowId = await found.catch(() => null)
      if (needed > 0 || windowId === null || all.get(windowId)) return
      awake = false
      root.tell('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } })
    })
  }

  return {
    /** Completes when the page is drawn again. */
    async wake(): Promise<void> {
      const windowId = await found.catch(() => null)
      if (windowId === null || session.ended) return
      if (!awake) {
        await root.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } }).catch(() => {})
      }
      awake = true
      // Two pages in one window hide each other.
      await session.send('Page.bringToFront').catch(() => {})
    },
    hold(): Off {
      needed++
      forget()
      let held = true
      const count = (by: number) =>
        found.then((windowId) => all.set(windowId, (all.get(windowId) ?? 0) + by)).catch(() => {})
      void count(1)
      return () => {
        if (!held) return
        held = false
        needed--
        void count(-1)
        if (needed === 0) rest()
      }
    },
  }
}
