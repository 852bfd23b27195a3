/**
 * The person's crew in a folder. It is kept in the pages' storage; the Engine and the account know of its members too,
 * and tell what was changed there.
 */
import { useContext, useEffect, useMemo, useSyncExternalStore } from 'react'
import type { Off } from '#core/signal.ts'
import type { PrefKey } from '#renderer/foundation/kept/keys.ts'
import { changePref, followPref, PREF_PREFIX, readPref } from '#renderer/foundation/kept/prefs.ts'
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

/** How often another window has changed its crew: that is the same one, and has to be looked at here as well. */
let changesElsewhere = 0
const followElsewhere = (heard: () => void): Off => {
  const hear = ({ key }: StorageEvent) => {
    if (key?.startsWith(`${PREF_PREFIX}crew.`)) heard()
  }
  addEventListener('storage', hear)
  return () => removeEventListener('storage', hear)
}
addEventListener('storage', ({ key }) => {
  if (key?.startsWith(`${PREF_PREFIX}crew.`)) changesElsewhere++
})

/** What each crew was last looked at for. Many components of a page follow one. */
const synced = new WeakMap<object, Map<PrefKey, string>>()

type CrewView = Crew & { update(change: (crew: CrewRegistry) => CrewRegistry): boolean }

export function useCrew(): CrewView {
  const host = useContext(HostContext)!
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const signedIn = useHost(({ state }) => state.account.signedIn)
  const folder = useHost(({ state }) => state.workspace)
  const engine = useHost(({ state }) => state.engine.state)
  const elsewhere = useSyncExternalStore(followElsewhere, () => changesElsewhere)
  const key = crewKey(person, folder)

  useEffect(() => {
    const why = [engine, signedIn, elsewhere].join(' ')
    const last = synced.get(host) ?? new Map<PrefKey, string>()
    synced.set(host, last)
    if (last.get(key) === why) return
    last.set(key, why)
    void syncCrew(host.getState(), key)
  }, [host, key, engine, signedIn, elsewhere])

  const crew = useSyncExternalStore(
    useMemo(() => (heard: () => void) => followPref(key, heard), [key]),
    () => readCrew(key),
  )
  return useMemo(() => ({ ...crew, update: (change) => updateCrew(key, change) }), [crew, key])
}
