import { randomUUID } from 'node:crypto'
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { systemClock } from '#core/clock.ts'
import { type Alone, createLock } from '#engine/store/lock.ts'

interface Setting {
  default: string
  options: readonly string[]
}

/** What the person can set. Automatic review isn't offered: this Engine has nobody who could review. */
export const SETTINGS = {
  permission_posture: { default: 'ask', options: ['ask', 'accept-edits', 'full-access'] },
  default_mode: { default: 'agent', options: ['plan', 'agent'] },
} satisfies Record<string, Setting>

export type SettingKey = keyof typeof SETTINGS

export const isSettingKey = (key: unknown): key is SettingKey => typeof key === 'string' && Object.hasOwn(SETTINGS, key)

/**
 * The person's settings. Each is a small file of its own that is read whenever it counts, so all Engines see the same at
 * once, and two that write different ones can't undo each other.
 */
export interface Settings {
  /** Null where the person has set nothing that this Engine knows. */
  stored(key: SettingKey): string | null
  value(key: SettingKey): string
  /** Null goes back to the default. Throws when it can't be kept. */
  set(key: SettingKey, value: string | null): void
  /** Whoever writes does it in here, and looks first if it depends: no other Engine writes meanwhile. */
  alone: Alone
}

export function createSettings(place: string, clock = systemClock): Settings {
  function stored(key: SettingKey) {
    try {
      const value = readFileSync(join(place, key), 'utf8').trim()
      return SETTINGS[key].options.includes(value) ? value : null
    } catch {
      return null
    }
  }

  function set(key: SettingKey, value: string | null) {
    const file = join(place, key)
    if (value === null) return rmSync(file, { force: true })
    mkdirSync(place, { recursive: true, mode: 0o700 })
    // Whoever reads meanwhile finds the old value or the new one, never half of it.
    const draft = `${file}.${randomUUID()}`
    try {
      writeFileSync(draft, `${value}\n`, { mode: 0o600, flush: true })
      renameSync(draft, file)
    } finally {
      rmSync(draft, { force: true })
    }
  }

  return {
    stored,
    value: (key) => stored(key) ?? SETTINGS[key].default,
    set,
    alone: createLock(join(place, 'lock'), clock),
  }
}
