import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { systemClock } from '#core/clock.ts'
import { type Alone, createLock } from '#engine/store/lock.ts'
import { writeWhole } from '#engine/store/whole.ts'

interface Setting {
  default: string
  options?: readonly string[]
  /** A whole number, both ends included. */
  range?: readonly [least: number, most: number]
  /** A text of the person's own, which is nothing until they set one. */
  text?: { pattern: RegExp; what: string }
}

const yesNo = ['true', 'false']

/**
 * What the person can set, and what of it somebody heeds. Automatic review isn't offered: this Engine has nobody who could
 * review.
 */
export const SETTINGS = {
  permission_posture: { default: 'ask', options: ['ask', 'accept-edits', 'full-access'] },
  default_mode: { default: 'agent', options: ['plan', 'agent'] },
  /** Without this, agents run no commands, whatever else they may do. */
  allow_shell: { default: 'true', options: yesNo },
  /** Commands that the person has set to run by themselves. */
  'hooks.enabled': { default: 'true', options: yesNo },
  /** Agents may use the browser beside the conversation. */
  use_browser: { default: 'true', options: yesNo },
  /** Agents may let others do parts of their work. */
  subagents_enabled: { default: 'true', options: yesNo },
  /** Facts are remembered from one conversation to the next. */
  memory_enabled: { default: 'true', options: yesNo },
  /** How hard models think, where a conversation doesn't say. 'auto' leaves it to them. */
  reasoning_effort: {
    default: 'auto',
    options: ['auto', 'off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'],
  },
  /** Pages show each step of the agent's work, also when it is done. */
  show_tool_details: { default: 'false', options: yesNo },
  /** A conversation that grows too long for its model is condensed, from this part of the model's window on. */
  auto_compact: { default: 'true', options: yesNo },
  auto_compact_threshold_percent: { default: '80', range: [10, 100] },
  /** How the person calls their Vuzez, and how it looks. */
  vuzez_name: { default: '', text: { pattern: /^[^\p{Cc}]{0,32}$/u, what: 'at most 32 letters in one line' } },
  vuzez_color: {
    default: '',
    text: { pattern: /^(?:[a-z]{1,32}|#[0-9a-f]{6})?$/, what: 'a color’s name, or "#" with six digits' },
  },
} satisfies Record<string, Setting>

export type SettingKey = keyof typeof SETTINGS

export const isSettingKey = (key: unknown): key is SettingKey => typeof key === 'string' && Object.hasOwn(SETTINGS, key)

export const settingOf = (key: SettingKey): Setting => SETTINGS[key]

/** Why it can't become this, in words for the person; null when it can. */
export function refusalOf(key: SettingKey, value: string): string | null {
  const { options, text, range: [least, most] = [0, 0] } = settingOf(key)
  if (text) return text.pattern.test(value) ? null : `"${key}" is ${text.what}.`
  if (options) return options.includes(value) ? null : `"${key}" is one of ${options.join(', ')}.`
  const isInside = /^\d{1,9}$/.test(value) && Number(value) >= least && Number(value) <= most
  return isInside ? null : `"${key}" is a whole number from ${least} to ${most}.`
}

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
      return refusalOf(key, value) === null ? value : null
    } catch {
      return null
    }
  }

  return {
    stored,
    value: (key) => stored(key) ?? SETTINGS[key].default,
    set: (key, value) =>
      value === null ? rmSync(join(place, key), { force: true }) : writeWhole(join(place, key), `${value}\n`),
    alone: createLock(join(place, 'lock'), clock),
  }
}
