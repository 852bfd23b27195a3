/** What people bring together here: conversations about one goal, what the agent should know there, and who takes part. */
import { randomUUID } from 'node:crypto'
import type { Clock } from '#core/clock.ts'
import { createInvites, forgetInvites } from '#platform/account/invites.ts'
import type { People, Person } from '#platform/account/people.ts'
import type { Store } from '#platform/store/store.ts'

/**
 * `add` writes the owner's row. An accepted invite brings in the role it carries, and the type
 * given to `createInvites` below allows only 'member' there.
 */
export type ProjectRole = 'owner' | 'member'

/**
 * What a person may set. All of it lives in the json column, so a new field needs no new column,
 * but it does need a limit in `most` and an empty value where the POST route creates a project.
 */
export interface ProjectFields {
  name: string
  description: string
  instructions: string
  defaultRepoProvider: string
  defaultRepo: string
  defaultBranch: string
}

/**
 * The json column holds all of this but `updatedAt`, which has its own column and is put back in
 * by `read`.
 */
export interface Project extends ProjectFields {
  id: string
  /**
   * Null until there are instructions. After that it moves only when their text really changes,
   * and emptying them counts as a change.
   */
  instructionsUpdatedAt: string | null
  createdAt: string
  updatedAt: string
}

/**
 * The names are those of the columns, since rows come straight from `select *`. The routes rename
 * them for the client.
 */
export interface ProjectNote {
  id: string
  kind: string
  content: string
  revision: number
  created_at: string
  updated_at: string
}

/** What a conversation has left for those after it. */
export interface Answered {
  /**
   * The conversation's id: an answer has no other here.
   */
  id: string
  title: string
  answer: string
  updated_at: string
}

export interface ProjectMember {
  person: string
  role: ProjectRole
  joined_at: string
}

export type Projects = ReturnType<typeof createProjects>

/** All that hangs on a project by its id. */
const parts = [
  ...['project_people', 'project_notes', 'project_files', 'project_programs', 'project_answers'],
  ...['room_messages', 'reply_watches', 'reply_notices', 'program_runs'],
]

/**
 * Nothing is cached: each call reads the tables again. A project or role that a caller holds is a
 * snapshot, and a write leaves it out of date.
 */
export function createProjects({ store, people, clock }: { store: Store; people: People; clock: Clock }) {
  const now = () => new Date(clock.now()).toISOString()
  const invites = createInvites<'member'>('project', { store, clock })
  // The column comes last in the spread, so it wins over an `updatedAt` that the json might hold.
  const read = (row: { json: string; updated_at: string } | undefined): Project | null =>
    row ? { ...JSON.parse(row.json), updatedAt: row.updated_at } : null

  const load = (id: string) => read(store.get('select json, updated_at from projects where id = ?', id))
  // Undefined for whoever doesn't take part, and for an unknown project. `withinProject` lets
  // people in or keeps them out by this alone.
  const roleOf = (id: string, { id: person }: Pick<Person, 'id'>) =>
    store.get<{ role: ProjectRole }>('select role from project_people where project = ? and person = ?', id, person)
      ?.role

  /** Two changes never have the same time, or the second would not see the first. */
  function change({ id, updatedAt, ...project }: Project, fields: Partial<ProjectFields>): Project {
    // With `updatedAt` at 12:00:00.500 and the clock at .500 or behind it, the change gets .501.
    // The PATCH route compares these strings for equality, so a repeated time would let an
    // outdated change through.
    const at = new Date(Math.max(clock.now(), Date.parse(updatedAt) + 1)).toISOString()
    const isTold = fields.instructions !== undefined && fields.instructions !== project.instructions
    // `id` was taken out of `project` above and has to be put back. `updatedAt` was taken out too
    // and stays out, as it belongs to the column. New fields follow the old ones and so replace
    // them.
    const json = { ...project, id, ...fields, ...(isTold && { instructionsUpdatedAt: at }) }
    store.run('update projects set json = ?, updated_at = ? where id = ?', JSON.stringify(json), at, id)
    return load(id)!
  }

  // A row that clashes with one already there is skipped without an error, so the first role and
  // time of joining stand.
  const join = (id: string, person: string, role: ProjectRole) =>
    store.run(
      'insert or ignore into project_people (project, person, role, joined_at) values (?, ?, ?, ?)',
      ...[id, person, role, now()],
    )

  function remove(id: string) {
    // Hearts know only their message, not the project, so they must go while the messages can
    // still be looked up.
    store.run('delete from room_hearts where message in (select id from room_messages where project = ?)', id)
    // A table's name can't be a bound parameter, so it goes into the text, from the constant list
    // above. A new table with a `project` column belongs in that list, or its rows stay behind.
    for (const table of parts) store.run(`delete from ${table} where project = ?`, id)
    // Conversations outlive the project and are only detached from it.
    store.run('update conversations set project = null where project = ?', id)
    store.run('update chat_links set project = null, selection = null, conversation = null where project = ?', id)
    forgetInvites(store, { target: id })
    store.run('delete from projects where id = ?', id)
  }

  /** They read nothing more there, and wait for nobody. Nobody waits for them either. */
  function leave(id: string, person: string) {
    // Only waits still without an answer lose their actor. The higher revision makes `setWatch`
    // refuse a client that still shows the old state.
    store.run(
      `update reply_watches set actor = null, revision = revision + 1
       where project = ? and actor = ? and matched is null`,
      ...[id, person],
    )
    // Their messages and hearts aren't touched, so threads stay whole for the others.
    for (const table of ['project_people', 'reply_watches', 'reply_notices'])
      store.run(`delete from ${table} where project = ? and person = ?`, id, person)
  }

  /** False when it is for somebody else, or no longer good. */
  function answer(id: string, person: Person, joins: boolean): boolean {
    const invite = invites.find(id)
    // An unknown id and somebody else's invite give the same answer, so the asker can't tell them
    // apart.
    if (!invite || !invites.isFor(invite, person)) return false
    // Whoever has joined with it may not have heard so, and asks again.
    if (joins && invite.status === 'accepted' && roleOf(invite.target, person)) return true
    // Refusing needs an open invite too. Whoever accepted once and has since left also ends up
    // here, because `roleOf` no longer finds them.
    if (!invites.isOpen(invite)) return false
    invites.settle(id, joins ? 'accepted' : 'revoked')
    if (joins) join(invite.target, person.id, invite.role)
    return true
  }

  return {
    now,
    load,
    roleOf,
    change,
    remove,
    leave,
    join,
    invites,
    /** By its id, or else the newest of that name. */
    named: (name: string) =>
      load(name) ??
      read(
        store.get(
          "select json, updated_at from projects where json ->> '$.name' = ? collate nocase order by n desc limit 1",
          name,
        ),
      ),
    addFile(id: string, { name, mime, content }: { name: string; mime: string; content: string }): string {
      const file = randomUUID()
      // The size counts bytes in UTF-8, not characters: 'é' is stored with size 2 and content
      // 'w6k='.
      const bytes = Buffer.from(content)
      store.run(
        'insert into project_files (id, project, name, mime, size, updated_at, content) values (?, ?, ?, ?, ?, ?, ?)',
        ...[file, id, name, mime, bytes.length, now(), bytes.toString('base64')],
      )
      return file
    },
    // Falls back to the id when there is no such person, so there is always something to show.
    nameOf: (person: string) => people.find(person)?.name ?? person,
    add(owner: Pick<Person, 'id'>, fields: ProjectFields): Project {
      const id = randomUUID()
      // Empty instructions count as none, so their time starts as null.
      const json = { id, ...fields, instructionsUpdatedAt: fields.instructions ? now() : null, createdAt: now() }
      store.run('insert into projects (id, updated_at, json) values (?, ?, ?)', id, now(), JSON.stringify(json))
      // Without this row nobody could open the project, and `ownerOf` would fail.
      join(id, owner.id, 'owner')
      return load(id)!
    },
    /** The newest first. */
    of: ({ id }: Person, role: ProjectRole) =>
      store
        .all<{ json: string; updated_at: string }>(
          `select json, updated_at from projects join project_people on project = id
           where person = ? and role = ? order by projects.n desc`,
          ...[id, role],
        )
        .map((row) => read(row)!),
    members: (id: string) =>
      store.all<ProjectMember>('select person, role, joined_at from project_people where project = ? order by n', id),
    // Expects an owner's row and an account behind it. `forget` keeps to that by removing a
    // project together with its owner.
    ownerOf(id: string): Person {
      const owner = "select person from project_people where project = ? and role = 'owner'"
      return people.find(store.get<{ person: string }>(owner, id)!.person)!
    },
    /** A person's own: nobody else's conversations concern them. */
    conversationsOf: (id: string, { id: person }: Pick<Person, 'id'>) =>
      store.all<{ id: string; title: string; preview: string; updated_at: string }>(
        `select id, title, preview, updated_at from conversations join members on conversation = id
         where project = ? and person = ? and role = 'owner' and archived_at is null order by updated_at desc`,
        ...[id, person],
      ),
    // Only answers from conversations this person owns. An empty or null title gives way to the
    // preview.
    answersOf: (id: string, { id: person }: Pick<Person, 'id'>) =>
      store.all<Answered>(
        `select a.conversation as id, coalesce(nullif(title, ''), preview) as title, answer, a.updated_at from project_answers a
         join conversations c on c.id = a.conversation join members m on m.conversation = a.conversation
         where a.project = ? and person = ? and role = 'owner' order by a.updated_at desc`,
        ...[id, person],
      ),
    notes: (id: string) => store.all<ProjectNote>('select * from project_notes where project = ? order by n', id),
    addNote(id: string, kind: string, content: string): ProjectNote {
      const note = randomUUID()
      store.run(
        `insert into project_notes (id, project, kind, content, revision, created_at, updated_at)
         values (?, ?, ?, ?, 1, ?, ?)`,
        ...[note, id, kind, content, now(), now()],
      )
      return store.get<ProjectNote>('select * from project_notes where id = ?', note)!
    },
    /** For the page on which people answer. */
    invitations: {
      // Expects the project of each invite to exist, which is why `remove` also forgets invites.
      // An inviter who can't be found gives null here, not an id as in `nameOf`.
      of: (person: Person) =>
        invites.to(person).map(({ id, target, role, inviter }) => ({
          ...{ id, into: load(target)!.name, as: role, by: people.find(inviter)?.name ?? null },
        })),
      answer: (id: string, person: Person, joins: boolean) => void answer(id, person, joins),
    },
    answer,
    /** Their account ends. What they have said to others stays there. */
    forget(person: Person) {
      for (const { project, role } of store.all<{ project: string; role: ProjectRole }>(
        'select project, role from project_people where person = ?',
        person.id,
      )) {
        // The project goes for all its members, not just for the owner. Where the person is only a
        // member, the project stays.
        if (role === 'owner') remove(project)
        else leave(project, person.id)
      }
      store.run('delete from chat_links where person = ?', person.id)
    },
  }
}
