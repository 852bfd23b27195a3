/** The folder in which the browser keeps its own: made ready before each start. */
import { mkdirSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'

/** What a new profile must say before the browser reads it: nothing is checked, offered, filled in or remembered. */
const preferences = {
  autofill: { credit_card_enabled: false, profile_enabled: false },
  browser: { enable_spellchecking: false },
  credentials_enable_service: false,
  spellcheck: { dictionaries: [] },
  translate: { enabled: false },
}

/** `more`: preferences that only this one has. */
export function prepareProfile(folder: string, more: object = {}) {
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 })
  try {
    const text = JSON.stringify({ ...preferences, ...more })
    writeFileSync(join(folder, 'Default', 'Preferences'), text, { flag: 'wx', mode: 0o600 })
  } catch {
    // A profile that has been used knows them.
  }
  // The address of the last run would be read as this one's.
  rmSync(join(folder, 'DevToolsActivePort'), { force: true })
  clearOldLock(folder)
}

/**
 * The browser locks its folder for the computer whose name it reads. Whoever starts it here holds the application's own
 * lock, so a browser lock under another name is left over from before the computer was renamed or the folder moved.
 */
function clearOldLock(folder: string) {
  try {
    const holder = readlinkSync(join(folder, 'SingletonLock'))
    if (holder.slice(0, holder.lastIndexOf('-')) === hostname()) return
  } catch {
    return
  }
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie'])
    rmSync(join(folder, name), { force: true })
}
