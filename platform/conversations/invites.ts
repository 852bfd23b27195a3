/** Asking others into a conversation. An invitation is for one address, and good for one week and one person. */
import { randomBytes } from 'node:crypto'
import type { Clock } from '#core/clock.ts'
import type { Person } from '#platform/account/people.ts'
import { notFound, ok, type OpenRoute, problem, type Route, text } from '#platform/http/route.ts'
import type { Store } from '#platform/store/store.ts'
import type { Conversations, Role } from './conversations.ts'
import { isRole } from './routes.ts'

export interface InviteRoutesNeeds {
  store: Store
  conversations: Conversations
  clock: Clock
}

interface Invite {
  /** Whoever knows it may look at the invitation. */
  id: string
  conversation: string
  email: string
  role: Exclude<Role, 'owner'>
  inviter: string
  status: 'pending' | 'revoked' | 'used'
  expires_at: string
}

const week = 7 * 86_400_000

export function inviteRoutes({ store, conversations, clock }: InviteRoutesNeeds): (Route | OpenRoute)[] {
  const find = (id: string | undefined) => store.get<Invite>('select * from invites where id = ?', id ?? '')
  const settle = (id: string, status: Invite['status']) =>
    store.run('update invites set status = ? where id = ?', status, id)

  const stateOf = ({ status, expires_at }: Invite) =>
    status === 'pending' && Date.parse(expires_at) <= clock.now() ? 'expired' : status

  const inviterOf = ({ inviter }: Invite) => ({ displayName: conversations.nameOf(inviter) })
  const isFor = ({ email }: Invite, person: Person) => email === person.email.toLowerCase()

  return [
    {
      method: 'POST',
      path: '/v1/threads/{id}/people',
      handle({ person, params, body }) {
        const found = conversations.find(params.id, person)
        if (!found) return notFound
        if (found.role !== 'owner') return problem(403, 'not_allowed')
        const email = text(body.email, 254)?.toLowerCase()
        if (!email || !/^[^\s@]+@[^\s@]+$/.test(email) || !isRole(body.role)) return problem(422, 'invalid_invitation')
        const id = randomBytes(24).toString('base64url')
        store.run(
          `insert into invites (id, conversation, email, role, inviter, status, created_at, expires_at)
           values (?, ?, ?, ?, ?, 'pending', ?, ?)`,
          ...[id, found.conversation.id, email, body.role, person.id, conversations.now()],
          new Date(clock.now() + week).toISOString(),
        )
        return ok({ invite: { id }, link: `ridavuz://invite/${id}` })
      },
    },
    {
      // The owner takes it back, or the person who was asked says no.
      method: 'DELETE',
      path: '/v1/threads/{id}/invites/{invite}',
      handle({ person, params }) {
        const invite = find(params.invite)
        if (!invite || invite.conversation !== params.id || invite.status !== 'pending') return notFound
        if (conversations.roleOf(invite.conversation, person) !== 'owner' && !isFor(invite, person)) return notFound
        settle(invite.id, 'revoked')
        return ok()
      },
    },
    {
      method: 'GET',
      path: '/v1/invites',
      handle: ({ person }) =>
        ok({
          invites: store
            .all<Invite>('select * from invites where email = ? order by n', person.email.toLowerCase())
            .filter((invite) => stateOf(invite) === 'pending')
            .map((invite) => ({ id: invite.id, threadId: invite.conversation, inviter: inviterOf(invite) })),
        }),
    },
    {
      open: true,
      method: 'GET',
      path: '/v1/invites/{id}',
      handle({ params }) {
        const invite = find(params.id)
        return invite ? ok({ state: stateOf(invite), inviter: inviterOf(invite) }) : notFound
      },
    },
    {
      method: 'POST',
      path: '/v1/invites/{id}/join',
      handle({ person, params }) {
        const invite = find(params.id)
        if (!invite) return notFound
        const { conversation: id, role, inviter } = invite
        const state = stateOf(invite)
        const isMember = conversations.roleOf(id, person) !== undefined
        // Whoever has joined with it may not have heard so, and asks again.
        const hasJoined = state === 'used' && isMember && isFor(invite, person)
        if (state !== 'pending' && !hasJoined) return problem(410, `invite_${state}`)
        if (!isFor(invite, person)) return problem(403, 'invite_for_another_account')
        settle(invite.id, 'used')
        if (!isMember) {
          store.run(
            'insert into members (conversation, person, role, invited_by) values (?, ?, ?, ?)',
            ...[id, person.id, role, inviter],
          )
          const joined = { userId: person.id, displayName: person.name, role, invitedBy: inviter }
          conversations.changePeople(id, person, { type: 'member.joined', ...joined })
        }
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
