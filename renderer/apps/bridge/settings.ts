/**
 * What a plugin keeps. Each of its frames, here and in other windows, has a copy of its own. So only what one has changed
 * goes to the Engine, over whatever is there by then, and the others are told.
 */
import { type Clock, pause, systemClock } from '#core/clock.ts'
import type { PluginSettings, PluginSettingsSnapshot } from '#core/plugins/messages.ts'
import { ask, type EngineHost, look } from '#renderer/foundation/failure/ask.ts'

const retryMs = 2000

/** By their names; undefined for what is gone. */
type Changes = ReadonlyMap<string, unknown>

const withChanges = (value: PluginSettings, changes: Changes): PluginSettings =>
  Object.fromEntries(
    Object.entries({ ...value, ...Object.fromEntries(changes) }).filter(([, kept]) => kept !== undefined),
  )

const isSame = (one: PluginSettings, other: PluginSettings) =>
  Object.keys({ ...one, ...other }).every((name) => JSON.stringify(one[name]) === JSON.stringify(other[name]))

interface Copy {
  /** Null until it has any. */
  value: PluginSettings | null
  saves: number
  tell(settings: PluginSettingsSnapshot): void
}

export type KeptSettings = ReturnType<typeof keepPluginSettings>

export function keepPluginSettings(api: EngineHost, name: string, clock: Clock = systemClock) {
  let stored: { value: PluginSettings; writable: boolean; revision: string | null } = {
    ...{ value: {}, writable: false, revision: null },
  }
  /** What the Engine doesn't have yet. */
  let unsaved: Changes = new Map()
  let isStale = false
  let isBusy = false
  const copies = new Set<Copy>()
  const windows = new BroadcastChannel(`ridavuz:plugin-settings:${name}`)
  windows.onmessage = () => copies.size > 0 && refresh()

  function tellCopies() {
    const value = withChanges(stored.value, unsaved)
    for (const copy of copies) {
      if (copy.value && isSame(copy.value, value)) continue
      copy.value = value
      copy.tell({ value, writable: stored.writable, saves: copy.saves })
    }
  }

  /** Answers whether the Engine did. What can't be read stays as it was known. */
  async function read() {
    const told = await look(api, 'GET /v1/apps/plugins/{name}/settings', { params: { name } })
    if (told) stored = { value: told.value, writable: told.writable, revision: told.revision ?? null }
    tellCopies()
    return told !== null
  }

  /** Answers false when it is worth another try. */
  async function write() {
    const changes = unsaved
    const value = withChanges(stored.value, changes)
    const { kind, body } = await ask(api, 'PUT /v1/apps/plugins/{name}/settings', {
      params: { name },
      body: { value, expected_revision: stored.revision },
    })
    if (kind === 'unknown' || kind === 'not_sent') return false
    // Somebody else was first.
    if (body?.conflict) return read()
    if (body?.written) {
      stored = { ...stored, value, revision: body.revision ?? null }
      windows.postMessage(null)
    }
    unsaved = new Map([...unsaved].filter(([name, kept]) => !changes.has(name) || changes.get(name) !== kept))
    return true
  }

  /** One after the other, or an old answer could hide what was written since. */
  async function settle() {
    if (isBusy) return
    isBusy = true
    while (isStale || unsaved.size > 0) {
      if (isStale) {
        isStale = false
        await read()
      } else if (!(await write())) await pause(clock, retryMs)
    }
    isBusy = false
  }

  function refresh() {
    isStale = true
    void settle()
  }

  return {
    /** For one more frame. It is told at first, and whenever another one has changed something. */
    open(tell: Copy['tell']) {
      const copy: Copy = { value: null, saves: 0, tell }
      copies.add(copy)
      refresh()
      return {
        /** `value` is all that the frame has now, `changed` the names of what is different since the last time. */
        save(value: PluginSettings, changed: readonly string[]): void {
          copy.value = value
          copy.saves++
          const changes = changed.map((name) => [name, Object.hasOwn(value, name) ? value[name] : undefined] as const)
          unsaved = new Map([...unsaved, ...changes])
          tellCopies()
          void settle()
        },
        close: (): void => void copies.delete(copy),
      }
    },
  }
}

const all = new WeakMap<EngineHost, Map<string, KeptSettings>>()

/** All frames of a page share it: one that takes another's place also gets what isn't saved yet. */
export function pluginSettingsFor(api: EngineHost, name: string): KeptSettings {
  const known = all.get(api) ?? new Map<string, KeptSettings>()
  all.set(api, known)
  const kept = known.get(name) ?? keepPluginSettings(api, name)
  known.set(name, kept)
  return kept
}
