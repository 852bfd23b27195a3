/**
 * What pages still keep of an account that has ended: names of its sessions and projects, and what was chosen for them. An
 * account says beforehand when it ends, and its person can be anywhere by then.
 */
import { isRecord, parseJson } from '#core/records/open.ts'
import { clearRecords } from './adoptRecords.ts'
import { type Choice, choices, type PrefKey } from './keys.ts'
import { changePref, prefKeys, readPref, writePref } from './prefs.ts'

const personal = Object.entries<Choice>(choices).flatMap(([name, { person }]) => (person ? [name as PrefKey] : []))

const endKey = (person: string): PrefKey => `account-ends:${person}`

/** Null: it goes on. */
export const noteAccountEnd = (person: string, at: string | null): void => {
  if (at !== readPref(endKey(person))) writePref(endKey(person), at)
}

/** Whether a name is theirs, in one of the forms that `person` in `keys.ts` names. */
function isOf(person: string, name: string): boolean {
  if (name === person || name === encodeURIComponent(person)) return true
  const list = parseJson(/^\[.*\]/s.exec(name)?.[0] ?? null)
  return Array.isArray(list) && list.includes(person)
}

export async function forgetAccount(person: string): Promise<void> {
  for (const name of personal) {
    if (name.endsWith('*')) {
      const family = name.slice(0, -1)
      for (const key of prefKeys(family)) if (isOf(person, key.slice(family.length))) writePref(key, null)
    } else {
      changePref(name, (text) => {
        const entries = parseJson(text)
        const others = Object.entries(isRecord(entries) ? entries : {}).filter(([owner]) => !isOf(person, owner))
        return others.length > 0 ? JSON.stringify(Object.fromEntries(others)) : null
      })
    }
  }
  await clearRecords(person)
}

/** To be called when somebody has signed in: whoever can do that has an account that lives. */
export async function forgetEndedAccounts(present: string, now: number): Promise<void> {
  for (const key of prefKeys('account-ends:')) {
    const person = key.slice('account-ends:'.length)
    if (!(Date.parse(readPref(key) ?? '') <= now)) continue
    if (person === present) writePref(key, null)
    else await forgetAccount(person)
  }
}
