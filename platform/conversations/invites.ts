/** Asking others into a shared conversation. An invitation is for one address, and good for one week and one person. */
import { randomBytes, randomUUID } from 'node:crypto'
import type { Clock } from '#core/clock.ts'
import { type Conversation, findPerson, type Invite, type Kept, type Person } from '#platform/data.ts'
import { notFound, ok, type OpenRoute, problem, type Route, text } from '#platform/http/route.ts'
import type { Conversations } from './conversations.ts'
import { isRole } from './routes.ts'

export interface InviteRoutesNeeds {
  data: Kept
  conversations: Conversations
  clock: Clock
}

const week = 7 * 86_400_000

export function inviteRoutes({ data, conversations, clock }: InviteRoutesNeeds): (Route | OpenRoute)[] {
  function find(id: string | undefined): { invite: Invite; conversation: Conversation } | null {
    for (const conversation of data.conversations) {
      const invite = conversation.invites.find((one) => one.id === id)
      if (invite) return { invite, conversation }
    }
    return null
  }

  const stateOf = ({ status, expiresAt }: Invite) =>
    status === 'pending' && Date.parse(expiresAt) <= clock.now() ? 'expired' : status

  const inviterOf = ({ by }: Invite) => ({ displayName: findPerson(data, by)?.name })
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
        const invite: Invite = {
          id: randomBytes(24).toString('base64url'),
          email,
          role: body.role,
          by: person.id,
          status: 'pending',
          createdAt: conversations.now(),
          expiresAt: new Date(clock.now() + week).toISOString(),
        }
        found.conversation.invites.push(invite)
        data.save()
        return ok({ invite: { id: invite.id }, link: `ridavuz://invite/${invite.id}` })
      },
    },
    {
      // The owner takes it back, or the person who was asked says no.
      method: 'DELETE',
      path: '/v1/threads/{id}/invites/{invite}',
      handle({ person, params }) {
        const found = find(params.invite)
        if (!found || found.conversation.id !== params.id || found.invite.status !== 'pending') return notFound
        const own = conversations.memberOf(found.conversation, person)?.role === 'owner'
        if (!own && !isFor(found.invite, person)) return notFound
        found.invite.status = 'revoked'
        data.save()
        return ok()
      },
    },
    {
      method: 'GET',
      path: '/v1/invites',
      handle: ({ person }) =>
        ok({
          invites: data.conversations.flatMap(({ id, invites }) =>
            invites
              .filter((invite) => stateOf(invite) === 'pending' && isFor(invite, person))
              .map((invite) => ({ id: invite.id, threadId: id, inviter: inviterOf(invite) })),
          ),
        }),
    },
    {
      open: true,
      method: 'GET',
      path: '/v1/invites/{id}',
      handle({ params }) {
        const found = find(params.id)
        return found ? ok({ state: stateOf(found.invite), inviter: inviterOf(found.invite) }) : notFound
      },
    },
    {
      method: 'POST',
      path: '/v1/invites/{id}/join',
      handle({ person, params }) {
        const found = find(params.id)
        if (!found) return notFound
        const { invite, conversation } = found
        const state = stateOf(invite)
        const isMember = !!conversations.memberOf(conversation, person)
        // Whoever has joined with it may not have heard so, and asks again.
        const hasJoined = state === 'used' && isMember && isFor(invite, person)
        if (state !== 'pending' && !hasJoined) return problem(410, `invite_${state}`)
        if (!isFor(invite, person)) return problem(403, 'invite_for_another_account')
        invite.status = 'used'
        if (!isMember) {
          conversation.members.push({ person: person.id, role: invite.role, invitedBy: invite.by })
          const joined = { userId: person.id, displayName: person.name, role: invite.role, invitedBy: invite.by }
          conversations.changePeople(conversation, person, { type: 'member.joined', ...joined })
        }
        return ok({
          threadId: conversation.id,
          role: conversations.memberOf(conversation, person)?.role,
          membershipRevision: conversation.revision,
          inviter: inviterOf(invite),
          thread: { title: conversation.title },
        })
      },
    },
    {
      // What a message brings along. Nothing reads it again, so only its name is kept.
      method: 'POST',
      path: '/v1/files',
      handle({ person, body }) {
        const name = text(body.name)
        const mime = text(body.mime)
        if (!name || !mime || typeof body.dataBase64 !== 'string') return problem(422, 'invalid_file')
        const size = Buffer.from(body.dataBase64, 'base64').length
        const upload = { id: `file-${randomUUID()}`, version: 1, person: person.id, name, mime, size }
        data.uploads.push(upload)
        data.save()
        return { status: 201, body: { file: { id: upload.id, version: upload.version } } }
      },
    },
  ]
}
