/** What the plugin keeps. It reads and changes a copy of its own; each change goes to the page whole. */
import {
  isPluginSettings,
  isPluginSettingsKey,
  PLUGIN_SETTINGS_MAX_KEYS,
  type PluginAction,
  type PluginSettings,
  type PluginSettingsSnapshot,
} from '#core/plugins/messages.ts'
import { createSignal, type Off } from '#core/signal.ts'

interface SettingsNeeds {
  snapshot: PluginSettingsSnapshot | null
  act(action: PluginAction): void
  emit(event: string, value: unknown): void
}

export function createSettings({ snapshot, act, emit }: SettingsNeeds) {
  const changed = createSignal<[PluginSettings]>()
  const writable = snapshot?.writable ?? true
  let values = new Map(allowed(snapshot?.value ?? {}))

  const getAll = (): PluginSettings => Object.fromEntries(values)

  function tell() {
    const value = getAll()
    if (snapshot?.writable && isPluginSettings(value)) act({ kind: 'settings-save', value })
    changed.tell(value)
    emit('settings:changed', value)
  }

  return {
    writable,
    getAll,
    get: (key?: string, fallback?: unknown): unknown =>
      key === undefined ? getAll() : values.has(key) ? values.get(key) : fallback,
    set(key: string, value: unknown): void {
      if (!isPluginSettingsKey(key) || (!values.has(key) && values.size >= PLUGIN_SETTINGS_MAX_KEYS)) return
      values.set(key, value)
      tell()
    },
    replace(next: PluginSettings): void {
      if (typeof next !== 'object' || next === null || Array.isArray(next)) return
      values = new Map(allowed(next))
      tell()
    },
    describe: (key?: string) =>
      key === undefined ? { writable, keys: [...values.keys()] } : { writable, key, value: values.get(key) },
    onChange: changed.on,
    subscribe: (heard: () => void): Off => changed.on(() => heard()),
  }
}

const allowed = (value: PluginSettings) =>
  Object.entries(value)
    .filter(([key]) => isPluginSettingsKey(key))
    .slice(0, PLUGIN_SETTINGS_MAX_KEYS)
