/**
 * What a plugin keeps, for one of its frames. Others may show the same plugin, here or in another window, and each frame has
 * a copy of its own. So only what one has changed goes to the Engine, over whatever is there by then.
 */
import { type Clock, pause, systemClock } from '#core/clock.ts'
import type { PluginSettings, PluginSettingsSnapshot } from '#core/plugins/messages.ts'
import { ask, type EngineHost, look } from '#renderer/foundation/failure/ask.ts'

const retryMs = 2000

interface Stored {
  value: PluginSettings
  revision: string | null
}

/** By their names; undefined for what is gone. */
type Changes = ReadonlyMap<string, unknown>

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

const changesFrom = (before: PluginSettings, now: PluginSettings): Changes =>
  new Map(
    Object.keys({ ...before, ...now })
      .filter((name) => !isSame(before[name], now[name]))
      .map((name) => [name, now[name]]),
  )

const withChanges = (value: PluginSettings, changes: Changes): PluginSettings =>
  Object.fromEntries(
    Object.entries({ ...value, ...Object.fromEntries(changes) }).filter(([, kept]) => kept !== undefined),
  )

export type KeptSettings = ReturnType<typeof keepPluginSettings>

export function keepPluginSettings(api: EngineHost, name: string, clock: Clock = systemClock) {
  let stored: Stored = { value: {}, revision: null }
  /** What the plugin has in its copy. */
  let seen: PluginSettings = {}
  let unsaved: Changes = new Map()
  let isSaving = false

  async function read(): Promise<PluginSettingsSnapshot | null> {
    const told = await look(api, 'GET /v1/apps/plugins/{name}/settings', { params: { name } })
    if (told) stored = { value: told.value, revision: told.revision ?? null }
    return told && { value: told.value, writable: told.writable }
  }

  /** Whether there is nothing left to do for it. */
  async function write(changes: Changes): Promise<boolean> {
    const value = withChanges(stored.value, changes)
    const { kind, body } = await ask(api, 'PUT /v1/apps/plugins/{name}/settings', {
      params: { name },
      body: { value, expected_revision: stored.revision },
    })
    if (kind === 'unknown' || kind === 'not_sent') return false
    if (!body) return true
    if (body.written) {
      stored = { value, revision: body.revision ?? null }
      return true
    }
    // Somebody else was first.
    return (await read()) !== null && write(changes)
  }

  async function saveAll() {
    if (isSaving) return
    isSaving = true
    while (unsaved.size > 0) {
      const changes = unsaved
      unsaved = new Map()
      if (await write(changes)) continue
      unsaved = new Map([...changes, ...unsaved])
      await pause(clock, retryMs)
    }
    isSaving = false
  }

  return {
    /** Never fails: what can't be read is empty, and can't be changed either. */
    async open(): Promise<PluginSettingsSnapshot> {
      const snapshot = (await read()) ?? { value: {}, writable: false }
      seen = snapshot.value
      return snapshot
    },
    save(value: PluginSettings): void {
      unsaved = new Map([...unsaved, ...changesFrom(seen, value)])
      seen = value
      void saveAll()
    },
  }
}
