import { useCallback, useEffect, useMemo, useState } from 'react'
import { onPluginsChanged } from '#renderer/apps/plugins/changes.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { localeVersion } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { catalogInWords, type PluginCatalog } from './entries.ts'
import { loadPluginCatalog } from './requests.ts'

/** The features as they were last read; null until then. What can't be read now stays as it was. */
export function usePluginCatalog(api: EngineHost): { catalog: PluginCatalog | null; refresh(): Promise<void> } {
  useLocale()
  const [answer, setAnswer] = useState<PluginCatalog | null>(null)
  const [begin] = useState(latest)

  const refresh = useCallback(async () => {
    const isLatest = begin()
    const next = await loadPluginCatalog(api)
    if (next && isLatest()) setAnswer(next)
  }, [api, begin])

  useEffect(() => {
    void refresh()
    const off = onPluginsChanged(() => {
      if (!document.hidden) void refresh()
    })
    return () => {
      off()
      begin()
    }
  }, [refresh, begin])

  const words = localeVersion()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the words are those of the language
  const catalog = useMemo(() => answer && catalogInWords(answer), [answer, words])
  return { catalog, refresh }
}
