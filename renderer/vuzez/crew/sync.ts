/**
 * Brings a person's changes of their crew to Engine and account, and what these know to the pages. One window at a time, or
 * an older change could arrive after a newer one.
 */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { systemClock } from '#core/clock.ts'
import type { HostState } from '#core/records/hostState.ts'
import type { PrefKey } from '#renderer/foundation/kept/keys.ts'
import { readCrew, updateCrew } from '#renderer/foundation/notices/crew.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import { deleteAccountAgent, listAccountAgents, readAccountAgent, updateAccountAgent } from './accountAgents.ts'
import { type CrewChange, noteChange, readChange, readChanges, settleChange } from './changes.ts'
import { mergeCrew } from './merge.ts'
import { deleteVuzezProfile, listVuzezProfiles, saveVuzezProfile } from './profiles.ts'
import { removeVuzezIdentity, upsertVuzezIdentity } from './registry.ts'

type Api = Pick<HostApi, 'request'>

const alone = <Value>(run: () => Promise<Value>): Promise<Value> =>
  navigator.locks.request('ridavuz.crew', run) as Promise<Value>

export const personIn = ({ account }: HostState): string | null =>
  account.signedIn ? (account.person?.id ?? null) : null

/** How far a change has come: everybody has it, or it waits on this computer until they do. */
export type CrewOutcome = 'done' | 'waiting'

async function deliver(api: Api, person: string | null, change: CrewChange): Promise<CrewOutcome> {
  const { id, identity, agent } = change
  const isTold = !change.engine || (await tellEngine(api, id, identity))
  const isMine = agent !== null && agent.person === person
  const isKnown = agent === null || (isMine && (await tellAccount(api, agent, identity)))
  const isDone = isTold && isKnown
  await settleChange(change, identity && isDone ? null : { engine: !isTold, agent: isKnown ? null : agent })
  return isDone ? 'done' : 'waiting'
}

const tellEngine = async (api: Api, id: string, identity: VuzezIdentity | null) =>
  identity ? (await saveVuzezProfile(api, identity)) !== 'unconfirmed' : deleteVuzezProfile(api, id)

async function tellAccount(api: Api, { id, person }: NonNullable<CrewChange['agent']>, identity: VuzezIdentity | null) {
  const known = await readAccountAgent(api, id, person)
  if (!known) return false
  if (!identity) return deleteAccountAgent(api, id, known.revision, person)
  const { name, purpose: about, instructions, color, model } = identity
  const fields = { name, about, instructions, color, model }
  return (await updateAccountAgent(api, id, fields, known.revision, person)).status === 'saved'
}

const isOpen = ({ engine, agent }: CrewChange) => engine || agent !== null

export async function syncCrew({ api, state }: HostView, key: PrefKey): Promise<void> {
  const person = personIn(state)
  const isReady = state.engine.state === 'ready'
  await alone(async () => {
    const changes = await readChanges()
    // A killed browser may have lost them here. Whoever is away must not hold them up.
    if (changes.length) updateCrew(key, (crew) => mergeCrew(crew, null, null, changes))
    if (isReady) for (const change of changes.filter(isOpen)) await deliver(api, person, change)
    const [profiles, agents] = await Promise.all([
      isReady ? listVuzezProfiles(api) : null,
      person === null ? null : listAccountAgents(api, person),
    ])
    const left = await readChanges()
    // Somebody has made it anew.
    const isBack = ({ id, identity, engine }: CrewChange) =>
      !identity && !engine && Boolean(profiles?.some((profile) => profile.id === id))
    await Promise.all(left.filter(isBack).map((change) => settleChange(change, null)))
    if (!profiles?.length && !agents?.length && !left.length) return
    updateCrew(key, (crew) =>
      mergeCrew(
        crew,
        profiles,
        agents,
        left.filter((change) => !isBack(change)),
      ),
    )
  }).catch(() => {})
}

/** `conflict`: it was changed elsewhere since it was read. */
export type SaveOutcome = CrewOutcome | 'failed' | 'conflict'

const agentOf = ({ accountAgentId }: VuzezIdentity, person: string | null) =>
  accountAgentId && person !== null ? { person, id: accountAgentId } : null

export async function saveSpecialist(
  { api, state }: HostView,
  key: PrefKey,
  identity: VuzezIdentity,
  before: VuzezIdentity | null,
): Promise<SaveOutcome> {
  const { crew, error } = readCrew(key)
  const known = crew.ossels.find(({ id }) => id === identity.id)
  if (before && !isSameSpecialist(known, before)) return 'conflict'
  let checked: VuzezIdentity | undefined
  try {
    checked = upsertVuzezIdentity(crew, identity).ossels.find(({ id }) => id === identity.id)
  } catch {}
  if (error || !checked) return 'failed'
  const person = personIn(state)
  // What was emptied has to be said: what is missing would stay.
  const { instructions, model, providerId, externalAgentId, permissionPosture, childPosture } = identity
  const emptied = { instructions, model, providerId, externalAgentId, permissionPosture, childPosture }
  const whole = { ...checked, ...nulls(emptied) }
  if (!(await noteChange(identity.id, whole, agentOf(identity, person)))) return 'failed'
  if (!updateCrew(key, (crew) => upsertVuzezIdentity(crew, whole))) return 'failed'
  return bringOver(api, person, identity.id)
}

const nulls = (fields: Partial<VuzezIdentity>) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value === null || value === ''))

/** So long the person waits for somebody who doesn't answer. It goes on without them. */
const patienceMs = 5000

/** Tries again what waits. */
export function bringOver(api: Api, person: string | null, id: string): Promise<CrewOutcome> {
  const work = alone(async () => {
    const change = await readChange(id)
    return change && isOpen(change) ? deliver(api, person, change) : 'done'
  })
  return new Promise((done) => {
    const stopWaiting = systemClock.after(patienceMs, () => done('waiting'))
    work.then(done, () => done('waiting')).finally(stopWaiting)
  })
}

/** Its homes and revisions are no part of what a person writes. */
function isSameSpecialist(one: VuzezIdentity | undefined, other: VuzezIdentity): boolean {
  const wordsOf = (it: VuzezIdentity) =>
    JSON.stringify([
      ...[it.name, it.purpose, it.color, it.instructions || null, it.model || null, it.providerId || null],
      ...[it.externalAgentId || null, it.permissionPosture ?? null, it.childPosture ?? null],
    ])
  return one !== undefined && wordsOf(one) === wordsOf(other)
}

export async function removeSpecialist(
  { api, state }: HostView,
  key: PrefKey,
  identity: VuzezIdentity,
): Promise<CrewOutcome | 'failed'> {
  const person = personIn(state)
  if (readCrew(key).error || !(await noteChange(identity.id, null, agentOf(identity, person)))) return 'failed'
  if (!updateCrew(key, (crew) => removeVuzezIdentity(crew, identity.id))) return 'failed'
  return bringOver(api, person, identity.id)
}
