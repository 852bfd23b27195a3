/** The conversations that a window lists: those of this computer's Engine, and the person's shared ones. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { ThreadListing } from '#core/engine/threads.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { askPlatform } from '#renderer/foundation/cloud/call.ts'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { isOutsideAgent } from '#renderer/foundation/state/summaries/executor.ts'
import { isTurnLive } from '#renderer/foundation/state/summaries/rowState.ts'
import { isRecord, read } from '#core/records/open.ts'
import {
  GroupListing,
  type MemberRole,
  readGroupListings,
  SharedThreadInfo,
} from '#renderer/foundation/wire/platform.ts'

export interface ConversationListing {
  id: string
  /** A thread of the Engine, or a conversation that the platform holds for several people. */
  kind: 'thread' | 'group'
  threadId: string
  conversationId: string | null
  sessionId: string | null
  title: string | null
  preview: string | null
  updatedAt: string | null
  unread: boolean
  /** The person's own, in a shared conversation. */
  role: MemberRole | null
  model: string | null
  effort: string | null
  /** It works, or waits for the person. */
  attention: boolean
  /** An agent from outside does the work. */
  agent: boolean
  preset: string | null
  /** It was put away, and is listed only because somebody is in it. */
  archived?: true
  /** These three are of shared ones. */
  membershipRevision?: number | null
  project?: string | null
  computerId?: string | null
}

type Listings = ConversationListing[] | null

export const newListing = (
  kind: ConversationListing['kind'],
  id: string,
  more: Partial<ConversationListing> = {},
): ConversationListing => ({
  id,
  kind,
  threadId: id,
  conversationId: kind === 'group' ? id : null,
  sessionId: null,
  title: null,
  preview: null,
  updatedAt: new Date().toISOString(),
  unread: false,
  role: null,
  model: null,
  effort: null,
  attention: false,
  agent: false,
  preset: null,
  ...more,
})

type Threads = readonly ThreadListing[] | null

const allThreadListings = (threads: Threads): Listings =>
  threads?.map((thread) =>
    newListing('thread', thread.id, {
      sessionId: thread.session_id ?? null,
      title: thread.title ?? null,
      preview: thread.preview ?? null,
      updatedAt: thread.updated_at ?? thread.created_at ?? null,
      unread: thread.unread === true,
      model: thread.model ?? null,
      effort: thread.reasoning_effort ?? null,
      attention: (thread.pending_attention_count ?? 0) > 0 || isTurnLive(thread.latest_turn_status),
      agent: isOutsideAgent(thread.executor),
      preset: thread.agent_preset ?? null,
      ...(thread.archived && { archived: true }),
    }),
  ) ?? null

const withoutArchived = (listings: Listings, stays?: (id: string) => boolean): Listings =>
  listings?.filter(({ id, archived }) => !archived || stays?.(id)) ?? null

export const threadListings = (threads: Threads): Listings => withoutArchived(allThreadListings(threads))

export interface LoadThreads {
  /** These are listed too, however old they are. */
  ids?: readonly (string | null)[]
  /** And these. Many may be long gone, so all are asked for at once. */
  pinned?: readonly string[]
  /** One of `ids` that the person is in: it is listed although it is archived. */
  stays?(id: string): boolean
  /** Gets a list that may come sooner and knows less; never after the real one. */
  onBasic?(listings: ConversationListing[]): void
  /** Something was changed: an answer that is under way doesn't know it. */
  force?: boolean
}

export interface LoadedThreads {
  listings: ConversationListing[]
  /** Of `ids` and `pinned`, those of which nobody could say whether they still exist. */
  unsure: string[]
  /** And those that the Engine doesn't have, not even in the archive. */
  missing: string[]
}

export type ThreadListingLoader = (options?: LoadThreads) => Promise<LoadedThreads | null>

/** Answers null when the list can't be had: then the one on the screen still holds. */
export function createThreadListingLoader(host: EngineHost, folder: string | null): ThreadListingLoader {
  const asked = { query: { limit: 50 }, expectedWorkspace: folder }
  const readBasic = async () => threadListings(await look(host, 'GET /v1/threads', asked))
  /** The Engine has the better list; what comes instead of it would only know less. */
  let hasSummaries = false
  let underWay: { summary: Promise<Listings>; basic(): Promise<Listings> } | null = null

  async function loadSummary(basic: () => Promise<Listings>) {
    const listings = threadListings(await look(host, 'GET /v1/threads/summary', asked))
    if (listings) hasSummaries = true
    return listings ?? (hasSummaries ? null : basic())
  }

  function begin() {
    let reading: Promise<Listings> | undefined
    const basic = () => (reading ??= readBasic())
    const load = { basic, summary: loadSummary(basic) }
    underWay = load
    void load.summary.then(() => {
      if (underWay === load) underWay = null
    })
    return load
  }

  return async ({ ids = [], pinned = [], stays, onBasic, force = false } = {}) => {
    const load = force || !underWay ? begin() : underWay
    let isOver = false
    if (onBasic) {
      void load.basic().then((listings) => {
        if (listings && !isOver) onBasic(listings)
      })
    }
    const listings = await load.summary
    isOver = true
    if (!listings) return null
    const isUnlisted = (id: string | null): id is string => id !== null && !listings.some((one) => one.id === id)
    const unlisted = [...new Set(ids.filter(isUnlisted))]
    const oldPins = pinned.filter((id) => isUnlisted(id) && !unlisted.includes(id))
    const sought = [...unlisted.map((id) => [id]), oldPins].filter((some) => some.length > 0)
    const theirs = await Promise.all(
      sought.map(async (some) => {
        const query = { thread_ids: some.join(), limit: some.length }
        const found = await look(host, 'GET /v1/threads/summary', { query, expectedWorkspace: folder })
        return allThreadListings(found)?.filter(({ id }) => some.includes(id)) ?? null
      }),
    )
    return {
      listings: [...listings, ...theirs.flatMap((some) => withoutArchived(some, stays) ?? [])],
      unsure: sought.filter((_, at) => !theirs[at]).flat(),
      missing: sought.flatMap((ids, at) => ids.filter((id) => theirs[at]?.every((one) => one.id !== id))),
    }
  }
}

type Platform = Pick<HostApi, 'request'>

export async function loadCloudThreadSummaries(host: Platform): Promise<GroupListing[] | null> {
  const answer = await askPlatform(host, 'GET', '/v1/threads/summary')
  return answer && isDone(answer) ? readGroupListings(answer.body) : null
}

/** A shared conversation of the person's own; null for one that was archived, or belongs to somebody else. */
export async function readOwnedGroupThread(host: Platform, accountId: string, id: string): Promise<unknown> {
  const answer = await askPlatform(host, 'GET', `/v1/threads/${encodePathSegment(id)}`, { accountId })
  const info = answer && isDone(answer) ? read(SharedThreadInfo, answer.body) : null
  const thread: Record<string, unknown> = info && isRecord(info.thread) ? info.thread : {}
  const isOwn = info?.membership.role === 'owner' && thread.id === id && thread.userId === accountId
  return isOwn && !thread.archivedAt ? thread : null
}

/** `active` is the open one: the platform's list can lag behind, and what a person works in never disappears. */
export async function loadGroupConversations(
  host: Platform,
  active?: { id: string; accountId: string } | null,
): Promise<ConversationListing[] | null> {
  const groups = await loadCloudThreadSummaries(host)
  if (!groups) return null
  if (active && !groups.some(({ id }) => id === active.id)) {
    const own = read(GroupListing, await readOwnedGroupThread(host, active.accountId, active.id))
    if (own) groups.push({ ...own, role: 'owner' })
  }
  return groups.map((group) =>
    newListing('group', group.id, {
      title: group.title ?? null,
      preview: group.preview ?? null,
      updatedAt: group.updated_at ?? null,
      role: group.role ?? null,
      membershipRevision: group.membershipRevision ?? null,
      project: group.projectName?.trim() || null,
      computerId: group.computerId?.trim() || null,
    }),
  )
}
