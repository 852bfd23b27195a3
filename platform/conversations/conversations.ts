/** Conversations that are held here: who is in them, and the numbered record of all that happens there. */
import { randomUUID } from 'node:crypto'
import { type Clock, onTheBeat } from '#core/clock.ts'
import type { Author } from '#core/engine/turns.ts'
import { createSignal, type Signal } from '#core/signal.ts'
import { createInvites, forgetInvites } from '#platform/account/invites.ts'
import type { People, Person } from '#platform/account/people.ts'
import type { SendEvent } from '#platform/http/route.ts'
import type { Store } from '#platform/store/store.ts'

export type Role = 'owner' | 'can_approve' | 'member' | 'viewer'

export interface Member {
  person: string
  role: Role
  invited_by: string | null
}

export interface Conversation {
  id: string
  title: string
  preview: string
  updated_at: string
  archived_at: string | null
  /** Rises whenever people or roles change. */
  revision: number
  computer: string
  /** The one of the account's projects that it belongs to. */
  project: string | null
}

/** Something that concerns one person's place in a conversation, and is no part of its record. */
export interface Notice {
  to: string
  reason: 'role_changed' | 'removed'
}

/** What has happened. The Engine's own events come as they are. */
export interface Entry {
  source: 'engine' | 'platform'
  event: unknown
  actor?: Person | undefined
  /** The item whose text grows by it. */
  pieceOf?: string | undefined
}

export type Conversations = ReturnType<typeof createConversations>

const quietMs = 20_000
const atOnce = 500
/** In characters. One entry may be as large again. */
const largestPart = 8_000_000
const columns = 'id, title, preview, updated_at, archived_at, revision, computer, project'

/** An entry as it goes out, after the one that was `told` before it. */
const envelopeOf = (cursor: number, told: number, json: string) =>
  `{"cursor":${cursor},"previous_cursor":${told || null},${json.slice(1)}`

export const authorOf = ({ id, name }: Person) => ({ id, name })

export function createConversations({ store, people, clock }: { store: Store; people: People; clock: Clock }) {
  const followers = new Map<string, Signal<[Notice?]>>()
  const now = () => new Date(clock.now()).toISOString()

  function heard(id: string) {
    const signal = followers.get(id) ?? createSignal<[Notice?]>()
    followers.set(id, signal)
    return signal
  }

  const load = (id: string) => store.get<Conversation>(`select ${columns} from conversations where id = ?`, id) ?? null
  const roleOf = (id: string, { id: person }: Person) =>
    store.get<{ role: Role }>('select role from members where conversation = ? and person = ?', id, person)?.role

  /** Adds to the record, and tells whoever follows it. */
  function tell(id: string, { source, event, actor, pieceOf }: Entry) {
    store.write(() => {
      const { revision } = load(id)!
      const told = { membership_revision: revision, source, event, ...(actor && { actor: authorOf(actor) }) }
      store.run(
        `insert into envelopes select ?, ifnull(max(cursor), 0) + 1, ?, ? from envelopes where conversation = ?`,
        ...[id, pieceOf ?? null, JSON.stringify(told), id],
      )
      store.run('update conversations set updated_at = ? where id = ?', now(), id)
      store.afterwards(() => followers.get(id)?.tell())
    })
  }

  const after = (id: string, cursor: number) =>
    store.all<{ cursor: number; json: string }>(
      'select cursor, json from envelopes where conversation = ? and cursor > ? order by cursor limit ?',
      ...[id, cursor, atOnce],
    )

  /** People or roles are others now; whoever names the old revision must look again. */
  function changePeople(id: string, by: Person, event: Record<string, unknown>, notice?: Notice) {
    store.run('update conversations set revision = revision + 1 where id = ?', id)
    tell(id, { source: 'platform', event: { ...event, timestamp: now() }, actor: by })
    if (notice) store.afterwards(() => followers.get(id)?.tell(notice))
  }

  return {
    tell,
    now,
    load,
    roleOf,
    changePeople,
    invites: createInvites<Exclude<Role, 'owner'>>('conversation', { store, clock }),
    /** They were sent away, or leave by themselves. */
    removeMember(id: string, member: string, by: Person) {
      store.run('delete from members where conversation = ? and person = ?', id, member)
      // What they have said and nobody has heard yet goes with them: pages take it off the queue.
      store.run(
        "update messages set state = 'dropped' where conversation = ? and person = ? and state in ('new', 'waiting')",
        ...[id, member],
      )
      const type = member === by.id ? 'member.left' : 'member.removed'
      const displayName = people.find(member)?.name
      changePeople(id, by, { type, userId: member, displayName }, { to: member, reason: 'removed' })
    },
    /** One that was begun elsewhere keeps its id. */
    begin(
      owner: Person,
      given: Pick<Conversation, 'title' | 'computer'> & Partial<Pick<Conversation, 'id' | 'project'>>,
    ): string {
      const { title, computer, project = null, id = randomUUID() } = given
      store.write(() => {
        store.run(
          "insert into conversations (id, title, preview, updated_at, computer, project) values (?, ?, '', ?, ?, ?)",
          ...[id, title, now(), computer, project],
        )
        store.run("insert into members (conversation, person, role) values (?, ?, 'owner')", id, owner.id)
      })
      return id
    },
    /** The newest first. */
    of: (person: Person) =>
      store.all<Conversation & { role: Role; owner: string | null }>(
        `select ${columns}, role, (select person from members where conversation = id and role = 'owner') as owner
         from conversations join (select conversation, role from members where person = ?) on conversation = id
         order by updated_at desc`,
        person.id,
      ),
    find(id: string | undefined, person: Person): { conversation: Conversation; role: Role } | null {
      const role = id === undefined ? undefined : roleOf(id, person)
      return role ? { conversation: load(id!)!, role } : null
    },
    members: (id: string) =>
      store.all<Member>('select person, role, invited_by from members where conversation = ? order by n', id),
    /** As the agent and the others are told of them. */
    speaker(id: string, person: Person): Author {
      const isAlone = store.all('select n from members where conversation = ? limit 2', id).length < 2
      return { ...authorOf(person), ...(isAlone && { alone: true }) }
    },
    nameOf: (person: string | null) => (person === null ? null : (people.find(person)?.name ?? null)),
    remove(id: string) {
      store.write(() => {
        const members = store.all<Member>('select person from members where conversation = ?', id)
        for (const table of [
          'members',
          'envelopes',
          'messages',
          'files',
          'project_answers',
          'program_runs',
          'kept_artifacts',
        ])
          store.run(`delete from ${table} where conversation = ?`, id)
        forgetInvites(store, { target: id })
        store.run('delete from conversations where id = ?', id)
        // Whoever asks for it again, under the same key, gets one that is there.
        store.run("delete from operations where answer ->> '$.body.id' = ?", id)
        store.afterwards(() => {
          for (const { person } of members) followers.get(id)?.tell({ to: person, reason: 'removed' })
          followers.delete(id)
        })
      })
    },
    /** What came after `since`, as much as fits into one answer. It is text already, and there can be a lot of it. */
    record(id: string, since: number): string {
      const envelopes: string[] = []
      const answer = (more: boolean) => `{"envelopes":[${envelopes.join()}],"more":${more}}`
      let [told, size] = [since, 0]
      while (size < largestPart) {
        const entries = after(id, told)
        for (const { cursor, json } of entries) {
          envelopes.push(envelopeOf(cursor, told, json))
          told = cursor
          size += json.length
          if (size >= largestPart) break
        }
        if (entries.length < atOnce && size < largestPart) return answer(false)
      }
      return answer(true)
    },
    /**
     * Sends what came after `since`, then what comes, until the reader leaves or has to. Each names the one that was sent
     * before it: pieces of a text that is whole by now are left out.
     */
    async follow(id: string, person: Person, since: number, signal: AbortSignal, send: SendEvent) {
      let told = since
      let isWoken = false
      let wake = () => {}
      const notices: Notice[] = []
      const stir = (notice?: Notice) => {
        if (notice?.to === person.id) notices.push(notice)
        isWoken = true
        wake()
      }
      const off = heard(id).on(stir)
      // Silence would look like a line that is dead.
      const untilSign = () => onTheBeat(clock, quietMs, quietMs)
      let calm = clock.after(untilSign(), function breathe() {
        void send('stream.progress', '{}')
        calm = clock.after(untilSign(), breathe)
      })
      const leave = () => stir()
      signal.addEventListener('abort', leave, { once: true })
      try {
        while (!signal.aborted) {
          isWoken = false
          for (const { reason } of notices.splice(0)) {
            await send('membership.changed', JSON.stringify({ reason }))
            if (reason === 'removed') return
          }
          const entries = after(id, told)
          for (const { cursor, json } of entries) {
            await send('envelope', envelopeOf(cursor, told, json))
            told = cursor
            if (signal.aborted) return
          }
          if (entries.length || isWoken) continue
          await new Promise<void>((done) => {
            wake = done
          })
        }
      } finally {
        off()
        calm()
        signal.removeEventListener('abort', leave)
        if (followers.get(id)?.listeners === 0) followers.delete(id)
      }
    },
  }
}
