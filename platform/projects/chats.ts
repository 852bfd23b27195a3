/** Private chats elsewhere that belong to somebody, and the work of a project that each of them opens. */
import { randomUUID } from 'node:crypto'
import type { Person } from '#platform/account/people.ts'
import { type Answer, type Asked, notFound, ok, problem, type Route } from '#platform/http/route.ts'
import type { Store } from '#platform/store/store.ts'
import type { Projects } from './projects.ts'
import { agentOfAll } from './rooms.ts'

export const channels = ['slack', 'telegram'] as const
type Channel = (typeof channels)[number]

/**
 * A row of `chat_links`. `selection` and `conversation` are set together and cleared together by
 * `select`, and `json` holds the fields of `ChatLink` other than the channel.
 */
interface Link {
  id: string
  person: string
  project: string | null
  channel: Channel
  revision: number
  selection: string | null
  conversation: string | null
  json: string
}

export interface ChatLink {
  channel: Channel
  /** Who the person is there. */
  actorId: string
  workspaceLabel: string | null
}

/**
 * The link starts at revision 1 with nothing chosen, so the first choice has to send revision 1
 * and no previous selection.
 */
export function addChatLink(store: Store, { id: person }: Pick<Person, 'id'>, project: string, link: ChatLink): string {
  const id = randomUUID()
  const { channel, ...about } = link
  store.run(
    'insert into chat_links (id, person, project, channel, revision, json) values (?, ?, ?, ?, 1, ?)',
    ...[id, person, project, channel, JSON.stringify(about)],
  )
  return id
}

export function chatRoutes({ store, projects }: { store: Store; projects: Projects }): Route[] {
  const linksOf = ({ id }: Person) => store.all<Link>('select * from chat_links where person = ? order by rowid', id)

  /** Null when it is gone, or works for another project by now. */
  function workOf({ conversation, project }: Link) {
    // The root is the conversation's earliest message in the room that is not itself a reply. The
    // join on the project gives no row for a conversation that is gone or has moved elsewhere.
    const found = store.get<{ root: string; turn: string | null }>(
      `select room_messages.id as root, turn from room_messages join conversations c on c.id = conversation
       where conversation = ? and c.project = ? and root is null order by n limit 1`,
      ...[conversation, project],
    )
    if (!found) return null
    const status = found.turn === null ? 'idle' : 'running'
    const work = { projectId: project, rootId: found.root, runId: conversation, threadId: conversation }
    return { ...work, agentId: agentOfAll.id, status }
  }

  function selectionOf(link: Link) {
    // Looked up anew each time, so a link can keep its `selectionId` while `work` and `command`
    // are null because the conversation is gone.
    const work = link.selection === null ? null : workOf(link)
    const command = work && `open-work ${link.selection}`
    return { configurationRevision: link.revision, selectionId: link.selection, work, command }
  }

  // Chooses work for a link, or clears the choice when `target` is null. The caller must name both
  // the revision and the selection it last saw: after a first choice the revision is 2, so sending
  // 1 again answers 409 and changes nothing.
  function select(
    link: Link,
    person: Person,
    { configurationRevision, previousSelectionId, target }: Asked['body'],
  ): Answer {
    if (configurationRevision !== link.revision || (previousSelectionId ?? null) !== link.selection)
      return problem(409, 'selection_changed')
    // A missing `target` becomes an empty object, so its `threadId` is undefined, matches no
    // conversation and ends in 422. It takes an explicit null to clear a choice.
    const { threadId, rootId } = (target ?? {}) as Record<string, unknown>
    const selected = target === null ? null : { ...link, conversation: String(threadId) }
    const isOwn = projects.conversationsOf(link.project ?? '', person).some(({ id }) => id === threadId)
    // The conversation must be among the person's own in this project, and the root sent along
    // must be the one found for it now. `workOf` gets a copy of the link with the wanted
    // conversation, since nothing is stored yet.
    if (selected && (!isOwn || workOf(selected)?.rootId !== rootId)) return problem(422, 'invalid_target')
    const changed = { selection: selected && randomUUID(), conversation: selected?.conversation ?? null }
    store.run(
      'update chat_links set revision = revision + 1, selection = ?, conversation = ? where id = ?',
      ...[changed.selection, changed.conversation, link.id],
    )
    return ok(selectionOf({ ...link, ...changed, revision: link.revision + 1 }))
  }

  return [
    {
      method: 'GET',
      path: '/api/integrations/channels/work-destinations',
      handle: ({ person }) =>
        ok({
          destinations: linksOf(person).map(({ id, project, channel, json }) => ({
            ...{ channel, linkId: id, projectId: project, botUsername: 'ridavuz', ...JSON.parse(json) },
            ...{ agentId: agentOfAll.id, agentName: agentOfAll.name },
          })),
        }),
    },
    ...channels.flatMap((channel) =>
      (['GET', 'PUT'] as const).map(
        (method): Route => ({
          method,
          path: `/api/integrations/channels/${channel}/connect/{id}/work`,
          handle({ person, params, body }) {
            // Looked for among the person's own links, so somebody else's id, or an id under the
            // wrong channel, answers as not found.
            const link = linksOf(person).find((one) => one.id === params.id && one.channel === channel)
            if (!link) return notFound
            return method === 'GET' ? ok(selectionOf(link)) : select(link, person, body)
          },
        }),
      ),
    ),
    {
      method: 'GET',
      path: '/api/runs/{id}',
      handle({ person, params }) {
        // A run's id is that of its conversation, and it is found here just for the conversation's
        // owner.
        const run = store.get<{ title: string; project: string | null; updated_at: string }>(
          `select title, project, updated_at from conversations join members on conversation = id
           where id = ? and person = ? and role = 'owner'`,
          ...[params.id ?? '', person.id],
        )
        if (!run) return notFound
        const { title, project: projectId, updated_at: updatedAt } = run
        return ok({ run: { id: params.id, threadId: params.id, projectId, agentId: agentOfAll.id, title, updatedAt } })
      },
    },
  ]
}
