/** What people say to the agent of a conversation, written down until it has heard it. */
import type { People, Person } from '#platform/account/people.ts'
import { authorOf, type Conversations } from '#platform/conversations/conversations.ts'
import type { Store } from '#platform/store/store.ts'

export interface Message {
  n: number
  id: string
  conversation: string
  person: string
  /** 'waiting': and everybody knows. 'handing': it may have arrived. */
  state: 'new' | 'waiting' | 'handing' | 'taken' | 'dropped'
  turn: string | null
  json: string
}

export interface Said {
  prompt: string
  /** Who answers from now on. */
  model?: Record<string, string> | undefined
  effort?: string | undefined
  images?: { mime: string; dataBase64: string }[] | undefined
  /** Where the files lie there that it has brought along. */
  files?: string[] | undefined
  /** It is for the others, whatever the agent does: nothing waits for its end, and it waits for nothing. */
  isAside?: boolean
}

export interface QueueNeeds {
  store: Store
  people: People
  conversations: Conversations
}

export type Queue = ReturnType<typeof createQueue>

const cut = (words: string) => words.slice(0, 200)

export const saidIn = ({ json }: Message) => JSON.parse(json) as Said

export function createQueue({ store, people, conversations }: QueueNeeds) {
  const find = (id: string) => store.get<Message>('select * from messages where id = ?', id)
  const mark = ({ n }: Message, state: Message['state']) =>
    store.run('update messages set state = ? where n = ?', state, n)
  const remove = ({ n }: Message) => store.run('delete from messages where n = ?', n)

  /** Until it has a name, a conversation goes by what was said there first. */
  const callBy = (said: Message) =>
    store.run(
      "update conversations set preview = ? where id = ? and preview = ''",
      ...[cut(saidIn(said).prompt), said.conversation],
    )

  function tellOf(id: string, type: string, entryId: string, person: Person | null, more: object) {
    const author = person && authorOf(person)
    const event = { type, entryId, author, timestamp: conversations.now(), ...more }
    conversations.tell(id, { source: 'platform', event, actor: person ?? undefined })
  }

  function announce(said: Message) {
    const { id, conversation, person } = said
    const { prompt } = saidIn(said)
    mark(said, 'waiting')
    callBy(said)
    tellOf(conversation, 'queue.added', id, people.find(person), { prompt })
  }

  return {
    find,
    mark,
    remove,
    callBy,
    tellOf,
    announce,
    unheard: (id: string) =>
      store.all<Message>(
        "select * from messages where conversation = ? and state in ('new', 'waiting', 'handing') order by n",
        id,
      ),
    waiting: (id: string) =>
      store.all<Message>("select * from messages where conversation = ? and state = 'waiting' order by n", id),
    /** Called within a write. Under its key it is said once, unless it was dropped. `waits`: and everybody is told so. */
    add(id: string, person: Person, said: Said, key: string, waits: () => boolean): Message {
      const known = find(key)
      if (known && known.state !== 'dropped') return known
      if (known) remove(known)
      const isWaiting = waits()
      store.run(
        "insert into messages (id, conversation, person, state, json) values (?, ?, ?, 'new', ?)",
        ...[key, id, person.id, JSON.stringify(said)],
      )
      if (isWaiting) announce(find(key)!)
      return find(key)!
    },
  }
}
