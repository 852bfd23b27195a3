/** Shared conversations that a person has taken out of their sidebar. All windows agree on them. */
import { useMemo, useSyncExternalStore } from 'react'
import { isPrefSaved, PREF_PREFIX, readPref, writePref } from '#renderer/foundation/kept/prefs.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'

const changed = 'ridavuz:sessions-hidden'
const keyStart = 'sessions.hidden:'

const keyOf = (person: string, id: string) => `${keyStart}${JSON.stringify([person, id])}` as const

export const isSessionHidden = (person: string, id: string): boolean => readPref(keyOf(person, id)) === '1'

/** False when it can't be kept; all stays as it was then. */
export function setSessionHidden(person: string, id: string, hidden: boolean): boolean {
  const key = keyOf(person, id)
  const before = readPref(key)
  writePref(key, hidden ? '1' : null)
  const isSaved = isPrefSaved(key)
  if (isSaved) dispatchEvent(new Event(changed))
  else writePref(key, before)
  return isSaved
}

function follow(heard: () => void) {
  const stored = ({ key }: StorageEvent) => {
    if (key === null || key.startsWith(PREF_PREFIX + keyStart)) heard()
  }
  addEventListener(changed, heard)
  addEventListener('storage', stored)
  return () => {
    removeEventListener(changed, heard)
    removeEventListener('storage', stored)
  }
}

export function useHiddenSessions(person: string | null, conversations: readonly RosterRow[]): ReadonlySet<string> {
  const isHidden = ({ id, group, agent }: RosterRow) =>
    person !== null && group && !agent && isSessionHidden(person, id)
  // As a text, which is the same while they are.
  const ids = useSyncExternalStore(follow, () => JSON.stringify(conversations.filter(isHidden).map(({ id }) => id)))
  return useMemo(() => new Set(JSON.parse(ids)), [ids])
}
