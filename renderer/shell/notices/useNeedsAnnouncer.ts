/** Says aloud what conversations begin to wait for, except what the person is looking at. */
import { use, useEffect, useRef } from 'react'
import { systemClock } from '#core/clock.ts'
import { needRowKey, needsCaption, type VuzezNeedRow } from '#renderer/foundation/persona/look.ts'
import { AppContext, useVuzezStatus } from '#renderer/foundation/state/contexts.ts'
import { translatePlural } from '#renderer/foundation/texts/texts.ts'
import { announce } from '#renderer/kit/core/page/announce.ts'

/** Needs that come together are said together, and there is a pause between two announcements. */
const gatherMs = 400
const pauseMs = 1500

export function useNeedsAnnouncer(): void {
  const app = use(AppContext)!
  const said = useRef<ReadonlySet<string>>(new Set())
  const last = useRef(Number.NEGATIVE_INFINITY)
  // The rest of the status changes all the time while somebody works.
  const now = useVuzezStatus(({ state, needs, heldNeeds, viewedNeed }) =>
    JSON.stringify([state === 'needs_you', needs.map(needRowKey), heldNeeds, viewedNeed]),
  )

  useEffect(() => {
    const [isAsking, asking, held, viewed]: [boolean, string[], string[], string | null] = JSON.parse(now)
    said.current = new Set([...held.filter((key) => said.current.has(key)), ...(viewed ? [viewed] : [])])
    const isFresh = (key: string) => !said.current.has(key)
    if (!isAsking || !asking.some(isFresh)) return
    return systemClock.after(Math.max(gatherMs, last.current + pauseMs - performance.now()), () => {
      // Whoever is elsewhere gets a notice.
      if (!document.hasFocus()) return
      const fresh = app.getState().vuzez.needs.filter((need) => isFresh(needRowKey(need)))
      said.current = new Set([...said.current, ...fresh.map(needRowKey)])
      last.current = performance.now()
      announce(captionOf(fresh))
    })
  }, [now, app])
}

function captionOf([first, ...more]: readonly VuzezNeedRow[]): string {
  if (!first) return ''
  return more.length === 0
    ? needsCaption(first.subject, first.what)
    : needsCaption(null, translatePlural('vuzez.jobs', more.length + 1))
}
