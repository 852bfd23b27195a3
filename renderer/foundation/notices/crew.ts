/**
 * The person's crew in a folder. It is kept in the pages' storage; the Engine and the account know of its members too,
 * and tell what was changed there.
 */
import { useContext, useEffect, useMemo, useSyncExternalStore } from 'react'
import type { HostState } from '#core/records/hostState.ts'
import type { PrefKey } from '#renderer/foundation/kept/keys.ts'
import { changePref, followPref, prefKeys, readPref } from '#renderer/foundation/kept/prefs.ts'
import { isFilled, parseVuzezRegistry, syncCrew } from '#renderer/foundation/slots.ts'
import { HostContext, useHost } from '#renderer/foundation/state/contexts.ts'
import { type CrewRegistry, emptyCrew } from './crewTypes.ts'

export interface Crew {
  crew: CrewRegistry
  /** What is kept can't be read. It stays as it is. */
  error: boolean
}

export const crewKey = (person: string | null, folder: string | null): PrefKey =>
  `crew.${JSON.stringify([person, folder])}`

/** The one that a window shows. */
export const crewKeyIn = ({ account, workspace }: HostState): PrefKey => crewKey(account.person?.id ?? null, workspace)

const cache = new Map<string, Crew & { text: string | null }>()

/** The same record as long as nothing was changed. */
export function readCrew(key: PrefKey): Crew {
  const text = readPref(key)
  const known = cache.get(key)
  if (known?.text === text) return known
  let read: Crew = { crew: emptyCrew, error: true }
  try {
    read = { crew: parseVuzezRegistry(text), error: false }
  } catch {}
  const entry = { ...read, text }
  cache.set(key, entry)
  return entry
}

/** Answers false when nothing was changed: what is kept can't be read, or the change breaks a rule. */
export function updateCrew(key: PrefKey, change: (crew: CrewRegistry) => CrewRegistry): boolean {
  // Without the rules of the crew, what is kept would be taken for nothing.
  if (!isFilled(parseVuzezRegistry)) return false
  try {
    changePref(key, (text) => JSON.stringify(change(parseVuzezRegistry(text))))
    return true
  } catch {
    return false
  }
}

/**
 * For what holds in all folders. Answers whether it was changed in that one; where else a crew can't be changed, it stays as
 * it is.
 */
export function updateCrews(key: PrefKey, change: (crew: CrewRegistry) => CrewRegistry): boolean {
  const isChanged = updateCrew(key, change)
  if (isChanged) for (const other of prefKeys('crew.')) if (other !== key) updateCrew(other, change)
  return isChanged
}

/** Which crew each page has looked at last, and why. Many components follow one. */
const synced = new WeakMap<object, string>()

type CrewView = Crew & { update(change: (crew: CrewRegistry) => CrewRegistry): boolean }

export function useCrew(): CrewView {
  const host = useContext(HostContext)!
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const signedIn = useHost(({ state }) => state.account.signedIn)
  const folder = useHost(({ state }) => state.workspace)
  const engine = useHost(({ state }) => state.engine.state)
  const key = crewKey(person, folder)

  useEffect(() => {
    const why = [engine, signedIn, key].join(' ')
    if (synced.get(host) === why) return
    synced.set(host, why)
    void syncCrew(host.getState())
  }, [host, key, engine, signedIn])

  const crew = useSyncExternalStore(
    useMemo(() => (heard: () => void) => followPref(key, heard), [key]),
    () => readCrew(key),
  )
  return useMemo(() => ({ ...crew, update: (change) => updateCrew(key, change) }), [crew, key])
}
