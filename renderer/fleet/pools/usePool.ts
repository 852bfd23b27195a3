/** What workers can run on at one provider, and what of it the person lets them have. */
import { useCallback, useEffect, useRef, useState } from 'react'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import {
  fleetModelsChanged,
  loadFleetModelCandidates,
  loadWorkerModelPool,
  type PoolView,
  probeWorkerPoolSupport,
} from '#renderer/foundation/fleet/pools.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { readRoutableModelSet, type RoutableModelSet } from '#renderer/foundation/models/routable.ts'

export interface PoolPlace {
  api: EngineHost
  workspace: string
  kind: string
  routeId: string
}

export interface LoadedPool {
  candidates: RoutableModelSet
  /** Null where this computer's pages keep the choice. */
  pool: PoolView | null
}

/**
 * `loading` is only the state at the start. A later reload leaves what is shown in place until it
 * has an answer.
 */
export type PoolState = LoadedPool | 'loading' | 'failed'

/**
 * Answers null as soon as one step fails; the caller turns that into `failed`. The pool is read
 * after the candidates because `loadWorkerModelPool` needs them.
 */
async function load({ api, workspace, kind, routeId }: PoolPlace, keeps: boolean, refresh: boolean) {
  if (refresh) {
    const told = await ask(api, 'POST /v1/providers/{kind}/models/refresh', {
      params: { kind: keeps ? routeId : kind },
      query: { model_provider_id: routeId },
      expectedWorkspace: workspace,
    })
    if (told.kind !== 'done') return null
  }
  const read = keeps ? loadFleetModelCandidates : readRoutableModelSet
  const candidates = await read(api, kind, routeId, workspace).catch(() => null)
  // An empty list counts as a failure only where the page keeps the choice. With an Engine that
  // keeps it, the pool is still read.
  if (!candidates || (!keeps && candidates.ids.length === 0)) return null
  const told = keeps ? await loadWorkerModelPool(api, workspace, candidates) : null
  if (told && told.kind !== 'done') return null
  return { candidates, pool: told?.pool ?? null }
}

/** `reload(true)` has the provider asked for its models first. */
export function usePool({ api, workspace, kind, routeId }: PoolPlace) {
  const [state, setState] = useState<PoolState>('loading')
  // `latest` is passed uncalled, so React runs it once and `begin` stays the same function through
  // all renders.
  const [begin] = useState(latest)
  /** Once the Engine has kept it, nothing else will do. */
  const keeps = useRef(false)

  const reload = useCallback(
    async (refresh = false) => {
      // Makes every earlier run outdated. Each run checks `isLatest` after its waits, so a slow
      // old answer can't replace a newer one.
      const isLatest = begin()
      const support = await probeWorkerPoolSupport(api, workspace)
      if (!isLatest()) return
      // An Engine that has kept the choice and then answers as `legacy` counts as lost. Otherwise
      // the page would quietly switch to a choice of its own.
      const isLost = support === 'unavailable' || (support === 'legacy' && keeps.current)
      keeps.current ||= support === 'engine'
      const place = { api, workspace, kind, routeId }
      const loaded = isLost ? null : await load(place, keeps.current, refresh)
      if (isLatest()) setState(loaded ?? 'failed')
    },
    [api, workspace, kind, routeId, begin],
  )
  useEffect(() => {
    const again = () => void reload()
    // The signal matters only where the Engine keeps the choice; the focus listener reloads in
    // both cases.
    const off = fleetModelsChanged.on(() => {
      if (keeps.current) again()
    })
    again()
    addEventListener('focus', again)
    return () => {
      // Called only to outdate a load that is still running, so that it sets no state after the
      // cleanup.
      begin()
      off()
      removeEventListener('focus', again)
    }
  }, [reload, begin])
  return { state, reload, isKeptByEngine: () => keeps.current }
}
