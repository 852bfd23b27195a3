/**
 * The conversations of a window: those of the folder's Engine and the person's shared ones. What is listed stays until
 * folder or person change, or the list itself says otherwise; a service that doesn't answer says nothing.
 */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { Clock } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { missingSessions, returnedSessions } from '#renderer/foundation/state/conversations/remembered.ts'
import type { SessionRoster } from '#renderer/foundation/state/conversations/types.ts'
import {
  type ConversationListing,
  createThreadListingLoader,
  loadGroupConversations,
  type LoadedThreads,
  type ThreadListingLoader,
} from '#renderer/foundation/state/list/listings.ts'
import { markThreadRead } from './markRead.ts'

/** What the lists are about. */
export interface ListsPlace {
  folder: string | null
  person: string | null
  /** The platform can be asked for the person. */
  signedIn: boolean
  /** The Engine can be asked. */
  ready: boolean
  /** What the person has opened, and their home. */
  active: string | null
  home: string | null
  /** They stay listed when newer ones push others out. */
  pinned: readonly string[]
  /** What is open, as far as it still exists. */
  open: string | null
  /** What the person looks at; it is read as it comes. */
  inView: string | null
}

export interface ListsNeeds {
  host: Pick<HostApi, 'request'>
  clock: Clock
  roster: SessionRoster
  place(): ListsPlace
  /** The lists have changed. */
  changed(): void
  /** Something stands in the conversation that isn't sent. */
  hasUnsentWords(id: string): boolean
  /** The open conversation has left the list, put away or deleted elsewhere, or is back in it. */
  activeListed(isListed: boolean): void
}

const retryMs = 2000
/** Between two questions to a platform that can't be reached, which may be a journey without a network. */
const awayMs = { first: 5000, most: 60_000 }

type Listings = readonly ConversationListing[]

const isIn = (listings: Listings | null, id: string) => listings?.some((one) => one.id === id) ?? false

const setUnread = (listings: Listings, id: string, unread: boolean): Listings =>
  listings.map((one) => (one.id === id && one.unread !== unread ? { ...one, unread } : one))

export function createLists({ host, clock, roster, place, changed, hasUnsentWords, activeListed }: ListsNeeds) {
  const begin = latest()
  let load: ThreadListingLoader | null = null
  let newest: Promise<void> | undefined
  /** Null until the Engine has answered; `early` is what may be shown before that. */
  let threads: Listings | null = null
  let early: Listings | null = null
  let groups: Listings | null = null
  /** The open shared conversation that the platform no longer lists: it says why, and holds what the person has typed. */
  let lost: Listings = []
  /** The Engine has said something of this folder. */
  let isAnswered = false
  let endRetry: Off = () => {}
  /** The platform hasn't told yet what it has, and can't be reached. */
  let isCloudAway = false
  let endCloudRetry: Off = () => {}
  let cloudRestMs = awayMs.first
  /** Of the open, the home and the pinned conversations: those of which nobody could say whether they exist. */
  let unsure: ReadonlySet<string> = new Set()
  /** Being marked as read: the list of the Engine may not know it yet. */
  const marking = new Map<string, object>()
  /** How old each conversation was when it was marked; it isn't marked again for the same news. */
  const markedAt = new Map<string, string | null>()
  /** Waits for the lists. */
  let deferred: string | null = null
  /** Was opened without being listed, or was open when the window came or it was put away: it may be in the archive. */
  let visited: string | null = null
  /** The same one, until the Engine has said whether it exists. */
  let sought: string | null = null
  /** It was shown, and the Engine doesn't have it. It may still be a shared one. */
  let absent: string | null = null
  /** Something ended in these while the person looked. */
  const seen = new Set<string>()

  const listed = (): Listings => threads ?? early ?? []

  function sync() {
    const { person: me, active, open, home, pinned } = place()
    // One that has come back to this computer isn't lost.
    lost = lost.filter(({ id }) => id === active && !isIn(listed(), id))
    roster.sync([...listed(), ...(groups ?? []), ...lost], { me, keep: [open, home, ...pinned] })
    changed()
  }

  const withMarks = (listings: Listings) =>
    listings.map((one) => (marking.has(one.id) ? { ...one, unread: false } : one))

  function takeThreads({ listings, unsure: unknown, missing }: LoadedThreads) {
    const { active } = place()
    const wasListed = active === null || threads === null ? null : isIn(threads, active)
    if (sought !== null && missing.includes(sought)) absent = sought
    unsure = new Set(unknown)
    const kept = listed().filter(({ id }) => unsure.has(id))
    threads = withMarks([...listings, ...kept])
    early = null
    sought = null
    const open = threads.find(({ id }) => id === active)
    if (open?.archived) visited = active
    // From now on it goes like any other when somebody puts it away.
    else if (open && visited === active) visited = null
    isAnswered = true
    if (active !== null && wasListed !== null && wasListed !== isIn(threads, active)) activeListed(!wasListed)
    sync()
    const { inView } = place()
    if (deferred !== null && deferred === active) mark(deferred)
    // What comes before the person's eyes is read.
    else if (inView !== null && markedAt.get(inView) !== updatedAt(inView)) mark(inView)
    for (const id of seen) mark(id)
    seen.clear()
  }

  const updatedAt = (id: string) => listed().find((one) => one.id === id)?.updatedAt ?? null

  /** A reading that was overtaken has brought nothing: who waits for it waits for the newer one. */
  function refresh(force = true): Promise<void> {
    const own: Promise<void> = read(force).then(() => (newest === own ? undefined : newest))
    newest = own
    return own
  }

  async function read(force: boolean): Promise<void> {
    const isLatest = begin()
    endRetry()
    endCloudRetry()
    const { folder, person, ready, signedIn, active, home, pinned } = place()
    const isCurrent = () => isLatest() && place().folder === folder && place().person === person
    const entry = roster.get(active)
    const isShared = entry?.meta.kind === 'group'

    async function loadThreads() {
      if (!ready) return
      const onBasic = (listings: ConversationListing[]) => {
        if (!isCurrent() || threads) return
        early = withMarks(listings)
        isAnswered = true
        sync()
      }
      const ids = [isShared ? null : active, home]
      load ??= createThreadListingLoader(host, folder)
      // What is being written isn't taken from under the person's hands.
      const stays = (id: string) => id === visited || (id === place().active && hasUnsentWords(id))
      const loaded = await load({ ids, pinned, stays, force, ...(!threads && { onBasic }) })
      if (!isCurrent()) return
      if (loaded) {
        takeThreads(loaded)
        returnedSessions.drop((id) => pinned.includes(id) && !isIn(threads, id) && !unsure.has(id))
      }
      // Nobody would ask again for what isn't there.
      else if (!threads || sought !== null) endRetry = clock.after(retryMs, () => void refresh())
    }

    /** Answers whether all are known. */
    async function loadGroups(): Promise<boolean> {
      if (!signedIn || person === null) return person === null
      const isOwn = isShared && entry.meta.role === 'owner' && active !== null
      const loaded = await loadGroupConversations(host, isOwn ? { id: active, accountId: person } : null)
      if (!isCurrent()) return false
      if (!loaded) {
        if (groups === null) missCloud()
        return false
      }
      isCloudAway = false
      cloudRestMs = awayMs.first
      lost = [...(groups ?? []), ...lost].filter(({ id }) => !isIn(loaded, id))
      groups = loaded
      sync()
      return true
    }

    const [hasGroups] = await Promise.all([loadGroups(), loadThreads()])
    if (absent === null || !hasGroups) return
    if (!isIn(groups, absent) && !isIn(listed(), absent)) missingSessions.add(absent)
    absent = null
  }

  function missCloud() {
    endCloudRetry = clock.after(cloudRestMs, () => void refresh(false))
    cloudRestMs = Math.min(cloudRestMs * 2, awayMs.most)
    isCloudAway = true
    changed()
  }

  /** Shows it as read at once, and again as unread if the Engine doesn't take it. */
  function mark(id: string) {
    if (marking.has(id)) return
    if (!place().ready || !threads) {
      deferred = id
      return
    }
    if (deferred === id) deferred = null
    if (!threads.find((one) => one.id === id)?.unread) return
    const own = {}
    marking.set(id, own)
    markedAt.set(id, updatedAt(id))
    threads = setUnread(threads, id, false)
    sync()
    void markThreadRead(host, clock, id, roster.get(id)?.conv).then((isRead) => {
      if (marking.get(id) !== own) return
      marking.delete(id)
      if (!isRead && threads) {
        threads = setUnread(threads, id, true)
        sync()
      }
      void refresh()
    })
  }

  return {
    refresh,
    sync,

    threads: () => threads,
    groups: () => groups,
    isAnswered: () => isAnswered,
    isCloudAway: () => isCloudAway,
    isThread: (id: string) => isIn(threads ?? early, id),
    /** False for what is gone for sure, or was never there. */
    has: (id: string) => isIn(threads ?? early, id) || isIn(groups, id) || unsure.has(id),
    /** It was opened from outside the lists, and the next answer tells whether it exists. */
    isSought: (id: string | null) => id !== null && id === sought,

    /** The listing comes first, in place of an older one. */
    add(listing: ConversationListing) {
      const rest = (all: Listings | null) => (all ?? []).filter(({ id }) => id !== listing.id)
      lost = rest(lost)
      if (listing.kind === 'group') groups = [listing, ...rest(groups)]
      else if (threads) threads = [listing, ...rest(threads)]
      else early = [listing, ...rest(early)]
    },

    opened(id: string) {
      const isUnlisted = threads !== null && !isIn(threads, id)
      if (visited !== id) visited = isUnlisted ? id : null
      sought = isUnlisted && !isIn(groups, id) && !isIn(lost, id) ? id : null
      if (deferred !== id) deferred = null
      mark(id)
    },
    /** It was open when the window was last here. */
    reopened(id: string | null) {
      visited = id
      sought = id
    },
    closed() {
      visited = null
      sought = null
      deferred = null
    },
    /** The person has seen how the work ended, even if they are gone before the list tells of it. */
    ended(id: string) {
      seen.add(id)
      void refresh()
    },

    /** These come along. */
    enterFolder(carried: readonly (string | null)[]) {
      begin()
      endRetry()
      load = null
      const stays = listed().filter(({ id }) => carried.includes(id))
      threads = null
      early = stays.length > 0 ? stays : null
      isAnswered = false
      sought = null
      unsure = new Set()
      marking.clear()
      seen.clear()
      deferred = null
    },
    enterPerson() {
      begin()
      endCloudRetry()
      isCloudAway = false
      groups = null
      lost = []
    },
    dispose() {
      begin()
      endRetry()
      endCloudRetry()
    },
  }
}
