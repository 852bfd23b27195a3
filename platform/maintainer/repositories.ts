/**
 * Repositories that the agent looks after. Nobody really works there: a ticket spends a little every second until it has
 * reached its limit and waits for the person, or is done.
 */
import { randomUUID } from 'node:crypto'

/**
 * A ticket changes its state in two places: workOn takes it from running to ready or needs_you,
 * and the person's routes let it run on or stop it.
 */
export interface Ticket {
  id: string
  title: string
  issue: number
  requestedBy: string
  state: 'running' | 'needs_you' | 'ready' | 'stopped'
  step: string | null
  spentUsd: number
  limitUsd: number
  /** What the work on it costs until it is done. */
  costsUsd: number
  result: { kind: 'draft_pr' | 'not_reproduced'; number: number | null } | null
  /**
   * Also the moment up to which the spending is counted, so whatever sets a ticket running again
   * has to set this to now.
   */
  updatedAt: string
  /**
   * Rises when the state changes, not when only money is spent, so a revision that a page holds
   * stays good while the ticket runs.
   */
  revision: number
}

export interface Repository {
  id: string
  /** Who it is looked after for. */
  person: string
  repo: string
  app: { installed: boolean; login: string }
  enabled: boolean
  observeUntil: string | null
  allowed: string[]
  levels: Record<string, 'off' | 'observe' | 'act'>
  limit: { perTicketUsd: number; perDayUsd: number; changedBy?: string; changedAt?: string }
  revision: number
  spentTodayUsd: number
  tickets: Ticket[]
  wouldHaveDone: { id: string; title: string; why: string; state: 'candidate' | 'dropped'; at: string }[]
}

const usdPerSecond = 0.02
/**
 * Keeps sums of fractions from drifting: 0.1 + 0.2 is 0.30000000000000004 and becomes 0.3.
 */
const cents = (usd: number) => Math.round(usd * 100) / 100

/** What has come of the work on them since somebody last looked. */
export function workOn(repository: Repository, now: number): void {
  if (!repository.enabled) return
  for (const ticket of repository.tickets) {
    if (ticket.state !== 'running') continue
    const seconds = Math.floor((now - Date.parse(ticket.updatedAt)) / 1000)
    // Under a second updatedAt stays too, so the time adds up until the next look. A clock that
    // was set back takes no money back either.
    if (seconds <= 0) continue
    // From 0.62, 30 seconds make 1.22. 100 seconds would make 2.62, but a limit of 2 holds it at
    // 2.
    const spent = cents(Math.min(ticket.spentUsd + seconds * usdPerSecond, ticket.limitUsd, ticket.costsUsd))
    // Adds only the increase, so it has to come before spentUsd is overwritten: going from 0.62 to
    // 1.22 adds 0.60, and 4.65 becomes 5.25.
    repository.spentTodayUsd = cents(repository.spentTodayUsd + spent - ticket.spentUsd)
    ticket.spentUsd = spent
    ticket.updatedAt = new Date(now).toISOString()
    // Asked before the limit: where cost and limit are both 3, the ticket is done at 3 and waits
    // for nobody.
    if (spent >= ticket.costsUsd) {
      Object.assign(ticket, { state: 'ready', step: null, result: { kind: 'draft_pr', number: ticket.issue + 3 } })
      ticket.revision++
    } else if (spent >= ticket.limitUsd) {
      ticket.state = 'needs_you'
      ticket.revision++
    }
  }
}

/**
 * Each repository takes a structuredClone of it, so that changing the app or levels of one does
 * not reach the other.
 */
const common = {
  app: { installed: true, login: 'ridavuz-agent[bot]' },
  levels: { triage: 'act', reproduce: 'act', fix: 'act', review: 'observe' },
  revision: 1,
} as const

/** What everybody begins with. */
export function firstRepositories(person: string, now: number): Repository[] {
  // Negative hours lie ahead: ago(-48) is two days from now.
  const ago = (hours: number) => new Date(now - hours * 3_600_000).toISOString()
  // What more holds comes last and wins over the defaults. With the defaults alone, a ticket
  // reaches its limit of 2 before its cost of 3, so it has to wait for the person once.
  const ticket = (issue: number, title: string, requestedBy: string, more: Partial<Ticket>): Ticket => ({
    ...{ id: randomUUID(), issue, title, requestedBy, state: 'running', step: null, result: null },
    ...{ spentUsd: 0, limitUsd: 2, costsUsd: 3, updatedAt: ago(0), revision: 1 },
    ...more,
  })
  const limit = { perTicketUsd: 2, perDayUsd: 20 }
  return [
    {
      ...structuredClone(common),
      ...{ id: randomUUID(), person, repo: 'northlight/tidepool', enabled: true, observeUntil: ago(-48) },
      allowed: ['jonas', 'aya', 'mara'],
      limit: { ...limit, changedBy: 'Mara Lindqvist', changedAt: ago(20) },
      spentTodayUsd: 4.65,
      tickets: [
        ticket(412, 'Uploads start again from zero after sleep', 'jonas', { state: 'needs_you', spentUsd: 2 }),
        ticket(409, 'Retry queue grows without end', 'aya', {
          ...{ step: 'Trying to make it happen with a slow disk', spentUsd: 0.62 },
        }),
        ticket(398, 'Progress in the tray stands still at 99 %', 'jonas', {
          ...{ state: 'ready', spentUsd: 1.34, result: { kind: 'draft_pr', number: 415 } },
        }),
        ticket(391, 'Wrong plural in the Polish texts', 'aya', {
          ...{ state: 'ready', spentUsd: 0.21, result: { kind: 'not_reproduced', number: null } },
        }),
        ticket(377, 'Show free space on the server', 'mara', { state: 'stopped', spentUsd: 0.48 }),
      ],
      wouldHaveDone: [
        {
          ...{ id: randomUUID(), state: 'candidate', at: ago(2) },
          title: 'Label the issue about folder names as a duplicate of #388',
          why: 'Both describe a space at the end of a name.',
        },
        {
          ...{ id: randomUUID(), state: 'dropped', at: ago(26) },
          title: 'Ask for the version in “It crashes on start”',
          why: 'Nothing in the report says which one.',
        },
      ],
    },
    {
      ...structuredClone(common),
      ...{ id: randomUUID(), person, repo: 'northlight/harbor-docs', enabled: false, observeUntil: null },
      app: { ...common.app, installed: false },
      ...{ allowed: [], limit, spentTodayUsd: 0, tickets: [], wouldHaveDone: [] },
    },
  ]
}
