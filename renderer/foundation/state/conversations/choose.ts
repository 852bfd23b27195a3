/** Which conversations a window lists, and which of them it keeps in step with the Engine. */
import type { ConversationListing } from '#renderer/foundation/state/list/listings.ts'

const listedThreads = 12
/** Beyond those: as many that want attention, however old they are. */
const listedForAttention = 12
/** Shared conversations that a window follows beside the open ones. Those at work are the newest. */
const followedGroups = 12

const byAge = (a: ConversationListing, b: ConversationListing) => {
  const [x, y] = [a.updatedAt ?? '', b.updatedAt ?? '']
  return x < y ? 1 : x > y ? -1 : 0
}

/** Shared conversations first, then threads, newest first. A thread that is shared is listed once. */
export function chooseListed(
  listings: readonly ConversationListing[],
  keep: readonly (string | null)[],
): ConversationListing[] {
  const groups = listings.filter(({ kind }) => kind === 'group')
  const shared = new Set(groups.map(({ threadId }) => threadId))
  const threads = listings.filter(({ kind, threadId }) => kind === 'thread' && !shared.has(threadId)).sort(byAge)
  let wanting = 0
  const listed = threads.filter(({ id, attention }, at) => {
    if (at < listedThreads || keep.includes(id)) return true
    if (!attention || wanting === listedForAttention) return false
    wanting += 1
    return true
  })
  return [...groups, ...listed]
}

/** `limit` counts threads of the Engine. */
export function chooseLive(
  listed: readonly ConversationListing[],
  [active = null, ...others]: readonly (string | null)[],
  limit: number,
  isBusy: (id: string) => boolean,
): Set<string> {
  const threads = listed.filter(({ kind }) => kind === 'thread')
  const groups = listed.filter(({ kind }) => kind === 'group').sort(byAge)
  const followed = groups.filter(
    ({ id }, at) => at < followedGroups || id === active || others.includes(id) || isBusy(id),
  )
  const urgent = threads.filter(({ id, attention }) => attention || isBusy(id))
  const isThread = (id: string | null) => threads.some((thread) => thread.id === id)
  const wanted =
    limit === Number.POSITIVE_INFINITY
      ? threads.map(({ id }) => id)
      : [active, ...urgent.map(({ id }) => id), ...others].filter((id): id is string => isThread(id))
  const chosen = [...new Set(wanted)].slice(0, limit)
  return new Set([...followed.map(({ id }) => id), ...chosen])
}
