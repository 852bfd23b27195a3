/** Reading and changing the choices of `keys.ts`. */
import { createSignal, type Off } from '#core/signal.ts'
import { choiceOf, type PrefKey } from './keys.ts'
import { allWindows, thisWindow } from './storage.ts'

export const PREF_PREFIX = 'ridavuz.'

/** Null: everything may have changed. */
const changed = createSignal<[key: string | null]>()

addEventListener('storage', ({ key, isTrusted }) => {
  // Only the browser speaks for other windows.
  if (isTrusted) allWindows.overtaken(key)
  changed.tell(key)
})

/** A window's own "none", which the last value of another must not replace. */
const none = ''

export function readPref(key: PrefKey): string | null {
  const { of } = choiceOf(key)
  const own = of ? thisWindow.get(PREF_PREFIX + key) : null
  if (own !== null || of === 'visit') return own === none ? null : own
  return allWindows.get(PREF_PREFIX + key)
}

/** Null removes the choice. */
export function writePref(key: PrefKey, text: string | null): void {
  const { of } = choiceOf(key)
  if (of) thisWindow.set(PREF_PREFIX + key, text ?? (of === 'window' ? none : null))
  if (of !== 'visit') allWindows.set(PREF_PREFIX + key, text)
  changed.tell(PREF_PREFIX + key)
}

/** All that are kept of a family, such as `crew.*`, whosever they are. */
export const prefKeys = (family: string): PrefKey[] =>
  allWindows.keys(PREF_PREFIX + family).map((key) => key.slice(PREF_PREFIX.length) as PrefKey)

/** False when the browser didn't take the last change: it holds only until the page closes. */
export const isPrefSaved = (key: PrefKey): boolean =>
  !(choiceOf(key).of === 'visit' ? thisWindow : allWindows).isRefused(PREF_PREFIX + key)

/** Reads, changes and writes in one step: never keep a choice to write it back later, another window may have changed it. */
export function changePref(key: PrefKey, change: (text: string | null) => string | null): string | null {
  const text = change(readPref(key))
  writePref(key, text)
  return text
}

/** The entries of a choice that is a list of texts; what is none counts as empty. */
export function readPrefList(key: PrefKey): string[] {
  try {
    const list: unknown = JSON.parse(readPref(key) ?? '[]')
    return Array.isArray(list) ? list.filter((entry) => typeof entry === 'string') : []
  } catch {
    return []
  }
}

/** `changePref` for a list. An empty one is removed. */
export function changePrefList(key: PrefKey, change: (entries: string[]) => readonly string[]): void {
  const entries = change(readPrefList(key)).slice(0, choiceOf(key).most)
  writePref(key, entries.length > 0 ? JSON.stringify(entries) : null)
}

/** Runs `heard` after each change of the choice, made in this window or in another. */
export function followPref(key: PrefKey, heard: () => void): Off {
  return changed.on((now) => {
    if (now === null || now === PREF_PREFIX + key) heard()
  })
}
