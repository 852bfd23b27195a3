/**
 * One copy of the Engine's catalog of models. Focus, polls and changed settings all ask for loads: one runs at a time, one
 * more may wait, and only the newest request may write.
 */
import { createStore } from 'zustand/vanilla'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { latest } from '#renderer/foundation/latest.ts'
import type { loadModelCatalog } from '#renderer/foundation/models/catalog.ts'
import type { ModelCatalog } from '#renderer/foundation/models/records.ts'
import type { refreshProviderModels } from '#renderer/foundation/models/refresh.ts'

export interface CatalogState {
  catalog: ModelCatalog | null
  loading: boolean
  /** It couldn't be read, or a provider's list couldn't. */
  failed: boolean
}

/** Whose catalog it is. */
export interface CatalogBinding {
  api: EngineHost
  scope: string
}

export const noCatalog: CatalogState = { catalog: null, loading: false, failed: false }

interface CatalogNeeds {
  load: typeof loadModelCatalog
  refresh: typeof refreshProviderModels
  forgetRefreshes(): void
}

interface Request {
  api: EngineHost
  /** The providers are asked for their lists too: those that are due, or with `force` all. */
  refresh: boolean
  force: boolean
  isLatest(): boolean
}

export function createCatalogStore({ load, refresh, forgetRefreshes }: CatalogNeeds) {
  const store = createStore<{ binding: CatalogBinding | null; shown: CatalogState }>(() => ({
    binding: null,
    shown: noCatalog,
  }))
  const begin = latest()
  let waiting: Request | null = null
  let working: Request | null = null
  let loop: Promise<void> | null = null
  /** Stays through plain loads, which ask no provider. */
  let refreshFailed = false

  const shown = () => store.getState().shown
  const isCurrent = ({ api, isLatest }: Request) => isLatest() && store.getState().binding?.api === api

  function show(change: Partial<CatalogState>) {
    const before = shown()
    const next = { ...before, ...change }
    const isSame = next.catalog === before.catalog && next.loading === before.loading && next.failed === before.failed
    if (!isSame) store.setState({ shown: next })
  }

  async function serve(request: Request) {
    const { api } = request
    const showCatalog = (catalog: ModelCatalog) => show({ catalog, failed: catalog.failed || refreshFailed })
    if (request.refresh || !shown().catalog) show({ loading: true })

    const catalog = await load(api, shown().catalog, !request.refresh)
    if (!isCurrent(request)) return
    showCatalog(catalog)

    if (request.refresh) {
      const { attempted, failed } = await refresh(api, [...catalog.providers, ...catalog.unlisted], request.force)
      if (!isCurrent(request)) return
      if (attempted) {
        refreshFailed = failed.length > 0
        const refreshed = await load(api, catalog, false)
        if (!isCurrent(request)) return
        showCatalog(refreshed)
      }
    }
    show({ loading: false })
  }

  async function work() {
    // Whoever has started the loop holds its promise before anything happens in it.
    await Promise.resolve()
    while (waiting) {
      const request = waiting
      waiting = null
      working = request
      if (!isCurrent(request)) continue
      await serve(request).catch(() => {
        if (isCurrent(request)) show({ ...noCatalog, failed: true })
      })
    }
    working = null
    loop = null
  }

  /** Completes when nothing is left to load. */
  function reload(api: EngineHost, refresh = false, force = false): Promise<void> {
    const isServed = !refresh && !waiting && working?.api === api && isCurrent(working)
    if (loop && isServed) return loop
    const replaced = waiting?.api === api ? waiting : null
    waiting = {
      api,
      refresh: refresh || Boolean(replaced?.refresh),
      force: force || Boolean(replaced?.force),
      isLatest: begin(),
    }
    loop ??= work()
    return loop
  }

  function forget() {
    refreshFailed = false
    forgetRefreshes()
  }

  /** Null: it is nobody's any more. Another binding begins empty, and what was under way is void. */
  function bind(binding: CatalogBinding | null) {
    const bound = store.getState().binding
    if (bound?.api === binding?.api && bound?.scope === binding?.scope) return
    begin()
    waiting = null
    forget()
    store.setState({ binding, shown: noCatalog })
  }

  /** The providers may be others now, with other keys. */
  function configChanged(api: EngineHost): Promise<void> {
    forget()
    return reload(api, true)
  }

  return { store, bind, reload, configChanged }
}
