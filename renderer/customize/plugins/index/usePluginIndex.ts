/*
 * Reads the plugin index through the engine host and keeps the last answer in state. An effect
 * starts each reading, and a second one tries again after a failure. The caller also gets load, to
 * read again by hand.
 */
import { useCallback, useEffect, useState } from 'react'
import type { PluginRecord } from '#core/engine/plugins.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { listen } from '#renderer/kit/core/page/dom.ts'
import { type PluginIndex, readPluginIndex } from './items.ts'

/** Read anew when plugins come, go or change their state, and with another `round`. Null until the first answer. */
export function usePluginIndex(
  api: EngineHost,
  plugins: readonly PluginRecord[] | null,
  { rests, round }: { rests: boolean; round: number },
) {
  const [index, setIndex] = useState<PluginIndex | null>(null)
  const [begin] = useState(latest)
  const load = useCallback(async () => {
    // Taken before the wait and asked after it, so a slow older answer does not replace a newer
    // one.
    const isLatest = begin()
    const next = await readPluginIndex(api)
    if (isLatest()) setIndex(next)
  }, [api, begin])

  // A string is compared by its content, so a new array with the same four values per plugin
  // causes no new reading.
  const key = JSON.stringify(plugins?.map(({ id, state, enabled, trust_status }) => [id, state, enabled, trust_status]))
  // biome-ignore lint/correctness/useExhaustiveDependencies: other plugins bring other things
  useEffect(() => {
    // While it rests nothing is read, and an index that came earlier stays as it is.
    if (rests) return
    void load()
    // Beginning another turn makes an answer still on its way count as outdated.
    return () => void begin()
  }, [load, begin, rests, key, round])

  // After a failure each return to the window tries again. The listener goes as soon as an answer
  // is no longer 'failed'.
  const hasFailed = !rests && index?.kind === 'failed'
  useEffect(() => {
    if (!hasFailed) return
    return listen(window, 'focus', () => {
      if (!document.hidden) void load()
    })
  }, [hasFailed, load])

  return { index, load }
}
