/**
 * Keeps known how it goes in the repositories that the Vuzez looks after, and tells when a ticket needs the person or is
 * done. Every window does; the host shows it once.
 */
import { useEffect, useRef } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { onTheBeat, systemClock } from '#core/clock.ts'
import { notifyDesktop, settleNotice } from '#renderer/foundation/notices/desktop.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { beginMaintainer, reloadMaintainerRepositories, reloadMaintainerTickets } from './client.ts'
import type { MaintainerTicket } from './records.ts'
import { ticketsIn, useMaintainer } from './state.ts'

const whileRunningMs = 3000
const atRestMs = 30_000
/** The host shows no longer one. */
const longestTitle = 200

export function MaintainerWatch({ api, person }: { api: HostApi; person: string }): null {
  useEffect(() => {
    // Must come before the first request: `ask` takes the person from what this sets, and while
    // nobody is set every answer counts as late. The function it returns empties the store when
    // the person changes or the component goes.
    const end = beginMaintainer(person)
    void reloadMaintainerRepositories(api)
    return end
  }, [api, person])
  useTicketReading(api)
  useTicketNotices()
  return null
}

function useTicketReading(api: HostApi) {
  // A string rather than an array, because a selector that builds a new array gives a different
  // value each time. Equal text keeps the effect below from starting over when, say, only the
  // amount spent has changed.
  const enabled = useMaintainer(({ repositories }) =>
    JSON.stringify(repositories.filter((one) => one.enabled).map(({ id }) => id)),
  )
  const isRunning = useMaintainer((known) =>
    known.repositories.some(({ id }) => ticketsIn(known, id).some(({ state }) => state === 'running')),
  )
  useEffect(() => {
    const ids = JSON.parse(enabled) as string[]
    if (ids.length === 0) return
    let isOver = false
    let cancel = () => {}
    async function look() {
      await Promise.all(ids.map((id) => reloadMaintainerTickets(api, id)))
      // The effect may have ended during the requests, when no timer was there to cancel. Without
      // this test a finished loop would set itself a new one.
      if (isOver) return
      // Set only once all lists have answered, so the rounds of one loop don't overlap. When the
      // first ticket starts running or the last one stops, `isRunning` changes and the effect
      // begins again with a look at once.
      cancel = systemClock.after(onTheBeat(systemClock, isRunning ? whileRunningMs : atRestMs, 1000), look)
    }
    void look()
    return () => {
      isOver = true
      cancel()
    }
  }, [api, enabled, isRunning])
}

interface Known {
  state: MaintainerTicket['state']
  /** The key of the notice that it was told with. */
  told: string | null
}

function useTicketNotices() {
  const work = useMaintainer(({ work }) => work)
  const known = useRef(new Map<string, Known>())
  useEffect(() => {
    for (const [repoId, { tickets }] of Object.entries(work)) {
      for (const ticket of tickets) {
        const before = known.current.get(ticket.id)
        if (before?.state === ticket.state) continue
        if (before?.told) settleNotice(before.told)
        // A ticket seen for the first time is only remembered. Otherwise each start would tell
        // again of all that was ready long ago.
        const told = before ? tell(repoId, ticket, before.state) : null
        known.current.set(ticket.id, { state: ticket.state, told })
      }
    }
  }, [work])
}

function tell(repoId: string, ticket: MaintainerTicket, before: MaintainerTicket['state']): string | null {
  const { id, title, state, revision, result } = ticket
  const common = {
    title: title.slice(0, longestTitle) || translate('maintainer.tickets'),
    place: `repository:${repoId}`,
  }
  if (state === 'needs_you') {
    // With the revision in it, a ticket that needs the person a second time gets a new key, while
    // all windows arrive at the same one for the same occasion.
    const key = `ticket:${id}:needs_you:${revision}`
    notifyDesktop({ ...common, kind: 'needs_you', key, body: translate('maintainer.needs.limit') })
    return key
  }
  if (state !== 'ready' || before !== 'running') return null
  const key = `ticket:${id}:ready`
  const isReproduced = result?.kind !== 'not_reproduced'
  notifyDesktop({
    ...common,
    ...{ kind: 'ready', key, body: translate(isReproduced ? 'state.ready' : 'maintainer.result.not_reproduced') },
  })
  return key
}
