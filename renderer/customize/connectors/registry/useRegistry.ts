/*
 * Keeps the result of one registry search and extends it page by page. find starts over with no
 * entries, while more loads from the stored cursor and joins the new page to what is there. Both
 * go through load, where each request outdates the one before it, so a slow answer can't overwrite
 * a newer search.
 */
import { useCallback, useEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { type RegistryEntry, RegistryPage } from '#core/records/mcpRegistry.ts'
import { read } from '#core/records/open.ts'
import { askPlatform } from '#renderer/foundation/cloud/call.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { joinEntries } from './entries.ts'

/**
 * Kept as one state so that entries and cursor can't come from different searches.
 */
interface Found {
  search: string
  entries: RegistryEntry[] | null
  /** Null when there is no further page. */
  cursor: string | null
}

/** Searches the registry, a page after the other. It begins with everything. */
export function useRegistry(api: HostApi, accountId: string) {
  const [found, setFound] = useState<Found>({ search: '', entries: null, cursor: null })
  const [loading, setLoading] = useState(false)
  const [failed, setFailed] = useState(false)
  const [begin] = useState(latest)

  const load = useCallback(
    async (before: Found) => {
      const isLatest = begin()
      const { search, entries, cursor } = before
      setFound(before)
      setLoading(true)
      setFailed(false)
      const query = new URLSearchParams({ search, ...(cursor !== null && { cursor }) })
      const answer = await askPlatform(api, 'GET', `/api/plugins/mcp-registry?${query}`, { accountId })
      // An outdated answer leaves even loading alone, which by now belongs to the newer request.
      if (!isLatest()) return
      const page = answer?.status === 200 ? read(RegistryPage, answer.body) : null
      setLoading(false)
      setFailed(!page)
      // The cursor is still in found, so the same page can be asked for again.
      if (!page) return
      // A page that names its own cursor as the next would be loaded forever: two answered with
      // two ends the paging.
      const next = page.nextCursor === cursor ? null : page.nextCursor
      setFound({ search, entries: joinEntries([...(entries ?? []), ...page.entries]), cursor: next })
    },
    [api, accountId, begin],
  )

  const find = useCallback((search: string) => load({ search: search.trim(), entries: null, cursor: null }), [load])
  useEffect(() => {
    void find('')
    // Starting a turn without a request outdates whatever is still under way when the account
    // changes or the component goes.
    return () => void begin()
  }, [find, begin])

  return { entries: found.entries, loading, failed, find, more: found.cursor === null ? null : () => load(found) }
}
