/** Each project has a room: people write there, and agents too, and whoever waits for an answer is told once. */
import { randomUUID } from 'node:crypto'
import type { Person } from '#platform/account/people.ts'
import { type Answer, notFound, ok, problem, type Route } from '#platform/http/route.ts'
import type { Store } from '#platform/store/store.ts'
import type { Project, Projects } from './projects.ts'
import { shownPeople, withinProject } from './routes.ts'

/**
 * A row as stored. With `root` null the message opens a thread; otherwise `root` is the id of the
 * message that did.
 */
export interface RoomMessage {
  n: number
  id: string
  project: string
  root: string | null
  author_kind: 'user' | 'agent'
  /**
   * A person's id, or that of `agentOfAll` when `author_kind` is 'agent'.
   */
  author: string
  body: string
  created_at: string
  /** What works on it. */
  conversation: string | null
}

/**
 * One person's wait in one thread. With `actor` null they wait for nobody; with `actor` set and
 * `matched` null they still wait; once answered, `matched` is the id of the message that did it.
 */
interface Watch {
  actor: string | null
  revision: number
  matched: string | null
}

/**
 * Without `root` it opens a new thread, and without `at` it gets the present time.
 */
export interface Said {
  body: string
  root?: string | null
  conversation?: string | null | undefined
  at?: string
}

/** Every conversation is worked on by its owner's own agent. */
export const agentOfAll = { id: 'vuzez', name: 'Vuzez' }

/**
 * Both code points count. The reaction route compares whole strings, so the first one alone is
 * refused.
 */
const heart = '\u2764\uFE0F'
/**
 * Counts the messages that open threads; replies don't use up the page.
 */
const atOnce = 20
const longestTitle = 140

/**
 * Worked out from the project's id and not stored: '1a2b-3c' gives 'wr_1a2b3c'.
 */
const roomOf = (project: string) => `wr_${project.replaceAll('-', '')}`
/**
 * 'Plan\nand more' gives 'Plan'. Splitting always yields at least one piece, so an empty body
 * gives an empty title.
 */
const firstLine = (body: string) => body.split('\n', 1)[0]!.slice(0, longestTitle)

/** `by`: who says it, a person or `agentOfAll`. */
export function addMessage(store: Store, project: string, by: Pick<Person, 'id'>, said: Said): string {
  const id = `pm_${randomUUID().replaceAll('-', '')}`
  const { body, root = null, conversation = null, at = new Date().toISOString() } = said
  // Compares the object itself, not its id: a copy of `agentOfAll` would be stored as a user.
  const isOfAgent = by === agentOfAll
  // The message, the notices about it and the end of the waiting belong together, so they share
  // one write.
  store.write(() => {
    store.run(
      `insert into room_messages (id, project, root, author_kind, author, body, created_at, conversation)
       values (?, ?, ?, ?, ?, ?, ?, ?)`,
      ...[id, project, root, isOfAgent ? 'agent' : 'user', by.id, body, at, conversation],
    )
    // Nobody can be waiting in a thread that has only just begun, and `setWatch` accepts only
    // people of the project as the one waited for, so an agent's message answers no wait.
    if (root === null || isOfAgent) return
    // Shared by the query and the update, so that exactly those who get a notice stop waiting. The
    // query must come first: once `matched` is set, the condition finds nobody.
    const waiting = 'root = ? and actor = ? and matched is null'
    for (const { person } of store.all<{ person: string }>(
      `select person from reply_watches where ${waiting}`,
      ...[root, by.id],
    )) {
      store.run(
        'insert into reply_notices (id, person, project, root, message, created_at) values (?, ?, ?, ?, ?, ?)',
        ...[randomUUID(), person, project, root, id, at],
      )
    }
    // Say a watch stands at revision 1. The first reply sets `matched` and makes it 2; a second
    // reply by the same person finds `matched` filled and brings no further notice.
    store.run(`update reply_watches set matched = ?, revision = revision + 1 where ${waiting}`, id, root, by.id)
  })
  return id
}

/**
 * Takes whatever the request held: a missing id becomes the text 'undefined', which matches no
 * message. Asking for the project as well keeps messages of other projects out of reach.
 */
const find = (store: Store, project: string, message: unknown) =>
  store.get<RoomMessage>('select * from room_messages where id = ? and project = ?', String(message), project)

/** A message that others can answer. */
export function findRoot(store: Store, project: string, message: unknown): RoomMessage | undefined {
  // The id of a reply is treated like an unknown one, so routes that go through here keep threads
  // one level deep.
  const found = find(store, project, message)
  return found?.root === null ? found : undefined
}

export function roomRoutes({ store, projects }: { store: Store; projects: Projects }): Route[] {
  const within = withinProject(projects)
  const rootOf = ({ id }: Project, message: unknown) => findRoot(store, id, message)

  // Asks the store anew for the hearts of each message, and for the replies of each one that opens
  // a thread, so the cost grows with the length of the list.
  function shown({ id, project, root, author_kind: kind, author, body, created_at: createdAt }: RoomMessage) {
    const hearts = store.all<{ person: string }>('select person from room_hearts where message = ?', id)
    const authors = hearts.map(({ person }) => ({ kind: 'user', ref: person }))
    const replies = 'select count(*) as count from room_messages where project = ? and root = ?'
    // Replies have no replies of their own, so nothing is counted for them.
    const { count: replyCount } = root ? { count: 0 } : store.get<{ count: number }>(replies, project, id)!
    const name = kind === 'agent' ? agentOfAll.name : projects.nameOf(author)
    return {
      ...{ id, workroomId: roomOf(project), threadId: root, author: { kind, ref: author, name }, body, createdAt },
      thread: root === null ? { title: firstLine(body), replyCount } : null,
      reactions: authors.length ? [{ emoji: heart, count: authors.length, authors }] : [],
    }
  }

  // No row looks like a watch on nobody at revision 0, so a person's first change must expect 0.
  function watchOf(root: string, { id }: Person) {
    const watch = store.get<Watch>('select * from reply_watches where root = ? and person = ?', root, id)
    return { actorId: watch?.actor ?? null, revision: watch?.revision ?? 0, matchedId: watch?.matched ?? null }
  }

  function setWatch(project: Project, root: string, person: Person, body: Record<string, unknown>): Answer {
    const { revision } = watchOf(root, person)
    const { actorId: actor = null, expectedRevision } = body
    // Unlike the project's PATCH, this insists on the expected revision: leaving it out is refused
    // as well.
    if (expectedRevision !== revision) return problem(409, 'reply_watch_changed')
    // One can wait only for somebody else who takes part in the project. Null, or no `actorId` at
    // all, ends the waiting.
    const isOther = typeof actor === 'string' && actor !== person.id && projects.roleOf(project.id, { id: actor })
    if (actor !== null && !isOther) return problem(422, 'invalid_person')
    // Replaces the whole row, and `matched` isn't among the columns, so an earlier answer is
    // dropped and the wait can begin again. The row stays even when `actor` is null, so the
    // revision goes on rising instead of falling back to 0.
    store.run(
      'insert or replace into reply_watches (root, person, project, actor, revision) values (?, ?, ?, ?, ?)',
      ...[root, person.id, project.id, actor as string | null, revision + 1],
    )
    return ok({ watch: watchOf(root, person) })
  }

  return [
    {
      method: 'GET',
      path: '/api/projects/{id}/room',
      handle: within(({ person, query }, project, role) => {
        // The id of a message that opens a thread, usually the oldest one the client has.
        const before = query.get('before')
        const end = before === null ? undefined : rootOf(project, before)
        if (before !== null && !end) return notFound
        // Asks for one more than it shows: 21 rows mean that there are older ones, while 20 or
        // fewer mean that this is the end.
        const found = store.all<RoomMessage>(
          'select * from room_messages where project = ? and root is null and n < ? order by n desc limit ?',
          ...[project.id, end?.n ?? Number.MAX_SAFE_INTEGER, atOnce + 1],
        )
        // The rows come newest first, so the extra one cut off is the oldest. Turning the rest
        // round lets the page read downwards in time. With 45 threads, the pages hold 20, 20 and
        // 5.
        return ok({
          ...{ viewer: { kind: 'user', ref: person.id }, role, people: shownPeople(projects, project.id) },
          ...{ workroomId: roomOf(project.id), hasMore: found.length > atOnce },
          messages: found.slice(0, atOnce).reverse().map(shown),
        })
      }),
    },
    {
      method: 'POST',
      path: '/api/projects/{id}/room/messages/{message}/reactions',
      handle: within(({ person, body, params }, project) => {
        // Uses `find` and not `rootOf`, since replies can have hearts too.
        const message = find(store, project.id, params.message)
        if (!message) return notFound
        if (body.emoji !== heart || typeof body.present !== 'boolean') return problem(422, 'invalid_reaction')
        // Both statements take the same values in the same order, so one call serves both. The
        // request says how it should end up rather than asking for a switch, so it can be
        // repeated.
        const change = body.present
          ? 'insert or ignore into room_hearts (message, person) values (?, ?)'
          : 'delete from room_hearts where message = ? and person = ?'
        store.run(change, message.id, person.id)
        return ok({ message: shown(message) })
      }),
    },
    {
      method: 'GET',
      path: '/api/projects/{id}/room/threads/{root}',
      handle: within(({ params }, project) => {
        const root = rootOf(project, params.root)
        if (!root) return notFound
        const replies = store.all<RoomMessage>(
          'select * from room_messages where project = ? and root = ? order by n',
          ...[project.id, root.id],
        )
        return ok({ root: shown(root), replies: replies.map(shown) })
      }),
    },
    ...(['GET', 'PUT'] as const).map(
      (method): Route => ({
        method,
        path: '/api/projects/{id}/room/threads/{root}/reply-watch',
        handle: within(({ person, params, body }, project) => {
          const root = rootOf(project, params.root)
          if (!root) return notFound
          return method === 'GET' ? ok({ watch: watchOf(root.id, person) }) : setWatch(project, root.id, person, body)
        }),
      }),
    ),
    {
      method: 'GET',
      path: '/api/projects/{id}/room/sessions',
      handle: within(({ person }, { id }) => {
        // Leaves out archived conversations and those of other people.
        const own = new Set(projects.conversationsOf(id, person).map((one) => one.id))
        const roots = store.all<RoomMessage>(
          'select * from room_messages where project = ? and root is null and conversation is not null order by n',
          id,
        )
        // Each match gives a pair inside a list; `flatMap` takes off the outer list and leaves the
        // pair for `Object.fromEntries`. Threads that other people's conversations work on are
        // left out without a word.
        const threads = roots.flatMap((one) => (own.has(one.conversation!) ? [[one.id, one.conversation]] : []))
        return ok({ sessions: { threads: Object.fromEntries(threads) } })
      }),
    },
    {
      method: 'GET',
      path: '/api/customer-operations',
      // Spans all projects, so it asks by person and not through `within`. `leave` deletes a
      // person's notices, so those of a project they have left don't turn up here.
      handle: ({ person }) =>
        ok({
          customerOperations: {
            notifications: store
              .all<{ id: string; project: string; root: string; message: string; created_at: string }>(
                'select * from reply_notices where person = ? order by n desc limit 100',
                person.id,
              )
              .map(({ id, project, root, message, created_at: createdAt }) => ({
                ...{ id, type: 'room_reply', state: 'unread', createdAt },
                metadata: { projectId: project, threadRootId: root, messageId: message },
              })),
          },
        }),
    },
  ]
}
