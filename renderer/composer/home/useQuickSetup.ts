import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { EngineProvider } from '#core/engine/providers.ts'
import { loadPlatformModelProviders } from '#renderer/composer/models/platformProviders.ts'
import { followConfig } from '#renderer/foundation/engine/configChanged.ts'
import { toastConfigResult } from '#renderer/foundation/engine/configToasts.ts'
import { switchProvider } from '#renderer/foundation/engine/providerModels.ts'
import { routeIdOf } from '#renderer/foundation/engine/providerRules.ts'
import { loadProviders } from '#renderer/foundation/engine/providers.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useConnectRequest } from '#renderer/foundation/routes/connect.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { loadEngineDefaults } from '#renderer/foundation/state/window/defaults.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { type QuickSetupChoices, quickSetupChoices } from './quickSetup.ts'

/** Null while they are read. */
export function useQuickSetupChoices(): (QuickSetupChoices & { current: string | null }) | null {
  const api = useHost(({ api }) => api)
  const { workspace: folder, account, engine } = useHost(({ state }) => state)
  const person = account.signedIn ? account.person?.id : undefined
  const { incarnation } = account
  const [choices, setChoices] = useState<ReturnType<typeof useQuickSetupChoices>>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: an Engine that is back may have other providers
  useEffect(() => {
    const begin = latest()
    async function load() {
      const isLatest = begin()
      const [list, platform] = await Promise.all([
        loadProviders(api, folder),
        person ? loadPlatformModelProviders(api, person, incarnation).catch(() => null) : null,
      ])
      const current = list?.current ?? null
      const found = quickSetupChoices(list?.providers ?? [], current, platform?.defaultRoute ?? null)
      if (isLatest()) setChoices({ ...found, current })
    }
    setChoices(null)
    void load()
    // A key may be stored without a model being chosen.
    const off = followConfig(() => void load())
    return () => {
      begin()
      off()
    }
  }, [api, folder, person, incarnation, engine.state])

  return choices
}

/** What new conversations begin with. */
interface Default {
  provider: EngineProvider
  model: string | null
}

/** Makes something the default at a click. */
export function useDefault(onConnected: () => void) {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const toasts = useToastManager()
  const [isApplying, setApplying] = useState(false)

  async function apply({ provider, model }: Default) {
    if (isApplying) return
    setApplying(true)
    const result = await switchProvider(api, provider, model, null, folder)
    setApplying(false)
    toastConfigResult(toasts, result, onConnected)
    if (result.kind === 'applied') onConnected()
  }

  return { apply, isApplying }
}

/**
 * Takes the model that is ready: at a click, and once by itself where the person has stored a key for it. While the dialog
 * is open they may be about to choose another one.
 */
export function useReadyDefault(ready: QuickSetupChoices['readyDefault'], onConnected: () => void) {
  const api = useHost(({ api }) => api)
  const { apply, isApplying } = useDefault(onConnected)
  const isConnecting = useConnectRequest() !== null
  const tried = useRef(new Set<string>())
  const key = ready && JSON.stringify([ready.provider.id, routeIdOf(ready.provider), ready.model])

  const applyReady = async () => {
    if (ready) await apply(ready)
  }
  const applyUnasked = useEffectEvent(async () => {
    // The person may have chosen one just now, and this page hasn't heard of it yet.
    const config = await loadEngineDefaults(api)
    if (config?.model) onConnected()
    else await applyReady()
  })
  const isAutomatic = ready?.provider.credentialState === 'configured' && !isConnecting
  useEffect(() => {
    if (!key || !isAutomatic || isApplying || tried.current.has(key)) return
    tried.current.add(key)
    void applyUnasked()
  }, [key, isAutomatic, isApplying])

  return { apply: applyReady, isApplying }
}
