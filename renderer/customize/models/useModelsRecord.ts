/** What the Engine says of its providers and of what new conversations begin with. It is read again whenever that may change. */
import { useCallback, useEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { SettingsSchemaRow } from '#core/engine/settings.ts'
import { keepConfigRead } from '#renderer/foundation/engine/configChanged.ts'
import { loadProviders, type Providers } from '#renderer/foundation/engine/providers.ts'
import { look } from '#renderer/foundation/failure/ask.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useAgentsRecord } from './useAgentsRecord.ts'

export interface ModelsRecord extends Providers {
  /**
   * Null if the config couldn't be read, names no model, or says that its model isn't available.
   */
  model: string | null
  effort: string | null
  effortRow: SettingsSchemaRow | null
}

/**
 * Asks for the three at once. Without the providers there is no record at all, while a missing
 * config or schema just leaves its own fields null.
 */
async function readRecord(api: HostApi): Promise<ModelsRecord | null> {
  const [providers, config, schema] = await Promise.all([
    loadProviders(api),
    look(api, 'GET /v1/config'),
    look(api, 'GET /v1/settings/schema'),
  ])
  if (!providers) return null
  return {
    ...providers,
    model: config?.model_available === false ? null : config?.model || null,
    effort: config?.reasoning_effort ?? null,
    effortRow: schema?.settings.find(({ key }) => key === 'reasoning_effort') ?? null,
  }
}

export function useModelsRecord() {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const engine = useHost(({ state }) => state.engine.state)
  const [record, setRecord] = useState<ModelsRecord | null>(null)
  const [hasFailed, setFailed] = useState(false)
  // `load` changes with the Engine's version. `reload` then changes with it, and the effect below
  // starts anew.
  const { agents, load } = useAgentsRecord(api)
  const [begin] = useState(latest)

  const reload = useCallback(async () => {
    const isLatest = begin()
    const next = await readRecord(api)
    if (!isLatest()) return
    // What is there stays until there is something newer.
    if (next) setRecord(next)
    // This can be true while an older record is still shown, so the two have to be looked at
    // separately.
    setFailed(!next)
    // The agents come last, and a run that was overtaken has returned before it gets here.
    await load()
  }, [api, begin, load])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another folder or Engine may have other providers
  useEffect(() => {
    const off = keepConfigRead(reload)
    return () => {
      off()
      // Outdates the read still on its way, so that the providers of the former folder or Engine
      // can't land in the record of the next.
      begin()
    }
  }, [reload, begin, folder, engine])

  return { api, record, hasFailed, agents, reload }
}
