/*
 * Turns a plugin name written in a message into a card, by looking it up among the seat's plugins,
 * the catalog and the marketplaces. The marketplaces are asked for only when the other two leave
 * the name unknown, through one promise per host API, so many cards cause one request. Its answer
 * goes into state, and the next render resolves the name again.
 */
import { useEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { Marketplace } from '#core/engine/plugins.ts'
import { usePluginCatalog } from '#renderer/apps/features/usePluginCatalog.ts'
import { defaultMarketplaceRemoved } from '#renderer/apps/plugins/removedMarketplaces.ts'
import { listMarketplaces } from '#renderer/apps/plugins/requests.ts'
import { useSeatPlugins } from '#renderer/apps/seats/usePlugins.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { type ResolvedPlugin, resolvePluginCard } from './resolve.ts'

/** All cards of a page share one reading. One that had nothing to tell counts for nothing. */
const readings = new WeakMap<HostApi, Promise<readonly Marketplace[] | null>>()

function readMarketplaces(api: HostApi) {
  const known = readings.get(api)
  if (known) return known
  const reading = listMarketplaces(api, !defaultMarketplaceRemoved()).then((list) => {
    // Waiting cards still get this null or empty list, but the next one to ask sends a new
    // request.
    if (!list?.length) readings.delete(api)
    return list
  })
  readings.set(api, reading)
  return reading
}

/** What a message means by that name. `isKnown` is false until the first answers are there. */
export function usePluginNamed(written: string): { resolved: ResolvedPlugin; isKnown: boolean } {
  const api = useHost(({ api }) => api)
  const plugins = useSeatPlugins()
  const { catalog } = usePluginCatalog(api)
  const [marketplaces, setMarketplaces] = useState<readonly Marketplace[] | null>(null)
  const resolved = resolvePluginCard(written, { plugins, catalog, marketplaces })
  const isKnown = plugins !== null || resolved.kind !== 'unknown'
  // Any list, even an empty one, turns this false and ends the search.
  const isSought = plugins !== null && resolved.kind === 'unknown' && marketplaces === null
  useEffect(() => {
    if (!isSought) return
    let isOver = false
    void readMarketplaces(api).then((list) => {
      if (!isOver) setMarketplaces(list)
    })
    return () => {
      isOver = true
    }
  }, [api, isSought])
  return { resolved, isKnown }
}
