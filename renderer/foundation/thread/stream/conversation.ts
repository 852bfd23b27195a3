/**
 * A shared conversation: the platform keeps the record of everything that happened in it, and tells it from the start to
 * whoever comes new. What is on the screen changes only when the record has reached the present.
 */
import type { Off } from '#core/signal.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { HydrateAction, ThreadAction } from '#renderer/foundation/thread/types.ts'
import { ThreadSnapshot } from '#core/engine/conversation.ts'
import { EngineEvent } from '#renderer/foundation/wire/events.ts'
import { isRecord, read } from '#core/records/open.ts'
import {
  ConversationEnvelope,
  type ConversationCursor,
  ConversationRecord,
  ConversationStreamEnd,
  Membership,
  MembershipNotice,
  SharedThreadInfo,
  type ThreadMember,
} from '#renderer/foundation/wire/platform.ts'
import { normalizePlatformEvent } from '#renderer/foundation/wire/platformEvents.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { createAuthors } from './authors.ts'
import { type ComputerReads, followBusyThread } from './busyRead.ts'
import {
  type ConnectionNeeds,
  type Hydration,
  type IsCurrent,
  type Line,
  refusalOf,
  type Source,
} from './connection.ts'
import { compareCursors, previousCursorMatches } from './cursors.ts'

/** The conversation as it is being told from the start, until it has reached the present. */
export interface PendingHydrate {
  hydrate: HydrateAction
  people: readonly ThreadMember[]
  /** The last event of the computer that the page must have heard. */
  until: number
  actions: ThreadAction[]
  /** The line is open: it won't be long. */
  live: boolean
}

const patienceMs = 2000

export function followConversation(
  id: string,
  { host, clock, store, reads }: ConnectionNeeds & { reads: ComputerReads },
  line: Line,
): Source {
  let cursor: ConversationCursor | null = null
  let pending: PendingHydrate | null = null
  /** Of the people as they were read last. What the record tells of earlier ones doesn't take it back. */
  let revision = 0
  let isReading = false
  let endBusyRead: Off | null = null
  const thread = `/v1/threads/${encodePathSegment(id)}`

  const authors = createAuthors(clock, (action) => {
    if (pending) pending.actions.push(action)
    else store.dispatch(action)
  })
  const people = () => pending?.people ?? [...store.getState().people.values()]
  const nameOf = (person: string) => people().find((known) => known.id === person)?.name ?? null

  function applyPending() {
    const ready = pending
    if (!ready) return
    pending = null
    store.dispatch(ready.hydrate, ...ready.actions)
    if (ready.live) line.live()
  }

  /** Showing what was told so far would take something off the screen. */
  function isBehindScreen() {
    if (!pending) return false
    const last = pending.actions.findLast((action) => action.type === 'engine')
    return (last?.event.seq ?? 0) < store.getState().engineSeq
  }

  /** The line is cut, and the next one begins with a reading. A retelling that hasn't caught up starts over then. */
  function release() {
    authors.release()
    if (!isBehindScreen()) return
    pending = null
    cursor = null
  }

  const get = (path: string) => host.request({ target: 'platform', method: 'GET', path })

  /** Null where it can only be had entry by entry, over the line. */
  async function readRecord(isCurrent: IsCurrent): Promise<ConversationEnvelope[] | null> {
    const all: ConversationEnvelope[] = []
    for (let hasMore = true; hasMore; ) {
      const answer = await get(`${thread}/envelopes?since_seq=${all.at(-1)?.cursor ?? 0}`)
      const part = isCurrent() && isDone(answer) ? read(ConversationRecord, answer.body) : null
      if (!part) return null
      all.push(...part.envelopes)
      hasMore = part.more && part.envelopes.length > 0
    }
    return all
  }

  /** What has happened so far, as one change. The line goes on from there. */
  function takeRecord(told: readonly ConversationEnvelope[]) {
    isReading = true
    for (const envelope of told) {
      cursor = envelope.cursor
      if (envelope.source === 'engine') hearEngine(envelope.event)
      else hearPlatform(envelope)
    }
    authors.release()
    isReading = false
    if (!isBehindScreen()) applyPending()
  }

  async function hydrate(isCurrent: IsCurrent): Promise<Hydration> {
    const early = cursor === null ? readRecord(isCurrent).catch(() => null) : null
    // With the whole record nobody needs to hear from the computer what has happened, too.
    const computerPath = early ? `${thread}/computer?items=0` : `${thread}/computer`
    const answers = await Promise.all([get(thread), get(`${thread}/people`), get(computerPath)])
    if (!isCurrent()) return 'done'
    for (const answer of answers) {
      const refusal = refusalOf(answer)
      if (refusal) return refusal
    }
    const [{ body: about }, { body: members }, { body: computer }] = answers
    const info = read(SharedThreadInfo, about)
    const membership = read(Membership, members)
    if (!info || !membership) return 'retry'

    const title = info.thread.title ?? null
    const snapshot = isRecord(computer) ? read(ThreadSnapshot, computer.result) : null
    revision = Math.max(info.membership.revision, membership.revision)
    const shared = {
      type: 'hydrate',
      runs: [],
      people: membership.people,
      membershipRevision: revision,
      environmentName: info.thread.environment?.name ?? null,
      title,
    } as const
    const known = { ...snapshot?.thread, id, title }

    if (!early && cursor !== null && snapshot) {
      const turns = snapshot.turns.map((turn) => ({ ...turn, author: turn.author ?? authors.ofTurn(turn.id) }))
      store.dispatch({ ...shared, snapshot: { ...snapshot, thread: known, turns } })
      return 'done'
    }
    // Without the computer's own account nothing but the whole record tells what has happened.
    cursor = null
    authors.forget()
    const empty = { thread: known, turns: [], items: [], latest_seq: 0, pending_approvals: [] }
    pending = {
      hydrate: { ...shared, snapshot: empty, cursor: null, queue: [] },
      people: membership.people,
      until: snapshot?.latest_seq ?? store.getState().engineSeq,
      actions: [],
      live: false,
    }
    const own = pending
    const told = await (early ?? readRecord(isCurrent).catch(() => null))
    if (told && isCurrent() && pending === own) takeRecord(told)
    return 'done'
  }

  function hearEngine(data: unknown) {
    const event = read(EngineEvent, data)
    if (!event) return
    authors.takeEngineEvent(event, people().length)
    if (isReading || !pending || event.seq < pending.until) return
    // An author that the whole record didn't name won't come, and what waits for it is on the screen already.
    if (isBehindScreen()) authors.release()
    applyPending()
  }

  function hearPlatform({ event: raw, actor = null, membership_revision, cursor }: ConversationEnvelope) {
    const told = normalizePlatformEvent(raw, actor, nameOf)
    authors.learn(told)
    const { event } = told
    const membershipRevision = Math.max(revision, membership_revision)
    if (event) authors.take({ type: 'platform', event, actor, membershipRevision, cursor })
  }

  return {
    stream: 'conversation',
    id,
    cursor: () => cursor,
    begin() {
      cursor = null
      endBusyRead ??= followBusyThread({ host, clock, store, reads, reload: line.reload })
    },
    end() {
      authors.release()
      pending = null
      endBusyRead?.()
      endBusyRead = null
    },
    hydrate,
    hear(data) {
      const envelope = read(ConversationEnvelope, data)
      if (!envelope || (cursor !== null && compareCursors(envelope.cursor, cursor) <= 0)) return
      if (!line.accepts(envelope.cursor, previousCursorMatches(envelope.previous_cursor, cursor))) return
      cursor = envelope.cursor
      if (envelope.source === 'engine') hearEngine(envelope.event)
      else hearPlatform(envelope)
    },
    notice(name, data) {
      if (name !== 'membership.changed' && name !== 'session.revoked') return false
      const isRole = name === 'membership.changed' && read(MembershipNotice, data)?.reason === 'role_changed'
      if (isRole) void line.reload()
      else line.block(translate('people.you_were_removed'))
      return true
    },
    readEnd: (data) => read(ConversationStreamEnd, data),
    opened() {
      const own = pending
      if (!own) return true
      if (own.live) return false
      own.live = true
      if (own.until === 0) applyPending()
      else {
        clock.after(patienceMs, () => {
          if (pending === own) applyPending()
        })
      }
      return false
    },
    release,
    show() {
      release()
      applyPending()
    },
  }
}
