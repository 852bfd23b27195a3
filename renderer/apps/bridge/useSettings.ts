import { useCallback, useEffect, useRef, useState } from 'react'
import type { PluginSettings, PluginSettingsSnapshot } from '#core/plugins/messages.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { type KeptSettings, pluginSettingsFor } from './settings.ts'

/** What the plugin of that name keeps: undefined until it is read. Null for a name is one that may keep nothing. */
export function usePluginSettings(name: string | null): {
  settings: PluginSettingsSnapshot | null | undefined
  save(value: PluginSettings, changed: readonly string[]): void
} {
  const api = useHost(({ api }) => api)
  const [settings, setSettings] = useState<PluginSettingsSnapshot>()
  const own = useRef<ReturnType<KeptSettings['open']>>(null)
  useEffect(() => {
    if (name === null) return
    const opened = pluginSettingsFor(api, name).open(setSettings)
    own.current = opened
    return opened.close
  }, [api, name])
  const save = useCallback((...saved: [PluginSettings, readonly string[]]) => own.current?.save(...saved), [])
  return { settings: name === null ? null : settings, save }
}
