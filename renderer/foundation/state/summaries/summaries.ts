/** What the Engine's list says of each conversation, for those too that are not alive in this page. One for the page. */
import { useEffect, useRef } from 'react'
import { useStore } from 'zustand'
import { createStore, type StoreApi } from 'zustand/vanilla'
import type { HelperListing, ThreadListing } from '#core/engine/threads.ts'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { keepFields } from '#renderer/foundation/thread/identity.ts'

export interface ThreadSummary {
  id: string
  title: string | null
  preview: string | null
  model: string | null
  workspace: string | null
  branch: string | null
  /** The folder has changes that no commit holds. */
  dirty: boolean
  /** Of the last turn, in the Engine's words. */
  status: string | null
  archived: boolean
  unread: boolean
  lastReadItemId: string | null
  lastPromptAt: string | null
  updatedAt: string | null
  /** How many things wait for the person. */
  pendingAttention: number
  /** The conversation that this one was made from. */
  parent: string | null
  /** Whoever does the work, if it isn't the Engine. */
  executor: { kind: string } | null
  environment: { id: string; providerKind: string } | null
  origin: 'user' | 'agent' | 'automation' | 'plugin' | null
  /** Conversations that agents work in for this one. */
  helpers: readonly HelperListing[]
}

export const summaryOf = (listing: ThreadListing): ThreadSummary => ({
  id: listing.id,
  title: listing.title ?? null,
  preview: listing.preview ?? null,
  model: listing.model ?? null,
  workspace: listing.workspace ?? null,
  branch: listing.branch ?? null,
  dirty: listing.dirty === true,
  status: listing.latest_turn_status ?? null,
  archived: listing.archived === true,
  unread: listing.unread === true,
  lastReadItemId: listing.last_read_item_id ?? null,
  lastPromptAt: listing.last_prompt_at ?? null,
  updatedAt: listing.updated_at ?? null,
  pendingAttention: listing.pending_attention_count ?? 0,
  parent: listing.parent_thread_id ?? null,
  executor: listing.executor ?? null,
  environment: listing.environment
    ? { id: listing.environment.id, providerKind: listing.environment.provider_kind }
    : null,
  origin: listing.origin?.kind ?? null,
  helpers: listing.helpers ?? [],
})

export type SummaryIndex = ReadonlyMap<string, ThreadSummary>

interface Summaries {
  rows: SummaryIndex
  /** They were asked for once, whatever has come of it. */
  isRead: boolean
  /** There are older ones. */
  hasMore: boolean
}

/** How many are read at first, and once the person wants to see them all. The Engine lists no more at once. */
const [listedAtFirst, listedAtMost] = [100, 500]

export function createThreadSummaryStore(host: EngineHost) {
  const store: StoreApi<Summaries> = createStore(() => ({ rows: new Map(), isRead: false, hasMore: false }))
  /** Those that searches have come upon, the older ones among them. */
  const found = new Map<string, ThreadSummary>()
  const begin = latest()
  let loading: Promise<void> | null = null
  let limit = listedAtFirst
  /** Every window has the same list: who finds something new in it tells the others. */
  const windows = new BroadcastChannel('ridavuz:threads')
  /** It was asked for not only because another window had told of it. */
  let isOwn = false
  windows.onmessage = () => {
    // Whoever comes back to a window has it read anew.
    if (store.getState().isRead && !document.hidden) void readAnew()
  }

  async function load() {
    const isLatest = begin()
    const asked = { limit, include_archived: true }
    const list = await look(host, 'GET /v1/threads/summary', { query: asked })
    if (!list) store.setState({ isRead: true })
    if (!list || !isLatest()) return
    const { rows, isRead } = store.getState()
    // A summary that says the same is the same object: its row isn't drawn again.
    const now = new Map(list.map((one) => [one.id, keepFields(rows.get(one.id), summaryOf(one))]))
    store.setState({ isRead: true, rows: now, hasMore: list.length >= asked.limit && asked.limit < listedAtMost })
    const isNews = now.size !== rows.size || [...now].some(([id, one]) => rows.get(id) !== one)
    if (isNews && isRead && isOwn) windows.postMessage(null)
    isOwn = false
  }

  function readAnew() {
    const own = load().finally(() => {
      if (loading === own) loading = null
    })
    loading = own
    return own
  }

  /** Asks anew: what was changed before this call is in it. */
  function reload() {
    isOwn = true
    return readAnew()
  }

  return {
    store,
    reload,
    /** For those who want to know at the same moment, such as when the window gets the focus. */
    refresh: () => loading ?? reload(),
    loadMore() {
      if (!store.getState().hasMore) return
      limit = listedAtMost
      void reload()
    },
    /** Among all there are. Answers null when nobody could tell. */
    async search(query: { search: string; limit: number }, folder: string | null): Promise<ThreadSummary[] | null> {
      const asked = { query: { ...query, include_archived: true }, expectedWorkspace: folder }
      const list = (await look(host, 'GET /v1/threads/summary', asked))?.map(summaryOf) ?? null
      for (const one of list ?? []) found.set(one.id, one)
      return list
    },
    get: (id: string): ThreadSummary | undefined => store.getState().rows.get(id) ?? found.get(id),
    /** It was deleted. */
    forget: (id: string) => void found.delete(id),
  }
}

const stores = new WeakMap<EngineHost, ReturnType<typeof createThreadSummaryStore>>()

export function threadSummaries(host: EngineHost) {
  let known = stores.get(host)
  if (!known) stores.set(host, (known = createThreadSummaryStore(host)))
  return known
}

/** By conversation. Read anew whenever `reloadKey` is another, and when the window gets the focus. */
export function useThreadSummaries(
  host: EngineHost,
  enabled: boolean,
  reloadKey?: unknown,
): { rows: SummaryIndex; reload(): Promise<void> } {
  const { store, refresh, reload } = threadSummaries(host)
  const askedFor = useRef(reloadKey)
  useEffect(() => {
    if (!enabled) return
    const look = () => void refresh()
    // An answer that is on its way may be from before what changed the key.
    void (askedFor.current === reloadKey ? refresh() : reload())
    askedFor.current = reloadKey
    addEventListener('focus', look)
    return () => removeEventListener('focus', look)
  }, [refresh, reload, enabled, reloadKey])
  return { rows: useStore(store, ({ rows }) => rows), reload }
}
