/** What the Engines of people ask about conversations that move. */
import type { Computers } from '#platform/computers/computers.ts'
import type { Conversations } from '#platform/conversations/conversations.ts'
import type { Environments } from '#platform/environments/environments.ts'
import { type Answer, type Asked, notFound, ok, problem, refuse, type Route, text } from '#platform/http/route.ts'
import type { Organizations } from '#platform/organizations/organizations.ts'
import type { Talk } from '#platform/computers/talk.ts'
import type { Placement, Placements } from './placements.ts'

export interface PlacementRoutesNeeds {
  placements: Placements
  conversations: Conversations
  environments: Environments
  computers: Computers
  talk: Talk
  organizations: Pick<Organizations, 'refuseComputer'>
}

const isMoveId = /^[\w-]{8,64}$/
const isThreadId = /^[\w-]{8,128}$/

export function placementRoutes(needs: PlacementRoutesNeeds): Route[] {
  const { placements, conversations, environments, computers, talk, organizations } = needs

  // The one shape in which a single placement is answered. The parcel and title go out only while
  // it is 'packed', which is when the person's own computer has to fetch them; in every other
  // state the spread of false adds nothing.
  const shown = (one: Placement): Answer => {
    const environment = placements.environmentOf(one)
    const { id, state, problem: why, parcel, asks = 0, worktree = null } = one
    return ok({
      placement: {
        ...{ id, state, repository: placements.meetingOf(one), problem: why },
        ...(state === 'packed' && { parcel, title: one.title }),
        to: {
          kind: one.environment === null ? 'this-mac' : 'cloud',
          environment_id: one.environment,
          name: environment?.name ?? null,
        },
        receipt: { approvalsIssuedAgain: asks, worktree },
      },
    })
  }

  // Loads the placement named in the path and lets `act` have it only if it belongs to the person
  // asking. Somebody else's gets the same answer as one that doesn't exist.
  const own = (act: (asked: Asked, one: Placement) => Answer | Promise<Answer>) => (asked: Asked) => {
    const one = placements.load(asked.params.id ?? '')
    return one?.person === asked.person.id ? act(asked, one) : notFound
  }

  return [
    {
      // Where a conversation of the cloud works, whether it has moved there or begun there.
      method: 'GET',
      path: '/v1/placements',
      handle({ person, query }) {
        const found = conversations.find(query.get('thread_id') ?? '', person)
        if (!found) return ok({ placement: null })
        const { id, computer, revision } = found.conversation
        const { environment = null } = computers.load(computer) ?? {}
        const name = environment && environments.load(environment, person)?.name
        const last = placements.of(id, person)
        // Without any placement `last?.environment` is undefined, not null, so a conversation
        // begun in the cloud isn't leaving. A move home that is 'packed' still counts as leaving,
        // since the conversation is removed here only by `done`. One that 'failed' doesn't, and is
        // answered as 'moved': it lives in the cloud as before.
        const isLeaving = last?.environment === null && (last.state === 'moving' || last.state === 'packed')
        const moved = last?.state === 'moved' ? { approvalsIssuedAgain: last.asks ?? 0 } : null
        return ok({
          placement: {
            ...{ id: last?.id ?? id, state: isLeaving ? 'moving' : 'moved' },
            ...{ shared: revision > 0 || found.role !== 'owner', receipt: moved, waiting: talk.asksIn(id) },
            problem: placements.hindranceTo(id),
            to: { kind: 'cloud', environment_id: environment, name: name ?? null },
          },
        })
      },
    },
    {
      method: 'PUT',
      path: '/v1/placements/{id}',
      handle({ person, params: { id = '' }, body }) {
        const known = placements.load(id)
        // Asking again with the same id answers with the stored move, whatever the body says now,
        // so a repeated request doesn't begin a second one.
        if (known) return known.person === person.id ? shown(known) : notFound
        const thread = text(body.thread_id, 128) ?? ''
        const { kind, environment_id } = (body.to ?? {}) as Record<string, unknown>
        if (!isMoveId.test(id) || !isThreadId.test(thread)) return problem(422, 'invalid_placement')
        const about = { id, person: person.id, thread, title: text(body.title, 200) ?? '' }
        if (kind === 'cloud') {
          const environment = environments.load(text(environment_id) ?? '', person)
          if (!environment || environment.archived) return problem(404, 'environment_not_found')
          // The conversation will be begun in the cloud under this very thread id, so nobody's
          // conversation there may have it yet.
          if (conversations.load(thread)) return problem(409, 'placement_taken')
          const refusal = organizations.refuseComputer(person)
          if (refusal) return refusal
          // It stays 'open', with no computer started, until `sent` brings the parcel. Only that
          // sets it 'moving' and has it carried.
          return shown(placements.add({ ...about, state: 'open', environment: environment.id }))
        }
        const found = conversations.find(thread, person)
        if (!found) return notFound
        if (found.role !== 'owner') return problem(409, 'placement_shared')
        const message = placements.hindranceTo(thread)
        if (message !== null) return refuse(409, 'placement_hindered', message)
        // On the way home the title is the one the cloud has, not the one in the body.
        const { title } = found.conversation
        // There is nothing to wait for from the person's side, so it starts as 'moving', and `add`
        // has it carried once the store's write is through. Its null environment is what makes it
        // a move home.
        return shown(placements.add({ ...about, title, state: 'moving', environment: null }))
      },
    },
    { method: 'GET', path: '/v1/placements/{id}', handle: own((_, one) => shown(one)) },
    {
      method: 'POST',
      path: '/v1/placements/{id}/sent',
      handle: own(({ body }, { id }) => shown(placements.sent(id, body.parcel, Number(body.asks) || 0))),
    },
    {
      method: 'POST',
      path: '/v1/placements/{id}/done',
      handle: own(({ body }, { id }) => shown(placements.done(id, text(body.worktree, 4096) ?? ''))),
    },
    {
      method: 'DELETE',
      path: '/v1/placements/{id}',
      async handle(asked) {
        const { id = '' } = asked.params
        // One that was never asked for here has not happened either.
        if (!placements.load(id)) return ok({ placement: null })
        // `giveUp` can't answer null here, as `own` has just loaded the placement. One that has
        // already ended, as 'moved', 'home' or 'failed', comes back unchanged, so the answer's
        // state tells whether giving up came in time.
        return own(() => shown(placements.giveUp(id, 'It was given up.')!))(asked)
      },
    },
  ]
}
