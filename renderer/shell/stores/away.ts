/** When the person wasn't looking: what happened then is news to them. */
import type { Off } from '#core/signal.ts'
import { readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import { AWAY_MIN_MS, windowAttentive } from '#renderer/foundation/state/vuzez/attention.ts'
import { listen } from '#renderer/kit/core/page/dom.ts'

export const AWAY_INTERVALS = 64

export function createAwayTimes() {
  /** The last one has no end while they are still away. */
  const intervals: { start: number; end?: number }[] = []
  return {
    note(attentive: boolean, now: number) {
      const last = intervals.at(-1)
      const isAway = last !== undefined && last.end === undefined
      if (attentive && isAway) {
        if (now - last.start < AWAY_MIN_MS) intervals.pop()
        else last.end = now
      } else if (!attentive && !isAway && intervals.push({ start: now }) > AWAY_INTERVALS) intervals.shift()
    },
    wasAwayAt(isoTime: string | null | undefined): boolean {
      const time = Date.parse(isoTime ?? '')
      return intervals.some(({ start, end = Number.POSITIVE_INFINITY }) => start <= time && time <= end)
    },
  }
}

const times = createAwayTimes()

export const { wasAwayAt } = times

/** From the start of a main window on. The time in which no window was open counts too. */
export function followAwayTimes(): Off {
  const closedAt = Number(readPref('window-closed-at'))
  writePref('window-closed-at', null)
  if (closedAt > 0) {
    times.note(false, closedAt)
    times.note(true, Date.now())
  }
  const look = () => times.note(windowAttentive(), Date.now())
  look()
  const ends = [
    listen(window, 'focus', look),
    listen(window, 'blur', look),
    listen(document, 'visibilitychange', look),
    listen(window, 'pagehide', () => writePref('window-closed-at', String(Date.now()))),
  ]
  return () => {
    for (const end of ends) end()
  }
}
