/** Asking others into a conversation. */
import { type Invite, readEmail } from '#platform/account/invites.ts'
import { notFound, ok, type OpenRoute, problem, type Route } from '#platform/http/route.ts'
import type { Store } from '#platform/store/store.ts'
import type { Conversations } from './conversations.ts'
import { isRole, linkOf } from './routes.ts'

export interface InviteRoutesNeeds {
  store: Store
  conversations: Conversations
}

export function inviteRoutes({ store, conversations }: InviteRoutesNeeds): (Route | OpenRoute)[] {
  const { invites } = conversations
  // An invite without an inviter gives a null name, not an error.
  const inviterOf = ({ inviter }: Invite<string>) => ({ displayName: conversations.nameOf(inviter) })
  // 'accepted' is called 'used' to the outside; other states keep their name. The join route
  // builds its problem code from the result, such as `invite_used`.
  const stateOf = (invite: NonNullable<ReturnType<typeof invites.find>>) => {
    const state = invites.stateOf(invite)
    return state === 'accepted' ? 'used' : state
  }

  return [
    {
      method: 'POST',
      path: '/v1/threads/{id}/people',
      handle({ person, params, body }) {
        const found = conversations.find(params.id, person)
        if (!found) return notFound
        if (found.role !== 'owner') return problem(403, 'not_allowed')
        const email = readEmail(body.email)
        // `isRole` leaves out 'owner', so an invitation can never hand over ownership.
        if (!email || !isRole(body.role)) return problem(422, 'invalid_invitation')
        const { id } = invites.add(found.conversation.id, email, body.role, person)
        return ok({ invite: { id }, link: linkOf(id) })
      },
    },
    {
      // The owner takes it back, or the person who was asked says no.
      method: 'DELETE',
      path: '/v1/threads/{id}/invites/{invite}',
      handle({ person, params }) {
        const invite = invites.find(params.invite)
        // The invite has to belong to the conversation in the path and still be pending. One that
        // is settled can't be revoked afterwards.
        if (!invite || invite.target !== params.id || invite.status !== 'pending') return notFound
        // Anybody else gets the same 404 as for an unknown invite, and so can't tell that it
        // exists.
        if (conversations.roleOf(invite.target, person) !== 'owner' && !invites.isFor(invite, person)) return notFound
        invites.settle(invite.id, 'revoked')
        return ok()
      },
    },
    {
      method: 'GET',
      path: '/v1/invites',
      handle: ({ person }) =>
        ok({
          invites: invites
            .to(person)
            .map((invite) => ({ id: invite.id, threadId: invite.target, inviter: inviterOf(invite) })),
        }),
    },
    {
      open: true,
      method: 'GET',
      path: '/v1/invites/{id}',
      // Takes no person into account, and so tells only the state and who invites: neither the
      // conversation nor the email address.
      handle({ params }) {
        const invite = invites.find(params.id)
        return invite ? ok({ state: stateOf(invite), inviter: inviterOf(invite) }) : notFound
      },
    },
    {
      method: 'POST',
      path: '/v1/invites/{id}/join',
      handle({ person, params }) {
        const invite = invites.find(params.id)
        if (!invite) return notFound
        const { target: id, role, inviter } = invite
        const state = stateOf(invite)
        const isMember = conversations.roleOf(id, person) !== undefined
        // Whoever has joined with it may not have heard so, and asks again.
        const hasJoined = state === 'used' && isMember && invites.isFor(invite, person)
        // Lets through a pending invite, or a used one whose own person is a member already.
        // Somebody else who tries a used one gets 410 with `invite_used`.
        if (state !== 'pending' && !hasJoined) return problem(410, `invite_${state}`)
        if (!invites.isFor(invite, person)) return problem(403, 'invite_for_another_account')
        invites.settle(invite.id, 'accepted')
        // Who is a member already keeps the role they have: no second row is written, the revision
        // doesn't rise and nobody is told of a joining.
        if (!isMember) {
          store.run(
            'insert into members (conversation, person, role, invited_by) values (?, ?, ?, ?)',
            ...[id, person.id, role, inviter],
          )
          const joined = { userId: person.id, displayName: person.name, role, invitedBy: inviter }
          conversations.changePeople(id, person, { type: 'member.joined', ...joined })
        }
        // Read only now, because joining has raised the revision: a conversation at 0 answers 1 to
        // its first guest. The role is read again too, since a member's own may differ from the
        // invite's.
        const { revision, title } = conversations.load(id)!
        return ok({
          threadId: id,
          role: conversations.roleOf(id, person),
          membershipRevision: revision,
          inviter: inviterOf(invite),
          thread: { title },
        })
      },
    },
  ]
}
