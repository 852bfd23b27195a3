/**
 * The person's crew in a folder. It is kept in the pages' storage; the Engine and the account know of its members too,
 * and tell what was changed there.
 */
import { useEffect, useMemo, useSyncExternalStore } from 'react'
import type { PrefKey } from '#renderer/foundation/kept/keys.ts'
import { changePref, followPref, readPref } from '#renderer/foundation/kept/prefs.ts'
import {
  isFilled,
  listAccountAgents,
  listVuzezProfiles,
  parseVuzezRegistry,
  removeVuzezIdentity,
  upsertVuzezIdentity,
} from '#renderer/foundation/slots.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { type AccountAgent, type CrewRegistry, emptyCrew, type SavedVuzez, type VuzezIdentity } from './crewTypes.ts'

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

/** What this page has asked for already. */
const synced = new Set<string>()

export function useCrew(): Crew & { update(change: (crew: CrewRegistry) => CrewRegistry): boolean } {
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const signedIn = useHost(({ state }) => state.account.signedIn)
  const folder = useHost(({ state }) => state.workspace)
  const engine = useHost(({ state }) => state.engine.state)
  const key = crewKey(person, folder)

  useEffect(() => {
    const asked = [key, engine, signedIn ? person : ''].join(':')
    if (synced.has(asked)) return
    synced.add(asked)
    let isOver = false
    const all = [
      engine === 'ready' ? listVuzezProfiles(api) : null,
      signedIn && person !== null ? listAccountAgents(api, person) : null,
    ] as const
    Promise.all(all).then(
      ([profiles, agents]) => {
        if (!isOver && (profiles?.length || agents?.length))
          updateCrew(key, (crew) => mergeCrew(crew, profiles, agents))
      },
      () => {},
    )
    return () => {
      isOver = true
    }
  }, [api, key, engine, signedIn, person])

  const crew = useSyncExternalStore(
    useMemo(() => (heard: () => void) => followPref(key, heard), [key]),
    () => readCrew(key),
  )
  return useMemo(() => ({ ...crew, update: (change) => updateCrew(key, change) }), [crew, key])
}

/** Takes over what Engine and account know of the crew. Throws when one of them breaks its rules. */
export function mergeCrew(
  registry: CrewRegistry,
  profiles: readonly SavedVuzez[] | null,
  agents: readonly AccountAgent[] | null,
): CrewRegistry {
  let crew = registry
  const modelled = new Set<string>()
  for (const profile of profiles ?? []) {
    // The Vuzez itself is nobody's crew.
    if (profile.id === 'default') continue
    if (profile.model !== undefined) modelled.add(profile.id)
    const own = crew.ossels.find(({ id }) => id === profile.id)
    crew = upsertVuzezIdentity(crew, withProfile(own, profile))
  }
  for (const agent of agents ?? []) {
    const own = crew.ossels.find(({ id, accountAgentId }) => accountAgentId === agent.id || id === agent.id)
    if (!agent.isMain)
      crew = upsertVuzezIdentity(crew, withAgent(own, agent, own !== undefined && modelled.has(own.id)))
    else if (own) crew = removeVuzezIdentity(crew, own.id)
  }
  return crew
}

/** The Engine knows best what it keeps. */
function withProfile(own: VuzezIdentity | undefined, profile: SavedVuzez): VuzezIdentity {
  const said = <Name extends 'model' | 'providerId' | 'externalAgentId'>(name: Name) =>
    profile[name] === undefined ? own?.[name] : profile[name]
  const livesElsewhere = Boolean(own?.accountAgentId) && own?.homeThreadId !== own?.engineHomeThreadId
  return {
    id: profile.id,
    name: profile.name ?? own?.name ?? profile.id,
    purpose: profile.purpose ?? own?.purpose ?? '',
    color: profile.color ?? own?.color ?? 'scout',
    instructions: profile.instructions ?? own?.instructions,
    model: said('model'),
    providerId: said('providerId'),
    externalAgentId: said('externalAgentId'),
    permissionPosture: profile.permissionPosture ?? own?.permissionPosture ?? null,
    childPosture: profile.childPosture ?? own?.childPosture ?? null,
    engineHomeThreadId: profile.homeThreadId ?? own?.engineHomeThreadId,
    accountHomeConversationId: own?.accountHomeConversationId,
    pendingEngineHome: profile.homeThreadId ? false : own?.pendingEngineHome,
    homeThreadId: livesElsewhere ? own?.homeThreadId : (profile.homeThreadId ?? own?.homeThreadId ?? null),
    accountAgentId: own?.accountAgentId ?? null,
    folderPath: profile.folderPath ?? own?.folderPath ?? null,
    revision: profile.revision ?? own?.revision ?? null,
  }
}

/** The account knows its name and task; what it works with is settled on this computer. */
function withAgent(own: VuzezIdentity | undefined, agent: AccountAgent, hasOwnModel: boolean): VuzezIdentity {
  const isSettledHere = own !== undefined && (hasOwnModel || Boolean(own.providerId) || Boolean(own.externalAgentId))
  const livesHere = Boolean(own?.engineHomeThreadId) && own?.homeThreadId === own?.engineHomeThreadId
  const engineHome = own?.engineHomeThreadId ?? null
  return {
    id: own?.id ?? agent.id,
    name: agent.name ?? own?.name ?? 'Vuzez',
    purpose: agent.about ?? own?.purpose ?? '',
    color: own?.color ?? agent.color,
    instructions: agent.instructions ?? own?.instructions,
    model: isSettledHere ? own.model : (agent.model ?? own?.model ?? null),
    providerId: own?.providerId ?? null,
    externalAgentId: own?.externalAgentId ?? null,
    permissionPosture: own?.permissionPosture ?? null,
    childPosture: own?.childPosture ?? null,
    folderPath: own?.folderPath ?? null,
    engineHomeThreadId: own?.engineHomeThreadId,
    pendingEngineHome: own?.pendingEngineHome,
    accountHomeConversationId: agent.homeConversationId,
    homeThreadId: livesHere ? engineHome : (agent.homeConversationId ?? engineHome),
    accountAgentId: agent.id,
    revision: agent.revision ?? own?.revision ?? null,
  }
}
