/** The words by which the person looks for a conversation, and what the Engine finds by them among all there are. */
import { useMemo, useState } from 'react'
import { useStore } from 'zustand'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { threadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { useConversationSearch } from '#renderer/shell/palette/search.ts'

const mostFound = 100

export type SessionFilter = ReturnType<typeof useSessionFilter>

export function useSessionFilter() {
  /** Null while the filter bar is closed. */
  const [query, setQuery] = useState<string | null>(null)
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const { store, get } = threadSummaries(api)
  // Once the list is another, what was found may have been renamed or deleted.
  const listed = useStore(store, ({ rows }) => rows)
  const search = useConversationSearch(api, folder, isReady ? query : null, mostFound, listed)
  // biome-ignore lint/correctness/useExhaustiveDependencies: they are looked up in it
  const found = useMemo(() => search.found.flatMap(({ id }) => get(id) ?? []), [search.found, get, listed])
  return {
    query,
    setQuery,
    isFiltering: Boolean(query?.trim()),
    found,
    searching: search.searching,
    /** Some lie in the archive, or are too many for the list. */
    hasOthers: found.length > mostFound || found.some(({ archived }) => archived),
  }
}
