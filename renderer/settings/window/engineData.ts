/** What the Engine says of its settings, read once for all pages. */
import { useCallback, useEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { EngineView } from '#core/records/hostState.ts'
import { keepConfigRead } from '#renderer/foundation/engine/configChanged.ts'
import { loadProviders } from '#renderer/foundation/engine/providers.ts'
import { look } from '#renderer/foundation/failure/ask.ts'
import { latest } from '#renderer/foundation/latest.ts'
import type { SettingsWindow } from './context.ts'

type EngineData = Pick<SettingsWindow, 'schema' | 'config' | 'providers' | 'settled'>

const unread: EngineData = { schema: null, config: null, providers: null, settled: false }

export function useEngineData(api: HostApi, engine: EngineView, folder: string | null) {
  const [data, setData] = useState(unread)
  const [begin] = useState(latest)
  const isReady = engine.state === 'ready'

  const read = useCallback(async () => {
    const isLatest = begin()
    const [schema, config, providers] = await Promise.all([
      look(api, 'GET /v1/settings/schema'),
      look(api, 'GET /v1/config'),
      loadProviders(api),
    ])
    if (!isLatest()) return
    setData((old) => {
      // What can't be read now stays as it was, unless it was of another folder or Engine.
      const known = old.settled ? old : unread
      return {
        schema: schema?.settings ?? known.schema,
        config: config ?? known.config,
        providers: providers ?? known.providers,
        settled: true,
      }
    })
  }, [api, begin])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another folder or Engine has other settings
  useEffect(() => {
    if (!isReady) return
    const off = keepConfigRead(read)
    return () => {
      off()
      begin()
      setData((old) => ({ ...old, settled: false }))
    }
  }, [read, begin, isReady, folder, engine.version, engine.commit])

  const reload = useCallback(() => {
    if (isReady) void read()
  }, [isReady, read])
  return { ...data, ready: isReady, reload }
}
