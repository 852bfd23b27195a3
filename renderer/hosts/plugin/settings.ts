/**
 * What the plugin keeps. It reads and changes a copy of its own; each change goes to the page whole. Others may show the
 * same plugin, and what they change comes from there.
 */
import {
  isPluginSettings,
  isPluginSettingsKey,
  PLUGIN_SETTINGS_MAX_KEYS,
  type PluginAction,
  type PluginSettings,
  type PluginSettingsSnapshot,
} from '#core/plugins/messages.ts'
import { createSignal, type Off } from '#core/signal.ts'
import type { Surroundings } from './surroundings.ts'

interface SettingsNeeds {
  surroundings: Pick<Surroundings, 'settings' | 'onSettings' | 'emit'>
  act(action: PluginAction): void
}

export function createSettings({ surroundings, act }: SettingsNeeds) {
  const snapshot = surroundings.settings()
  const changed = createSignal<[PluginSettings]>()
  const writable = snapshot?.writable ?? true
  let values = new Map(allowed(snapshot?.value ?? {}))
  /** What the page has of it. Whoever gets a list from here can change it in place, so this holds no values. */
  let saved = textsOf(values)
  let saves = 0
  let isSaved = true

  const getAll = (): PluginSettings => Object.fromEntries(values)

  function tell() {
    const value = getAll()
    changed.tell(value)
    surroundings.emit('settings:changed', value)
  }

  function save() {
    const value = getAll()
    isSaved = isPluginSettings(value)
    if (!isSaved) return
    const before = saved
    saved = textsOf(values)
    const names = [...new Set([...before.keys(), ...saved.keys()])]
    saves++
    act({ kind: 'settings-save', value, changed: names.filter((name) => before.get(name) !== saved.get(name)) })
  }

  function change(next: ReadonlyMap<string, unknown>) {
    values = new Map(next)
    if (snapshot?.writable) save()
    tell()
  }

  surroundings.onSettings((next: PluginSettingsSnapshot) => {
    // The page hasn't heard all of this one's own changes yet. It says it again when it has.
    if (next.saves !== saves || !isSaved) return
    const before = saved
    values = new Map(allowed(next.value))
    saved = textsOf(values)
    if (before.size !== saved.size || [...saved].some(([name, text]) => before.get(name) !== text)) tell()
  })

  return {
    writable,
    getAll,
    get: (key?: string, fallback?: unknown): unknown =>
      key === undefined ? getAll() : values.has(key) ? values.get(key) : fallback,
    set(key: string, value: unknown): void {
      if (!isPluginSettingsKey(key) || (!values.has(key) && values.size >= PLUGIN_SETTINGS_MAX_KEYS)) return
      change(new Map(values).set(key, value))
    },
    replace(next: PluginSettings): void {
      if (typeof next !== 'object' || next === null || Array.isArray(next)) return
      change(new Map(allowed(next)))
    },
    describe: (key?: string) =>
      key === undefined ? { writable, keys: [...values.keys()] } : { writable, key, value: values.get(key) },
    onChange: changed.on,
    subscribe: (heard: () => void): Off => changed.on(() => heard()),
  }
}

const textsOf = (values: ReadonlyMap<string, unknown>) =>
  new Map([...values].map(([name, value]) => [name, JSON.stringify(value)]))

const allowed = (value: PluginSettings) =>
  Object.entries(value)
    .filter(([key]) => isPluginSettingsKey(key))
    .slice(0, PLUGIN_SETTINGS_MAX_KEYS)
