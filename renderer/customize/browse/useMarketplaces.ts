import { useCallback, useEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { Marketplace } from '#core/engine/plugins.ts'
import { clearRemovedMarketplaces, defaultMarketplaceRemoved } from '#renderer/apps/plugins/removedMarketplaces.ts'
import { listMarketplaces } from '#renderer/apps/plugins/requests.ts'
import { latest } from '#renderer/foundation/latest.ts'

/** The catalogs that the Engine knows. Those that come with the application are made known to it first. */
export function useMarketplaces(api: HostApi) {
  const [marketplaces, setMarketplaces] = useState<readonly Marketplace[] | 'loading' | 'failed'>('loading')
  const [begin] = useState(latest)

  const read = useCallback(
    async (withOurs: boolean) => {
      const isLatest = begin()
      const list = await listMarketplaces(api, withOurs)
      // What can't be read now was still there a moment ago.
      if (isLatest()) setMarketplaces((held) => list ?? (typeof held === 'string' ? 'failed' : held))
    },
    [api, begin],
  )

  useEffect(() => {
    void read(!defaultMarketplaceRemoved())
    return () => void begin()
  }, [read, begin])

  return {
    marketplaces,
    reload() {
      if (marketplaces === 'failed') setMarketplaces('loading')
      const hasSome = typeof marketplaces !== 'string' && marketplaces.length > 0
      void read(!hasSome && !defaultMarketplaceRemoved())
    },
    restore() {
      clearRemovedMarketplaces()
      void read(true)
    },
  }
}
