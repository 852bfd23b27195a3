/** Takes what the Engine of a cloud computer tells of a conversation into the record here, each event once. */
import type { People, Person } from '#platform/account/people.ts'
import type { Conversations } from '#platform/conversations/conversations.ts'
import type { Briefs } from '#platform/projects/brief.ts'
import type { Store } from '#platform/store/store.ts'
import { type EngineEvent, withoutBrief } from './ask.ts'

/** How the conversation on the computer stands to the one here. */
export interface Line {
  thread: string | null
  heard: number
  shift: number
  turn: string | null
}

export interface HearingNeeds {
  store: Store
  people: People
  conversations: Conversations
  briefs: Pick<Briefs, 'keep'>
  /** Takes words that nobody has heard as the next message. */
  say(id: string, person: Person, said: { prompt: string }, key: string): void
}

const isAboutAsk = /^(approval|user_input)\./
const isEndOfItem = /^item\.(completed|failed|interrupted|canceled)$/

export function createHearing({ store, people, conversations, briefs, say }: HearingNeeds) {
  const lineOf = (id: string) =>
    store.get<Line>('select thread, heard, shift, turn from conversations where id = ?', id) ?? null

  function take(id: string, event: EngineEvent) {
    store.write(() => {
      const line = lineOf(id)
      if (!line) return
      const { seq, previous_seq: previous = null, turn_id: turn = null } = event
      if (event.event === 'stream.behind') {
        // The computer has lost its latest events, with its power perhaps. Its numbers begin again below ours.
        const shift = line.shift + line.heard - (previous ?? 0)
        store.run("update conversations set json = json_remove(json, '$.asks') where id = ?", id)
        return store.run('update conversations set heard = ?, shift = ? where id = ?', previous ?? 0, shift, id)
      }
      if (seq <= line.heard) return
      const numbered = { seq: seq + line.shift, previous_seq: previous === null ? null : previous + line.shift }
      const late = event.event === 'turn.steer_dropped' && sayAgain(id, event)
      conversations.tell(id, {
        source: 'engine',
        event: { ...withoutBriefs(late || event), ...numbered, thread_id: id },
        pieceOf: event.event === 'item.delta' ? event.item_id : undefined,
      })
      // The whole text has come with it.
      if (event.item_id && isEndOfItem.test(event.event))
        store.run('delete from envelopes where conversation = ? and piece_of = ?', id, event.item_id)
      if (event.event === 'turn.started') store.run('update conversations set turn = ? where id = ?', turn, id)
      if (event.event === 'turn.completed') {
        store.run('update conversations set turn = null where id = ?', id)
        briefs.keep(id)
      }
      if (event.event === 'thread.updated') takeTitle(id, event.payload)
      if (isAboutAsk.test(event.event)) takeAsk(id, event)
      store.run('update conversations set heard = ? where id = ?', seq, id)
    })
  }

  /**
   * Words for a turn that has ended before it read them are the next message, and pages hear that nobody has to send them
   * anew. After a stop nothing goes on by itself: then they go back to whoever said them.
   */
  function sayAgain(id: string, event: EngineEvent): EngineEvent | null {
    const { input, item } = (event.payload ?? {}) as {
      input?: string
      item?: { metadata?: { author?: { id?: string } } }
    }
    const by = conversations.members(id).find(({ person }) => person === item?.metadata?.author?.id)
    const person = by && people.find(by.person)
    const isStopped = store.get(
      `select 1 from envelopes where conversation = ? and json ->> '$.event.event' = 'turn.interrupt_requested'
       and json ->> '$.event.turn_id' = ?`,
      ...[id, event.turn_id ?? ''],
    )
    if (!person || !input || isStopped) return null
    say(id, person, { prompt: input }, `${person.id}:late:${event.item_id}`)
    return { ...event, payload: { ...(event.payload as object), reason: 'said_again' } }
  }

  /** What the agent waits to hear from somebody. */
  function asksIn(id: string): string[] {
    const row = store.get<{ asks: string | null }>(
      "select json ->> '$.asks' as asks from conversations where id = ?",
      id,
    )
    return JSON.parse(row?.asks ?? '[]')
  }

  function takeAsk(id: string, { event, payload }: EngineEvent) {
    const { approval_id, input_id } = payload as Record<string, unknown>
    const asked = String(approval_id ?? input_id)
    const others = asksIn(id).filter((one) => one !== asked)
    const asks = JSON.stringify(event.endsWith('.required') ? [...others, asked] : others)
    store.run("update conversations set json = json_set(json, '$.asks', json(?)) where id = ?", asks, id)
  }

  function withoutBriefs(event: EngineEvent): EngineEvent {
    if (event.event !== 'thread.updated') return event
    const { thread, changes } = event.payload as Record<'thread' | 'changes', object>
    return { ...event, payload: { thread: withoutBrief(thread), changes: withoutBrief(changes) } }
  }

  /** The agent finds a name for it, as long as no person has given it one. */
  function takeTitle(id: string, payload: unknown) {
    const { title } = (payload as { changes?: { title?: unknown } }).changes ?? {}
    if (typeof title !== 'string') return
    store.run(
      "update conversations set title = ?, json = json_set(json, '$.found', ?) where id = ? and title in ('', json ->> '$.found')",
      ...[title, title, id],
    )
  }

  return {
    lineOf,
    take,
    asksIn,
    /** The turn that has ended last, as far as it has been told. */
    endedOf: (id: string) =>
      store.get<{ turn: string }>(
        `select json ->> '$.event.turn_id' as turn from envelopes
         where conversation = ? and json ->> '$.event.event' = 'turn.completed' order by cursor desc limit 1`,
        id,
      )?.turn,
  }
}
