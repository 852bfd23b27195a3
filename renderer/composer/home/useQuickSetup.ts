import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { loadPlatformModelProviders } from '#renderer/composer/models/platformProviders.ts'
import { followConfig } from '#renderer/foundation/engine/configChanged.ts'
import { toastConfigResult } from '#renderer/foundation/engine/configToasts.ts'
import { switchProvider } from '#renderer/foundation/engine/providerModels.ts'
import { loadProviders } from '#renderer/foundation/engine/providers.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { type QuickSetupChoices, quickSetupChoices, routeIdOf } from './quickSetup.ts'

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

/** Takes the model that is ready: at a click, and once by itself where the person has stored a key for it. */
export function useReadyDefault(ready: QuickSetupChoices['readyDefault'], onConnected: () => void) {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const toasts = useToastManager()
  const [isApplying, setApplying] = useState(false)
  const tried = useRef(new Set<string>())
  const key = ready && JSON.stringify([ready.provider.id, routeIdOf(ready.provider), ready.model])

  async function apply() {
    if (!ready || isApplying) return
    setApplying(true)
    const result = await switchProvider(api, ready.provider, ready.model, null, folder)
    setApplying(false)
    toastConfigResult(toasts, result, onConnected)
    if (result.kind === 'applied') onConnected()
  }

  const applyUnasked = useEffectEvent(apply)
  const isAutomatic = ready?.provider.credentialState === 'configured'
  useEffect(() => {
    if (!key || !isAutomatic || isApplying || tried.current.has(key)) return
    tried.current.add(key)
    void applyUnasked()
  }, [key, isAutomatic, isApplying])

  return { apply, isApplying }
}
