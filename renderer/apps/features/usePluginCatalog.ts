import { useCallback, useEffect, useState } from 'react'
import { onPluginsChanged } from '#renderer/apps/plugins/changes.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { subscribeLocale } from '#renderer/foundation/texts/texts.ts'
import type { PluginCatalog } from './entries.ts'
import { loadPluginCatalog } from './requests.ts'

/** The features as they were last read; null until then. What can't be read now stays as it was. */
export function usePluginCatalog(api: EngineHost): { catalog: PluginCatalog | null; refresh(): Promise<void> } {
  const [catalog, setCatalog] = useState<PluginCatalog | null>(null)
  const [begin] = useState(latest)

  const refresh = useCallback(async () => {
    const isLatest = begin()
    const next = await loadPluginCatalog(api)
    if (next && isLatest()) setCatalog(next)
  }, [api, begin])

  useEffect(() => {
    void refresh()
    const off = onPluginsChanged(() => {
      if (!document.hidden) void refresh()
    })
    // Reading it gives words to those that have none, in the language of that moment.
    const deaf = subscribeLocale(() => void refresh())
    return () => {
      off()
      deaf()
      begin()
    }
  }, [refresh, begin])

  return { catalog, refresh }
}
