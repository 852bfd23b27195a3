/** Cloud computers as the person sees them whose they are. */
import type { Clock } from '#core/clock.ts'
import type { Environments } from '#platform/environments/environments.ts'
import { type Answer, type Asked, notFound, ok, type OpenRoute, problem, type Route } from '#platform/http/route.ts'
import type { Store } from '#platform/store/store.ts'
import type { Computer, Computers } from './computers.ts'
import type { Talk } from './talk.ts'

/**
 * Answers requests about cloud computers, next to a few fixed answers about what is on offer. A
 * computer is loaded by the id in the path and compared with the person, so somebody else's looks
 * like one that isn't there; starting also admits members of its conversations who aren't viewers.
 * Pausing and deleting bring talk to rest before they touch the computer. The list and the usage
 * route share one way of putting a computer's record into words.
 */
export interface ComputerRoutesNeeds {
  store: Store
  clock: Clock
  environments: Environments
  computers: Computers
  talk: Talk
}

const retryAfterSeconds = 10
/** Nobody who asks waits longer for an answer. */
const answerMs = 120_000
/**
 * Used for a computer's last failure and for the answer to a failed start, so both give the same
 * code.
 */
const failures = { failed: 'computer_vm_start_failed', setup_failed: 'computer_vm_setup_failed' }

export function computerRoutes(needs: ComputerRoutesNeeds): (Route | OpenRoute)[] {
  const { store, clock, environments, computers, talk } = needs
  const unavailable = problem(503, 'computer_runtime_unavailable')

  // Starting goes before the record, so a computer still written down as off or failed shows as
  // creating. Both failures read 'failed' here; usageOf tells which it was.
  const statusOf = ({ id, status }: Computer) =>
    computers.isStarting(id)
      ? 'creating'
      : { on: 'running', off: 'suspended', failed: 'failed', setup_failed: 'failed' }[status]

  // What doesn't apply is left out and not sent as false: spreading false adds no field.
  const usageOf = ({ id, status, stoppedAt, isErased }: Computer) => ({
    ...{ computerId: id, lastStoppedAt: stoppedAt, ...(isErased && { diskErased: true }) },
    ...((status === 'failed' || status === 'setup_failed') && {
      lastFailure: { code: failures[status], retryable: true, diskLost: false },
    }),
  })

  const shown = (computer: Computer, name: string | undefined) => ({
    ...{ id: computer.id, name: name ?? '', status: statusOf(computer), updatedAt: computer.updatedAt },
    usage: { ...usageOf(computer), awakeSeconds: computer.awakeSeconds },
    environment: computer.environment && { id: computer.environment, branch: computer.branch },
  })

  // Runs a handler only for the computer's owner. An unknown id and somebody else's computer get
  // the same answer.
  const own = (act: (asked: Asked, computer: Computer) => Answer | Promise<Answer>) => (asked: Asked) => {
    const computer = computers.load(asked.params.id ?? '')
    return computer?.owner === asked.person.id ? act(asked, computer) : notFound
  }

  /** Null when it isn't there by then. */
  function soon<Value>(promise: Promise<Value>): Promise<Value | null> {
    // The first to settle wins, as a promise settles once. When the time is up, only the waiting
    // ends: the work behind the promise goes on, and a later call can find it further along. If
    // the work ends sooner, late takes back the timer.
    return new Promise((done, failed) => {
      const late = clock.after(answerMs, () => done(null))
      promise.then(done, failed).finally(late)
    })
  }

  /** Whoever may speak in its conversation can bring it back. */
  const mayStart = ({ id, owner }: Computer, person: string) =>
    owner === person ||
    store.get(
      `select 1 as some from conversations join members on conversation = id
       where computer = ? and person = ? and role <> 'viewer'`,
      ...[id, person],
    ) !== undefined

  return [
    {
      open: true,
      method: 'GET',
      path: '/api/launch',
      handle: () => ok({ launch: { hostedCompute: computers.isOffered ? 'open' : 'closed', waitlistOpen: false } }),
    },
    { method: 'GET', path: '/api/waitlist', handle: () => ok({ waitlist: { open: false, joined: false } }) },
    { method: 'GET', path: '/api/local-runners', handle: () => ok({ runners: [] }) },
    {
      method: 'GET',
      path: '/api/computers',
      handle({ person }) {
        if (!computers.isOffered) return unavailable
        const names = new Map(environments.of(person).map(({ id, name }) => [id, name]))
        const all = computers.of(person).filter(({ isErased }) => !isErased)
        // A computer without an environment, or with one that isn't among this person's, gets an
        // empty name.
        return ok({ computers: all.map((one) => shown(one, names.get(one.environment ?? ''))), computeOffer: {} })
      },
    },
    {
      method: 'GET',
      path: '/api/computers/{id}/usage',
      handle: own((_, computer) => ok(usageOf(computer))),
    },
    {
      method: 'POST',
      path: '/api/computers/{id}/start',
      async handle({ person, params }) {
        const computer = computers.load(params.id ?? '')
        if (!computer || !mayStart(computer, person.id)) return problem(404, 'computer_not_found')
        const state = await soon(computers.start(computer.id))
        // A set-up takes what it takes.
        if (state === null)
          return problem(429, 'computer_vm_start_rate_limited', { details: { autoRetry: true, retryAfterSeconds: 1 } })
        // Sent as a success that says queued, with ten seconds until the next try, not as an
        // error.
        const limit = { queued: true, details: { code: 'cloud_vm_limit_reached', retryAfterSeconds } }
        // By the next time that somebody asks with this key it may have ended again.
        if (state === 'running' || state === 'limit') return { ...ok(state === 'limit' ? limit : {}), isPassing: true }
        // Only the two failures are left besides gone, so the lookup has a code for each.
        return state === 'gone' ? problem(404, 'computer_not_found') : problem(500, failures[state])
      },
    },
    {
      method: 'POST',
      path: '/api/computers/{id}/pause',
      handle: own(async (_, { id }) => {
        // Talk rests while the machine can still be there; stopping it comes after.
        await talk.rest(id)
        await computers.stop(id)
        return ok({ computer: { id, status: 'suspended' } })
      }),
    },
    {
      method: 'DELETE',
      path: '/api/computers/{id}',
      handle: own(async ({ body }, { id }) => {
        // Only a real true will do: the text 'true' or a 1 gets the 422, before talk or the
        // computer is touched.
        if (body.discardFiles !== true) return problem(422, 'discard_files_required')
        await talk.rest(id)
        await computers.erase(id)
        return ok({ computerId: id, deleted: true })
      }),
    },
  ]
}
