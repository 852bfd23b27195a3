/** Notices when a page answers nothing any more, and when it does again. */
import { type Clock, onTheBeat } from '#core/clock.ts'
import { createSignal, type Listen } from '#core/signal.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'

/** Between two questions, and how long an answer may take before the page counts as hung. */
const rest = 4_000
const patience = 5_000

export interface Health {
  readonly onHung: Listen
  readonly onAnswering: Listen
  /** Somebody looks at it with the developer tools, where it may stand still on purpose. */
  ignore(): void
}

export function watchHealth(session: Session, root: Session, clock: Clock, crashed: () => boolean): Health {
  const hung = createSignal()
  const answering = createSignal()
  let silent = false
  let ignored = false

  function ask() {
    if (session.ended || ignored) return
    let answered = false
    const limit = clock.after(patience, async () => {
      // A computer that slept or is busy answers nobody. Only a page that stays silent when the browser speaks is hung.
      await root.send('Browser.getVersion').catch(() => {})
      clock.after(500, () => {
        if (answered || session.ended || ignored || crashed()) return
        silent = true
        hung.tell()
      })
    })
    const done = () => {
      answered = true
      limit()
      if (silent && !session.ended) answering.tell()
      silent = false
      clock.after(onTheBeat(clock, rest), ask)
    }
    session.send('Runtime.evaluate', { expression: '0' }).then(done, done)
  }
  clock.after(onTheBeat(clock, rest), ask)
  return {
    onHung: hung.on,
    onAnswering: answering.on,
    ignore() {
      ignored = true
    },
  }
}
