/** Shared conversations as their members see and change them. */
import { ifMatch, ok, problem, notFound, type Answer, type Asked, type Route, text } from '#platform/http/route.ts'
import { type Conversation, findPerson, type Kept, type Role } from '#platform/data.ts'
import type { Clock } from '#core/clock.ts'
import type { createComputers } from './computer.ts'
import type { Conversations } from './conversations.ts'

export interface ConversationRoutesNeeds {
  data: Kept
  conversations: Conversations
  computers: ReturnType<typeof createComputers>
  clock: Clock
}

/** How long somebody counts as present after they were last heard of. */
const presentMs = 10_000

export const isRole = (role: unknown): role is Exclude<Role, 'owner'> =>
  role === 'can_approve' || role === 'member' || role === 'viewer'

export function conversationRoutes({ data, conversations, computers, clock }: ConversationRoutesNeeds): Route[] {
  /** By conversation and person: when they were last heard of, and whether they typed. */
  const presence = new Map<string, Map<string, { at: number; typing: boolean }>>()

  type Act = (asked: Asked, conversation: Conversation, role: Role) => Answer | Promise<Answer>

  /** For members only, or for the owner; everybody else can't tell that there is such a conversation. */
  const within =
    (act: Act, least: 'anyone' | 'owner' = 'anyone') =>
    (asked: Asked) => {
      const found = conversations.find(asked.params.id, asked.person)
      if (!found) return notFound
      if (least === 'owner' && found.role !== 'owner') return problem(403, 'not_allowed')
      return act(asked, found.conversation, found.role)
    }

  function staleRevision({ revision }: Conversation, known: unknown): Answer | null {
    if (known === undefined)
      return problem(428, 'membership_revision_required', { details: { currentRevision: revision } })
    if (known === revision) return null
    return problem(409, 'membership_revision_stale', { details: { currentRevision: revision } })
  }

  return [
    {
      method: 'GET',
      path: '/v1/threads/summary',
      handle: ({ person }) =>
        ok(
          conversations
            .of(person)
            .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1))
            .map((conversation) => ({
              id: conversation.id,
              title: conversation.title,
              preview: conversation.preview,
              updated_at: conversation.updatedAt,
              archivedAt: conversation.archivedAt,
              ownerDisplayName: conversations.owner(conversation),
              computerId: conversation.computer,
              role: conversations.memberOf(conversation, person)?.role,
              membershipRevision: conversation.revision,
            })),
        ),
    },
    {
      method: 'POST',
      path: '/v1/threads',
      handle({ person, body }) {
        const { id, computer } = conversations.begin(person, text(body.title, 200) ?? '')
        return ok({ id, computerId: computer })
      },
    },
    {
      method: 'GET',
      path: '/v1/threads/{id}',
      handle: within((_, { id, title, archivedAt, members, revision }, role) =>
        ok({
          thread: { id, title, archivedAt, userId: members.find((member) => member.role === 'owner')?.person },
          membership: { role, revision },
        }),
      ),
    },
    {
      method: 'PATCH',
      path: '/v1/threads/{id}',
      handle: within(({ body }, conversation) => {
        const title = text(body.title, 200)
        if (title === undefined && typeof body.archived !== 'boolean') return problem(422, 'invalid_change')
        if (title !== undefined) conversation.title = title
        if (typeof body.archived === 'boolean') conversation.archivedAt = body.archived ? conversations.now() : null
        data.save()
        return ok()
      }, 'owner'),
    },
    {
      method: 'DELETE',
      path: '/v1/threads/{id}',
      handle: within((_, conversation) => {
        if (computers.isWorking(conversation)) return problem(409, 'still_working')
        conversations.remove(conversation)
        return ok()
      }, 'owner'),
    },
    {
      method: 'GET',
      path: '/v1/threads/{id}/people',
      handle: within((_, { revision, members, invites }) =>
        ok({
          membershipRevision: revision,
          people: members.map(({ person, role, invitedBy }) => ({
            userId: person,
            displayName: findPerson(data, person)?.name,
            role,
            invitedBy,
          })),
          invites: invites
            .filter(({ status }) => status === 'pending')
            .map(({ id, role, status, createdAt, expiresAt }) => ({ id, role, status, createdAt, expiresAt })),
        }),
      ),
    },
    {
      method: 'PATCH',
      path: '/v1/threads/{id}/people/{person}',
      handle: within((asked, conversation) => {
        const { person, body, params } = asked
        const stale = staleRevision(conversation, ifMatch(asked))
        if (stale) return stale
        const member = conversation.members.find((one) => one.person === params.person)
        if (!member || member.role === 'owner') return notFound
        if (!isRole(body.role)) return problem(422, 'invalid_role')
        member.role = body.role
        const event = { type: 'member.role_changed', userId: member.person, to: body.role }
        conversations.changePeople(conversation, person, event, { to: member.person, reason: 'role_changed' })
        return ok()
      }, 'owner'),
    },
    {
      // The owner removes somebody, or a member leaves.
      method: 'DELETE',
      path: '/v1/threads/{id}/people/{person}',
      handle: within((asked, conversation, role) => {
        const { person, params } = asked
        if (role !== 'owner' && params.person !== person.id) return problem(403, 'not_allowed')
        const stale = staleRevision(conversation, ifMatch(asked))
        if (stale) return stale
        const member = conversation.members.find((one) => one.person === params.person)
        if (!member || member.role === 'owner') return notFound
        conversation.members = conversation.members.filter((one) => one !== member)
        const type = member.person === person.id ? 'member.left' : 'member.removed'
        const event = { type, userId: member.person }
        conversations.changePeople(conversation, person, event, { to: member.person, reason: 'removed' })
        return ok()
      }),
    },
    {
      method: 'GET',
      path: '/v1/threads/{id}/envelopes',
      handle: within(({ person, query, signal }, conversation) => ({
        status: 200,
        stream: (send) => conversations.follow(conversation, person, Number(query.get('since_seq')) || 0, signal, send),
      })),
    },
    { method: 'GET', path: '/v1/threads/{id}/computer', handle: within((_, one) => computers.read(one)) },
    {
      method: 'POST',
      path: '/v1/threads/{id}/computer',
      handle: within(({ person, body }, conversation, role) => {
        const { operation, membershipRevision } = body
        const reads = ['read', 'inspect', undefined].includes((operation as { kind?: string } | undefined)?.kind)
        if (role === 'viewer' && !reads) return problem(403, 'not_allowed')
        // In a conversation that nobody else has joined there is nothing to be out of date about.
        const stale = conversation.revision > 0 ? staleRevision(conversation, membershipRevision) : null
        return stale ?? computers.operate(conversation, operation, person)
      }),
    },
    ...(['GET', 'POST'] as const).map(
      (method): Route => ({
        method,
        path: '/v1/threads/{id}/presence',
        handle: within(({ person, body }, { id }) => {
          const here = presence.get(id) ?? new Map<string, { at: number; typing: boolean }>()
          presence.set(id, here)
          const typing = method === 'POST' ? body.typing === true : (here.get(person.id)?.typing ?? false)
          here.set(person.id, { at: clock.elapsed(), typing })
          for (const [one, { at }] of here) if (clock.elapsed() - at > presentMs) here.delete(one)
          return ok({ present: [...here].map(([userId, one]) => ({ userId, typing: one.typing })) })
        }),
      }),
    ),
  ]
}
