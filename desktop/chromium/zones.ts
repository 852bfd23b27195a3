import { type Clock, onTheBeat } from '#core/clock.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'

const lookEvery = 60_000

/** Pages keep the time zone in which their browser was started. Once the computer is in another one, they are told. */
export function createZones({ clock, zone }: { clock: Clock; zone(): string }) {
  const pages = new Set<Session>()
  const atStart = zone()
  let now = atStart
  let looks = false

  const tell = (page: Session) => page.tell('Emulation.setTimezoneOverride', { timezoneId: now === atStart ? '' : now })

  function look() {
    const before = now
    now = zone()
    if (now !== before) for (const page of pages) tell(page)
  }

  function goOn() {
    looks = pages.size > 0
    if (!looks) return
    look()
    clock.after(onTheBeat(clock, lookEvery), goOn)
  }

  return {
    /** Whoever has just arrived and comes back to a window sees its hours at once. */
    look,
    add(page: Session) {
      pages.add(page)
      page.onEnded(() => pages.delete(page))
      if (now !== atStart) tell(page)
      if (!looks) goOn()
    },
  }
}
