/**
 * What pages still keep of an account that has ended: names of its sessions and projects, and what was chosen for them. An
 * account says beforehand when it ends, and its person can be anywhere by then.
 */
import { isRecord } from '#core/records/open.ts'
import { clearRecords } from './adoptRecords.ts'
import type { PrefKey } from './keys.ts'
import { changePref, prefKeys, readPref, writePref } from './prefs.ts'

const families = [
  ...[
    'local-projects:',
    'project-local-folders:',
    'account-project-names:',
    'artifacts-local-index:',
    'declined-invites:',
    'sessions.order:',
  ],
  ...['sessions.hidden:', 'cloud-failure-notice:', 'crew.', 'workspace-view.'],
]
const lists: readonly PrefKey[] = ['cloud-routes', 'cloud-route-defaults']

const endKey = (person: string): PrefKey => `account-ends:${person}`

/** Null: it goes on. */
export const noteAccountEnd = (person: string, at: string | null): void => {
  if (at !== readPref(endKey(person))) writePref(endKey(person), at)
}

/** Whose a name is: it holds them alone, or in a list with a folder or a conversation. */
function isOf(person: string, name: string): boolean {
  if (name === person || name === encodeURIComponent(person)) return true
  const list = /^\[.*\]/s.exec(name)?.[0]
  try {
    return list !== undefined && (JSON.parse(list) as unknown[]).includes(person)
  } catch {
    return false
  }
}

export async function forgetAccount(person: string): Promise<void> {
  for (const family of families) {
    for (const key of prefKeys(family)) if (isOf(person, key.slice(family.length))) writePref(key, null)
  }
  for (const list of lists) {
    changePref(list, (text) => {
      const entries: unknown = JSON.parse(text ?? '{}')
      const others = Object.entries(isRecord(entries) ? entries : {}).filter(([name]) => !isOf(person, name))
      return others.length > 0 ? JSON.stringify(Object.fromEntries(others)) : null
    })
  }
  writePref(endKey(person), null)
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
