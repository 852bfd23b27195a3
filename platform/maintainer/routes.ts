/** Repositories that the agent looks after, as the person they belong to sees and changes them. */
import type { Clock } from '#core/clock.ts'
import type { Person } from '#platform/account/people.ts'
import { type Answer, type Asked, ifMatch, notFound, ok, problem, type Route } from '#platform/http/route.ts'
import type { Store } from '#platform/store/store.ts'
import { firstRepositories, type Repository, type Ticket, workOn } from './repositories.ts'

export interface MaintainerRoutesNeeds {
  store: Store
  clock: Clock
}

const stale = problem(409, 'stale_revision')
const invalid = problem(422, 'invalid_change')

const activities = ['triage', 'reproduce', 'fix', 'review', 'release_prep']
const levels = ['off', 'observe', 'act']

const isWithin = (value: unknown, least: number, most: number): value is number =>
  typeof value === 'number' && value >= least && value <= most

/**
 * Each request begins with repositoriesOf, which brings the work up to date; within and withTicket
 * pick one thing from that, and a change saves the whole repository again, tickets included.
 */
export function maintainerRoutes({ store, clock }: MaintainerRoutesNeeds): Route[] {
  const save = (one: Repository) =>
    store.run('insert or replace into repositories values (?, ?, ?)', one.id, one.person, JSON.stringify(one))

  /** As the work on them has left them by now. */
  function repositoriesOf({ id }: Person): Repository[] {
    // Reading writes too: new people get their first repositories here, and these must be saved
    // because their ids are random and the next request has to find them again. One write holds
    // reading, working and saving together.
    return store.write(() => {
      const kept = store
        .all<{ json: string }>('select json from repositories where person = ? order by rowid', id)
        .map(({ json }) => JSON.parse(json) as Repository)
      const own = kept.length > 0 ? kept : firstRepositories(id, clock.now())
      for (const one of own) {
        workOn(one, clock.now())
        save(one)
      }
      return own
    })
  }

  const shown = ({ person: _, tickets: _tickets, wouldHaveDone: _would, ...repository }: Repository) => repository

  const addressOf = (repo: string, kind: 'issues' | 'pull', number: number | null) =>
    number === null ? null : `https://github.com/${repo}/${kind}/${number}`

  // The cost stays behind, as it would tell beforehand where the work ends. A result is null until
  // the ticket is done, and one that was not reproduced has no number and so no address.
  const shownTicket = ({ repo }: Repository, { costsUsd: _, result, ...ticket }: Ticket) => ({
    ...{ ...ticket, messages: 0, url: addressOf(repo, 'issues', ticket.issue) },
    result: result && { ...result, url: addressOf(repo, 'pull', result.number) },
  })

  function change(asked: Asked, repository: Repository, fields: Partial<Repository>): Answer {
    // Without a usable header ifMatch gives undefined, which equals no revision, so that is stale
    // too.
    if (ifMatch(asked) !== repository.revision) return stale
    // Replaces whole members, so whoever changes part of one has to hand over the rest with it.
    Object.assign(repository, fields, { revision: repository.revision + 1 })
    save(repository)
    return ok({ repository: shown(repository) })
  }

  const within = (act: (asked: Asked, repository: Repository) => Answer) => (asked: Asked) => {
    // Looks only among the person's own, so somebody else's id gets the same 404 as one that does
    // not exist.
    const repository = repositoriesOf(asked.person).find(({ id }) => id === asked.params.id)
    return repository ? act(asked, repository) : notFound
  }

  type GoOn = (fields: Partial<Ticket>) => Answer

  // A ticket's path does not name its repository, so the person's repositories are searched in
  // turn. Tickets are stored inside their repository, which is why goOn saves that one; the
  // repository's own revision stays as it was.
  const withTicket = (act: (asked: Asked, ticket: Ticket, goOn: GoOn) => Answer) => (asked: Asked) => {
    for (const repository of repositoriesOf(asked.person)) {
      const ticket = repository.tickets.find(({ id }) => id === asked.params.id)
      if (!ticket) continue
      return act(asked, ticket, (fields) => {
        // The time has to move along: workOn counts from it, and an hour of waiting would
        // otherwise be charged as 3600 * 0.02 = 72 dollars, straight up to the new limit or the
        // cost.
        Object.assign(ticket, fields, { revision: ticket.revision + 1, updatedAt: new Date(clock.now()).toISOString() })
        save(repository)
        return ok()
      })
    }
    return notFound
  }

  return [
    {
      method: 'GET',
      path: '/api/maintainer/repositories',
      handle: ({ person }) => ok({ repositories: repositoriesOf(person).map(shown) }),
    },
    {
      method: 'PATCH',
      path: '/api/maintainer/repositories/{id}',
      handle: within((asked, repository) => {
        const { enabled, allowed, levels: changed } = asked.body
        // One request makes one kind of change: enabled goes before allowed, and allowed before
        // levels; the rest is passed over.
        if (typeof enabled === 'boolean') {
          return enabled && !repository.app.installed
            ? problem(409, 'not_installed')
            : change(asked, repository, { enabled })
        }
        if (Array.isArray(allowed)) {
          const isList = allowed.length > 0 && allowed.every((login) => typeof login === 'string')
          return isList ? change(asked, repository, { allowed }) : invalid
        }
        // Odd values end as invalid: null or a number has no entries, and the text "off" has the
        // key 0, which is no activity.
        const entries = Object.entries(changed ?? {})
        const isKnown = entries.every(([activity, level]) => activities.includes(activity) && levels.includes(level))
        if (entries.length === 0 || !isKnown) return invalid
        // Sending only fix as off leaves triage, reproduce and review as they are.
        return change(asked, repository, { levels: { ...repository.levels, ...(changed as Repository['levels']) } })
      }),
    },
    {
      method: 'PUT',
      path: '/api/maintainer/repositories/{id}/limit',
      handle: within((asked, repository) => {
        const { perTicketUsd, perDayUsd } = asked.body
        // Equal amounts pass; 20 for a ticket with 10 for a day does not. Tickets that exist keep
        // their own limitUsd.
        if (!isWithin(perTicketUsd, 0.5, 50) || !isWithin(perDayUsd, 1, 500) || perTicketUsd > perDayUsd) return invalid
        const changedAt = new Date(clock.now()).toISOString()
        return change(asked, repository, {
          limit: { perTicketUsd, perDayUsd, changedBy: asked.person.name, changedAt },
        })
      }),
    },
    {
      method: 'GET',
      path: '/api/maintainer/repositories/{id}/tickets',
      handle: within((_, repository) => {
        const { tickets, wouldHaveDone, spentTodayUsd } = repository
        return ok({ tickets: tickets.map((one) => shownTicket(repository, one)), wouldHaveDone, spentTodayUsd })
      }),
    },
    {
      method: 'POST',
      path: '/api/maintainer/tickets/{id}/allowance',
      handle: withTicket((asked, ticket, goOn) => {
        const { addUsd } = asked.body
        if (ifMatch(asked) !== ticket.revision || ticket.state !== 'needs_you') return stale
        if (!isWithin(addUsd, 0.5, 50)) return invalid
        // For a ticket held at 2 with a cost of 3, adding 1 gives a limit of 3, and 50 seconds
        // later it is ready.
        return goOn({ state: 'running', limitUsd: ticket.limitUsd + addUsd })
      }),
    },
    {
      method: 'POST',
      path: '/api/maintainer/tickets/{id}/stop',
      handle: withTicket((_, ticket, goOn) =>
        ticket.state === 'running' || ticket.state === 'needs_you'
          ? goOn({ state: 'stopped', step: null })
          : problem(409, 'not_running'),
      ),
    },
  ]
}
