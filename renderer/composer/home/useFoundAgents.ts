/*
 * Finds the external agents on this computer for as long as the page wants them and a ready Engine
 * allows it. The list is read when that begins and again whenever the config changes, and a newer
 * reading overtakes an older one.
 */
import { useEffect, useState } from 'react'
import type { ExternalAgent } from '#core/engine/externalAgents.ts'
import { followConfig } from '#renderer/foundation/engine/configChanged.ts'
import { listExternalAgents } from '#renderer/foundation/engine/externalAgents.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { agentOrder } from '#renderer/foundation/models/order.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { offersAgents } from './pageState.ts'

const most = 3
/**
 * One shared array, so that resetting an empty list doesn't render again.
 */
const none: readonly ExternalAgent[] = []

/** Agents of other makers that are on this computer: a person may well have one before they have a model. */
export function useFoundAgents(isWanted: boolean): readonly ExternalAgent[] {
  const api = useHost(({ api }) => api)
  const version = useHost(({ state }) => state.engine.version)
  const isOffered = useHost(({ state }) => isWanted && state.engine.state === 'ready' && offersAgents(state))
  const [agents, setAgents] = useState(none)

  useEffect(() => {
    if (!isOffered) return
    const begin = latest()
    async function load() {
      const isLatest = begin()
      // No answer counts as no agents, which empties a list that was shown.
      const found = (await listExternalAgents(api, version))?.filter((agent) => agent.found) ?? []
      if (isLatest()) setAgents(found.toSorted((a, b) => agentOrder(a.id) - agentOrder(b.id)).slice(0, most))
    }
    void load()
    const off = followConfig(() => void load())
    // Calling `begin` outdates a reading under way, so it can't bring agents back after the reset.
    return () => {
      begin()
      off()
      setAgents(none)
    }
  }, [api, version, isOffered])

  return agents
}
