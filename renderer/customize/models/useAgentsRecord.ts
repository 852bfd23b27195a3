/*
 * Asks first whether the agents' route is available and then, if it is, for the list, writing each
 * answer to the state as it comes. Nothing is read until a caller runs `load`. After each wait a
 * run asks whether it is still the latest, so a slow older answer can't replace a newer one.
 */
import { useCallback, useEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import {
  type AgentsRoute,
  checkExternalAgentsRoute,
  externalAgentsEnabled,
  listExternalAgents,
} from '#renderer/foundation/engine/externalAgents.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'

export interface AgentsRecord {
  /** The person wants to see them. */
  enabled: boolean
  route: AgentsRoute | null
  /**
   * Null until it is read, and where the route isn't available. A read that gives nothing makes it
   * empty instead.
   */
  list: readonly ExternalAgent[] | null
}

/** What the Engine says of coding agents, each time that somebody has it loaded. */
export function useAgentsRecord(api: HostApi) {
  const version = useHost(({ state }) => state.engine.version)
  const [agents, setAgents] = useState<AgentsRecord>({ enabled: true, route: null, list: null })
  const [begin] = useState(latest)
  // Leaving the page begins a run that nobody finishes, so that an answer still on its way counts
  // as outdated.
  useEffect(() => () => void begin(), [begin])

  const load = useCallback(async () => {
    const isLatest = begin()
    const enabled = externalAgentsEnabled()
    if (!enabled) return setAgents({ enabled, route: null, list: null })
    const route = await checkExternalAgentsRoute(api)
    if (!isLatest()) return
    // The old list stays while the new one is on its way, but goes at once when the route isn't
    // available.
    setAgents(({ list }) => ({ enabled, route, list: route === 'available' ? list : null }))
    if (route !== 'available') return
    const list = (await listExternalAgents(api, version)) ?? []
    if (isLatest()) setAgents({ enabled, route, list })
  }, [api, version, begin])
  return { agents, load }
}
