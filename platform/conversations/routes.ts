/** Conversations as their members see and change them. */
import type { Clock } from '#core/clock.ts'
import type { Person } from '#platform/account/people.ts'
import { type Answer, type Asked, ifMatch, notFound, ok, problem, type Route, text } from '#platform/http/route.ts'
import type { Projects } from '#platform/projects/projects.ts'
import type { Store } from '#platform/store/store.ts'
import type { Conversation, Conversations, Member, Role } from './conversations.ts'

/** Where conversations work. */
export interface Workplace {
  /** Prepares a computer for one. Answers its id, or why there is none. */
  add(owner: Person, wanted: unknown): string | Answer
  /**
   * Asked before a conversation is deleted; while it is true, the deletion is refused.
   */
  isWorking(conversation: Conversation): boolean
  /**
   * Called when the conversation's rows are gone already, so it has to make do with the object it
   * is given.
   */
  remove(conversation: Conversation): void
  /**
   * Null when there is nothing to name; the conversation is shown all the same.
   */
  environmentOf(conversation: Conversation): { name: string } | null
  /** All that the agent has done there, or briefly only how far that goes. */
  read(conversation: Conversation, briefly: boolean): Answer | Promise<Answer>
  /** `key`: whoever gets no answer asks again under it. */
  operate(
    conversation: Conversation,
    operation: unknown,
    by: Person,
    role: Role,
    key?: string,
  ): Answer | Promise<Answer>
}

export interface ConversationRoutesNeeds {
  store: Store
  conversations: Conversations
  workplace: Workplace
  projects: Pick<Projects, 'load' | 'roleOf'>
  clock: Clock
}

/** How long somebody counts as present after they were last heard of. */
const presentMs = 15_000

export const linkOf = (invite: string) => `ridavuz://invite/${invite}`

/**
 * Guards roles that come from a request, for invitations and for role changes. Without 'owner' in
 * it, neither can make a second owner.
 */
export const isRole = (role: unknown): role is Exclude<Role, 'owner'> =>
  role === 'can_approve' || role === 'member' || role === 'viewer'

export function conversationRoutes({
  store,
  conversations,
  workplace,
  projects,
  clock,
}: ConversationRoutesNeeds): Route[] {
  /** By conversation and person: when they were last heard of, and whether they typed. */
  const presence = new Map<string, Map<string, { at: number; typing: boolean }>>()

  // What a route does once `within` has found the conversation and the asker's role in it.
  type Act = (asked: Asked, conversation: Conversation, role: Role) => Answer | Promise<Answer>

  /** For members only, or for the owner; everybody else can't tell that there is such a conversation. */
  const within =
    (act: Act, least: 'anyone' | 'owner' = 'anyone') =>
    (asked: Asked) => {
      // Looked up anew for each request, so a removal or a new role counts from the next one on.
      // An unknown id and a conversation of others give the same 404.
      const found = conversations.find(asked.params.id, asked.person)
      if (!found) return notFound
      if (least === 'owner' && found.role !== 'owner') return problem(403, 'not_allowed')
      return act(asked, found.conversation, found.role)
    }

  // Null means go on. Naming no revision gives 428, another one 409, and both carry the current
  // number, so the caller can look again and retry. The comparison is strict: the text "3" doesn't
  // match the number 3.
  function staleRevision({ revision }: Conversation, known: unknown): Answer | null {
    if (known === undefined)
      return problem(428, 'membership_revision_required', { details: { currentRevision: revision } })
    if (known === revision) return null
    return problem(409, 'membership_revision_stale', { details: { currentRevision: revision } })
  }

  // Looks within the one conversation only, so a member of another isn't found here.
  const memberOf = ({ id }: Conversation, person: string | undefined) =>
    store.get<Member>('select * from members where conversation = ? and person = ?', id, person ?? '')

  return [
    {
      method: 'GET',
      path: '/v1/threads/summary',
      handle: ({ person }) =>
        ok(
          conversations.of(person).map(({ owner, ...conversation }) => ({
            id: conversation.id,
            title: conversation.title,
            preview: conversation.preview,
            updated_at: conversation.updated_at,
            archivedAt: conversation.archived_at,
            ownerDisplayName: conversations.nameOf(owner),
            computerId: conversation.computer,
            role: conversation.role,
            membershipRevision: conversation.revision,
            projectName: conversation.project && projects.load(conversation.project)?.name,
          })),
        ),
    },
    {
      method: 'POST',
      path: '/v1/threads',
      handle({ person, body }) {
        const project = text(body.projectId) ?? null
        // Checked before the computer is prepared, so that a wrong project leaves none behind.
        if (project !== null && !projects.roleOf(project, person)) return problem(404, 'project_not_found')
        // A string is the new computer's id; anything else is the refusal, which goes to the
        // caller as it is. No conversation has been written by then.
        const computer = workplace.add(person, body.computer)
        if (typeof computer !== 'string') return computer
        const id = conversations.begin(person, { title: text(body.title, 200) ?? '', computer, project })
        // Only those settings that `text` accepts are kept; the others are left out rather than
        // stored as null.
        const names = ['model', 'model_provider', 'model_provider_id']
        const settings = Object.fromEntries(
          names.flatMap((name) => (text(body[name]) ? [[name, text(body[name])]] : [])),
        )
        store.run('update conversations set json = ? where id = ?', JSON.stringify({ settings }), id)
        return ok({ id, computerId: computer })
      },
    },
    {
      method: 'GET',
      path: '/v1/threads/{id}',
      handle: within((_, conversation, role) => {
        const { id, title, archived_at: archivedAt, revision, project: projectId } = conversation
        // The conversation's owner, who need not be the person asking.
        const userId = conversations.members(id).find((member) => member.role === 'owner')?.person
        const environment = workplace.environmentOf(conversation)
        const thread = { id, title, archivedAt, userId, environment, projectId, agentId: 'vuzez', kind: 'session' }
        return ok({ thread, membership: { role, revision } })
      }),
    },
    {
      method: 'PATCH',
      path: '/v1/threads/{id}',
      handle: within(({ body }, { id }) => {
        const title = text(body.title, 200)
        // One of the two is enough, and both may come together. A body with neither gets 422
        // instead of an empty success.
        if (title === undefined && typeof body.archived !== 'boolean') return problem(422, 'invalid_change')
        if (title !== undefined) {
          // From now on it is called what the person says.
          store.run("update conversations set title = ?, json = json_remove(json, '$.found') where id = ?", title, id)
        }
        if (typeof body.archived === 'boolean') {
          // True stamps the present time, false clears it. When `archived` is missing, the stored
          // value stays as it was.
          const at = body.archived ? conversations.now() : null
          store.run('update conversations set archived_at = ? where id = ?', at, id)
        }
        return ok()
      }, 'owner'),
    },
    {
      method: 'DELETE',
      path: '/v1/threads/{id}',
      handle: within((_, conversation) => {
        // A running turn goes on writing to the conversation's record, so it has to end or be
        // stopped first.
        if (workplace.isWorking(conversation)) return problem(409, 'still_working')
        // The rows go first, then the computer. `conversation` was loaded before, so its
        // computer's id is still at hand for the second step.
        conversations.remove(conversation.id)
        workplace.remove(conversation)
        return ok()
      }, 'owner'),
    },
    {
      method: 'GET',
      path: '/v1/threads/{id}/people',
      handle: within((_, { id, revision }, role) =>
        ok({
          membershipRevision: revision,
          people: conversations.members(id).map(({ person, role, invited_by }) => ({
            userId: person,
            displayName: conversations.nameOf(person),
            role,
            ...(invited_by && { invitedBy: invited_by }),
          })),
          ...(role === 'owner' && {
            invites: conversations.invites
              .into(id)
              .filter(({ status }) => status === 'pending')
              .map(({ id, role, status, created_at: createdAt, expires_at: expiresAt }) => ({
                ...{ id, role, status, createdAt, expiresAt, link: linkOf(id) },
              })),
          }),
        }),
      ),
    },
    {
      method: 'PATCH',
      path: '/v1/threads/{id}/people/{person}',
      handle: within((asked, conversation) => {
        const { person, body, params } = asked
        // The change must name the revision it was decided on. If the caller saw 3 and somebody
        // has joined since, making it 4, the answer is 409 with 4 and nothing is changed.
        const stale = staleRevision(conversation, ifMatch(asked))
        if (stale) return stale
        const member = memberOf(conversation, params.person)
        // The owner's role can't be changed, not even by the owner, so a conversation doesn't lose
        // its owner this way.
        if (!member || member.role === 'owner') return notFound
        if (!isRole(body.role)) return problem(422, 'invalid_role')
        const { id } = conversation
        store.run('update members set role = ? where conversation = ? and person = ?', body.role, id, member.person)
        const event = { type: 'member.role_changed', userId: member.person, to: body.role }
        // Raises the revision, records the event for everybody and sends a notice to the one
        // concerned, whose open stream then tells them of it.
        conversations.changePeople(id, person, event, { to: member.person, reason: 'role_changed' })
        return ok()
      }, 'owner'),
    },
    {
      // The owner removes somebody, or a member leaves.
      method: 'DELETE',
      path: '/v1/threads/{id}/people/{person}',
      handle: within((asked, conversation, role) => {
        const { person, params } = asked
        // Anyone may take themselves out, a viewer too; taking out somebody else is for the owner.
        if (role !== 'owner' && params.person !== person.id) return problem(403, 'not_allowed')
        const stale = staleRevision(conversation, ifMatch(asked))
        if (stale) return stale
        const member = memberOf(conversation, params.person)
        // The owner can't leave either. Ending the conversation is the deletion route's work.
        if (!member || member.role === 'owner') return notFound
        conversations.removeMember(conversation.id, member.person, person)
        return ok()
      }),
    },
    {
      method: 'GET',
      path: '/v1/threads/{id}/envelopes',
      handle: within(({ person, query, signal }, { id }) => {
        // A missing or unreadable number counts as 0, which gives the record from its beginning.
        const since = Number(query.get('since_seq')) || 0
        // The stream sends what is there and then stays open; without it the caller gets one
        // answer, whose `more` says whether to ask again.
        if (query.get('stream') === '1')
          return { status: 200, stream: (send) => conversations.follow(id, person, since, signal, send) }
        // The record is JSON text already. It goes out as it is, with its type named here, and
        // isn't encoded a second time.
        const headers = { 'content-type': 'application/json; charset=utf-8' }
        return { status: 200, headers, body: conversations.record(id, since) }
      }),
    },
    {
      method: 'GET',
      path: '/v1/threads/{id}/computer',
      handle: within(({ query }, one) => workplace.read(one, query.get('items') === '0')),
    },
    {
      method: 'POST',
      path: '/v1/threads/{id}/computer',
      handle: within(({ person, body, headers }, conversation, role) => {
        // In a conversation that nobody else has joined there is nothing to be out of date about.
        const stale = conversation.revision > 0 ? staleRevision(conversation, body.membershipRevision) : null
        const key = text(headers['idempotency-key'], 256)
        // When the revision is stale the operation isn't run at all. The key goes along so that
        // the workplace can recognise a repeated request.
        return stale ?? workplace.operate(conversation, body.operation, person, role, key)
      }),
    },
    ...(['GET', 'POST'] as const).map(
      (method): Route => ({
        method,
        path: '/v1/threads/{id}/presence',
        handle: within(({ person, body }, { id }) => {
          // The first to be heard of in a conversation creates its map; the others join the same
          // one.
          const here = presence.get(id) ?? new Map<string, { at: number; typing: boolean }>()
          presence.set(id, here)
          // A GET counts as being heard of but says nothing about typing, so the last known value
          // stays. Only a POST changes it.
          const typing = method === 'POST' ? body.typing === true : (here.get(person.id)?.typing ?? false)
          here.set(person.id, { at: clock.elapsed(), typing })
          // Runs after the caller's own entry is written, so they are in the answer themselves.
          // Someone last heard of at 10 000 is still present at 25 000 and gone at 25 001. There
          // is no timer: old entries go when somebody next asks.
          for (const [one, { at }] of here) if (clock.elapsed() - at > presentMs) here.delete(one)
          return ok({ present: [...here].map(([userId, one]) => ({ userId, typing: one.typing })) })
        }),
      }),
    ),
  ]
}
