import { useEffect, useState } from 'react'
import type { PluginSettings, PluginSettingsSnapshot } from '#core/plugins/messages.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { keepPluginSettings } from './settings.ts'

const never = { settings: null, save: () => {} }

/** What the plugin of that name keeps: undefined until it is read. Null for a name is one that may keep nothing. */
export function usePluginSettings(name: string | null): {
  settings: PluginSettingsSnapshot | null | undefined
  save(value: PluginSettings): void
} {
  const api = useHost(({ api }) => api)
  const [kept] = useState(() => name && keepPluginSettings(api, name))
  const [settings, setSettings] = useState<PluginSettingsSnapshot>()
  useEffect(() => {
    if (kept) void kept.open().then(setSettings)
  }, [kept])
  return kept ? { settings, save: kept.save } : never
}
