/**
 * Every conversation that a window lists, alive: each has its own session, which keeps it in step with whoever holds it.
 * From them come the rows of the list, and what the Vuzez knows. Whoever leaves the list is parked for a while, because
 * people come back.
 */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { type Clock, systemClock } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'
import { supportsSearchConsent } from '#renderer/foundation/engine/capabilities.ts'
import * as computers from '#renderer/foundation/cloud/computers.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { currentVuzezName } from '#renderer/foundation/slots.ts'
import type { ConversationListing } from '#renderer/foundation/state/list/listings.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { createThreadSession } from '#renderer/foundation/thread/session.ts'
import type { ComputerReads } from '#renderer/foundation/thread/stream/stream.ts'
import type { ThreadSession, ThreadState, ThreadView } from '#renderer/foundation/thread/types.ts'
import { chooseListed, chooseLive } from './choose.ts'
import { forgetConnectionNotice } from './cloudFailure.ts'
import { failureDetail } from './job.ts'
import { isOnlyText } from './pace.ts'
import { createPublisher, type Told } from './publisher.ts'
import { createStarts } from './starts.ts'
import { conversationView } from './title.ts'
import type { NoticeListener, SessionRoster } from './types.ts'

export type RosterHost = Pick<HostApi, 'request' | 'subscribe' | 'state' | 'onState' | 'noteFailure'>

export interface RosterOptions {
  /** How many threads may be followed at once. */
  maxEngineStreams?: number
  clock?: Clock
  /** A conversation has ended its line. It may go on elsewhere, and be listed otherwise. */
  onGone?(): void
}

const parkedAtMost = 32
/** Of all that are parked: a long conversation takes megabytes. */
const parkedEntriesAtMost = 20_000

/**
 * One stay in the list. Whoever comes back from parking gets a new entry, though often around the
 * same session and the same set of reported failures.
 */
interface Entry {
  meta: ConversationListing
  readonly conv: ThreadSession
  /**
   * Set for threads too, but only shared conversations are bound to it when a session is to be
   * reused.
   */
  readonly me: string | null
  live: boolean
  off: Off
  /** How the last turn had ended when the page first came to know: everything after that is news. */
  baseline: { token: string | null } | null
  /** Failures that were reported. */
  readonly reported: Set<string>
}

/**
 * A turn is running, or an approval or a question still waits for the person. `sync` passes this
 * on to the choice of who is followed.
 */
const isBusy = ({ activeTurnId, approvals, userInputs }: ThreadState) =>
  activeTurnId !== null ||
  [...approvals.values()].some(({ state }) => state === 'waiting') ||
  [...userInputs.values()].some(({ closed }) => closed === null)

/**
 * An id is either in `entries`, which is listed, or in `parked`, never in both. `sync` moves
 * conversations between the two and decides who is live; changes in their stores only schedule a
 * publication, and the publisher then asks `tell` about each entry.
 */
export function createSessionRoster(host: RosterHost, options: RosterOptions = {}): SessionRoster {
  const { clock = systemClock, onGone, maxEngineStreams = HOST_CAN.desktop ? Number.POSITIVE_INFINITY : 2 } = options
  const entries = new Map<string, Entry>()
  const parked = new Map<string, Entry>()
  const starts = createStarts(clock)
  const reads: ComputerReads = new Map()
  const began = clock.now()
  let me: string | null = null
  let homeId: string | null = null
  let name = currentVuzezName() ?? translate('vuzez.default_name')
  let notice: NoticeListener | null = null

  const publisher = createPublisher(clock, () => ({
    vuzezName: name,
    me,
    homeId,
    told: [...entries.values()].map(tell),
  }))

  const viewOf = ({ meta, conv }: Entry): ThreadView =>
    conversationView(conv.store.getState(), { vuzezName: name, role: meta.role })

  // Not a mere read: it also sets the baseline and reports failures, so both happen when the
  // publisher collects what to tell.
  function tell(entry: Entry): Told {
    const { meta, conv, live } = entry
    const state = conv.store.getState()
    // Nobody keeps this one up to date, so what it says may have ended long ago.
    const view = meta.kind === 'thread' && !live ? null : viewOf(entry)
    const token = view?.outcome?.token ?? null
    // Set once, at the first look while the line is live. If the last turn was `old` then, `old`
    // is no news, but a later `turn` is. If none had ended, the token is null and the first end is
    // news.
    if (live && state.connection.state === 'live') entry.baseline ??= { token }
    const isNews = token !== null && entry.baseline !== null && entry.baseline.token !== token
    if (isNews && view?.outcome?.kind === 'failed') reportOnce(entry, token, view.outcome.reason)
    return { meta, state, view, live, isNews, isMine: meta.kind === 'thread' || entry.me === me }
  }

  function reportOnce({ reported, conv }: Entry, token: string, reason: string | null) {
    if (reported.has(token)) return
    // Marked before the host is told, so a report that fails is not repeated.
    reported.add(token)
    host.noteFailure('turn', failureDetail(conv.store.getState(), token, reason)).catch(() => {})
  }

  // Coming and going -----------------------------------------------------------------------------------------------------

  const canReuse = ({ meta, me: whose }: Entry, listing: ConversationListing) =>
    meta.kind === listing.kind &&
    meta.threadId === listing.threadId &&
    meta.conversationId === listing.conversationId &&
    (listing.kind === 'thread' || whose === me)

  /** Something has happened there since the page loaded, and nobody has read it. */
  const isUnheard = ({ kind, unread, updatedAt }: ConversationListing) =>
    kind === 'thread' && unread && Date.parse(updatedAt ?? '') > began

  function openSession(listing: ConversationListing): ThreadSession {
    const { id, kind, threadId, conversationId } = listing
    // A thread's session knows no person, so it survives a change of who is signed in; that of a
    // shared conversation is bound to them.
    const person = kind === 'group' ? me : null
    return createThreadSession({
      ...{ host, clock, reads, threadId, conversationId, me: person, isUnheard: isUnheard(listing) },
      ...(person !== null && { accountId: person }),
      computers,
      client: HOST_CAN.desktop ? 'desktop' : 'web',
      // `notice` is looked up when a text comes, so a listener set later also hears sessions that
      // are already open.
      notify: (text, cancel) => notice?.(id, text, cancel),
    })
  }

  function enter(listing: ConversationListing): Entry {
    const { id } = listing
    const known = parked.get(id)
    parked.delete(id)
    // A parked session that no longer fits, by kind, ids or person, is left behind for a new one.
    // The reported failures go along only with the same session.
    const conv = known && canReuse(known, listing) ? known.conv : openSession(listing)
    const reported = known?.conv === conv ? known.reported : new Set<string>()
    // For an unread thread that changed after the page loaded, the end of its last turn counts as
    // news at once, as if none had ended before.
    const baseline = isUnheard(listing) ? { token: null } : null
    const entry: Entry = { meta: listing, conv, me, live: false, off: () => {}, baseline, reported }
    entry.off = conv.store.subscribe((state, previous) => {
      if (isOnlyText(state, previous)) return
      if (state.connection !== previous.connection && state.connection.state === 'blocked') onGone?.()
      const isBack = state.connection !== previous.connection && state.connection.state === 'live'
      // `listing` is the one it was entered with. Its kind stays right, since an entry whose kind
      // changes is parked and entered anew.
      if (isBack && listing.kind === 'thread') probeConsent(conv)
      else if (isBack && entry.me !== null) forgetConnectionNotice(entry.me, id)
      publisher.schedule()
    })
    if (listing.kind === 'thread') probeConsent(conv)
    entries.set(id, entry)
    return entry
  }

  function probeConsent({ store }: ThreadSession) {
    void supportsSearchConsent(host).then((supported) => store.dispatch({ type: 'search_consent', supported }))
  }

  // Going live only puts the session in the queue; `starts` begins it when its turn comes. Leaving
  // takes it out of the queue and stops it, whether or not it had begun.
  function setLive(entry: Entry, live: boolean) {
    if (entry.live === live) return
    entry.live = live
    const { id } = entry.meta
    if (live) starts.add(id, entry.conv.start)
    else {
      starts.remove(id)
      entry.conv.stop()
    }
  }

  function park(entry: Entry) {
    const { id } = entry.meta
    // Unsubscribed before it is stopped, so that stopping can't schedule a publication or call
    // `onGone`.
    entry.off()
    entry.baseline = null
    setLive(entry, false)
    entries.delete(id)
    // A Map keeps the place of a key that is set again. Deleting it first puts this one at the
    // end, as the latest parked.
    parked.delete(id)
    parked.set(id, entry)
    let size = 0
    for (const { conv } of parked.values()) size += conv.store.getState().entries.all.length
    // From the oldest on, until both limits hold. With 5,000, 9,000 and 8,000 entries the sum is
    // 22,000, so the first goes and 17,000 remain. A single one above 20,000 isn't kept at all,
    // even if it was parked just now.
    for (const [oldest, { conv }] of parked) {
      if (parked.size <= parkedAtMost && size <= parkedEntriesAtMost) break
      size -= conv.store.getState().entries.all.length
      parked.delete(oldest)
    }
  }

  return {
    sync(listings, { me: person, keep }) {
      const isSomebodyElse = person !== me
      // Set before anything else, because `canReuse`, `enter` and `openSession` compare with it or
      // take it over.
      me = person
      const listed = chooseListed(listings, keep)
      const byId = new Map(listed.map((listing) => [listing.id, listing]))
      const gone = [...entries.values()].filter(({ meta }) => !byId.has(meta.id))
      for (const entry of [...entries.values()]) {
        const listing = byId.get(entry.meta.id)
        // Also parks one that is still listed but has become another kind or belongs to another
        // person; `enter` then opens it anew below.
        if (!listing || !canReuse(entry, listing)) park(entry)
      }
      // Only a live entry can count as busy: the state of one that was stopped may be long out of
      // date.
      const live = chooseLive(listed, keep, maxEngineStreams, (id) => {
        const entry = entries.get(id)
        return Boolean(entry?.live) && isBusy(entry!.conv.store.getState())
      })
      // A place must be free before somebody else takes it.
      for (const entry of entries.values()) if (!live.has(entry.meta.id)) setLive(entry, false)
      for (const listing of listed) {
        const entry = entries.get(listing.id) ?? enter(listing)
        entry.meta = listing
        if (live.has(listing.id)) setLive(entry, true)
      }
      // Without this, a shared conversation would be reused as it was if its person signed in
      // again after somebody else.
      for (const [id, { meta, me: whose }] of parked) if (meta.kind === 'group' && whose !== me) parked.delete(id)

      // Comes after the loop above, which only queues: this call sets the order and begins the
      // first ones. The open one comes first, then the home one, then the list.
      starts.order([...keep.filter((id) => id !== null), ...listed.map(({ id }) => id)], keep[0] ?? null)
      // What belongs to another folder or person isn't seen for a moment longer.
      if (isSomebodyElse || gone.length > 0) publisher.publishNow()
      else publisher.schedule()
    },

    wake(kind, all = false) {
      for (const { meta, conv, live } of entries.values()) {
        // A line that is live or loading is left alone unless `all` is set; one in any other state
        // is reloaded.
        const { state } = conv.store.getState().connection
        const isWaiting = state !== 'live' && state !== 'loading'
        if (live && meta.kind === kind && (all || isWaiting)) void conv.stream.reload()
      }
    },

    clear() {
      // Parking is what stops each session and takes its listener off; emptying the maps alone
      // would leave them running.
      for (const entry of [...entries.values()]) park(entry)
      parked.clear()
      publisher.publishNow()
    },

    get: (id) => (id && entries.get(id)) || null,
    has: (id) => entries.has(id),
    // Works for a thread that isn't live too, from the last state known, whereas `tell` gives no
    // view for it.
    view(id) {
      const entry = entries.get(id)
      return entry ? viewOf(entry) : null
    },

    onNotice(listener) {
      notice = listener
    },
    vuzezName: () => name,
    setVuzezName(next) {
      name = next
      publisher.schedule()
    },
    setHome(id) {
      homeId = id
      publisher.schedule()
    },
    refreshWords: publisher.forget,
    subscribe: publisher.subscribe,
    snapshot: publisher.snapshot,
  }
}
