/** What the Engine says of its providers and of what new conversations begin with. It is read again whenever that may change. */
import { useCallback, useEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import type { SettingsSchemaRow } from '#core/engine/settings.ts'
import { keepConfigRead } from '#renderer/foundation/engine/configChanged.ts'
import {
  type AgentsRoute,
  checkExternalAgentsRoute,
  externalAgentsEnabled,
  listExternalAgents,
} from '#renderer/foundation/engine/externalAgents.ts'
import { loadProviders, type Providers } from '#renderer/foundation/engine/providers.ts'
import { look } from '#renderer/foundation/failure/ask.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'

export interface ModelsRecord extends Providers {
  model: string | null
  effort: string | null
  effortRow: SettingsSchemaRow | null
}

export interface AgentsRecord {
  /** The person wants to see them. */
  enabled: boolean
  route: AgentsRoute | null
  list: readonly ExternalAgent[] | null
}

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
  const version = useHost(({ state }) => state.engine.version)
  const [record, setRecord] = useState<ModelsRecord | null>(null)
  const [hasFailed, setFailed] = useState(false)
  const [agents, setAgents] = useState<AgentsRecord>({ enabled: true, route: null, list: null })
  const [begin] = useState(latest)

  const reload = useCallback(async () => {
    const isLatest = begin()
    const next = await readRecord(api)
    if (!isLatest()) return
    // What is there stays until there is something newer.
    if (next) setRecord(next)
    setFailed(!next)

    const enabled = externalAgentsEnabled()
    if (!enabled) return setAgents({ enabled, route: null, list: null })
    const route = await checkExternalAgentsRoute(api)
    if (!isLatest()) return
    setAgents(({ list }) => ({ enabled, route, list: route === 'available' ? list : null }))
    if (route !== 'available') return
    const list = (await listExternalAgents(api, version)) ?? []
    if (isLatest()) setAgents({ enabled, route, list })
  }, [api, version, begin])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another folder or Engine may have other providers
  useEffect(() => {
    const off = keepConfigRead(reload)
    return () => {
      off()
      begin()
    }
  }, [reload, begin, folder, engine])

  return { api, record, hasFailed, agents, reload }
}
