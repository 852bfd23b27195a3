/**
 * Brings a person's changes of their crew to Engine and account, and what these know to the pages. One window at a time, or
 * an older change could arrive after a newer one.
 */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { onTheBeat, systemClock } from '#core/clock.ts'
import type { HostState } from '#core/records/hostState.ts'
import type { Off } from '#core/signal.ts'
import type { PrefKey } from '#renderer/foundation/kept/keys.ts'
import { prefKeys } from '#renderer/foundation/kept/prefs.ts'
import { crewKeyIn, readCrew, updateCrew, updateCrews } from '#renderer/foundation/notices/crew.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import {
  type AccountAgent,
  createAccountAgent,
  deleteAccountAgent,
  listAccountAgents,
  readAccountAgent,
  updateAccountAgent,
} from './accountAgents.ts'
import {
  type AccountSelf,
  type CrewChange,
  noteChange,
  noteSelf,
  onChangesElsewhere,
  readChange,
  readChanges,
  readSelf,
  readSelves,
  settleChange,
} from './changes.ts'
import { leaveForm } from './forms.ts'
import { mergeCrew } from './merge.ts'
import { deleteVuzezProfile, listVuzezProfiles, type Refusal, type SavedVuzez, saveVuzezProfile } from './profiles.ts'
import { compareWords, sharedOf } from './sharedWords.ts'
import { changedWords, isSameSpecialist, removeVuzezIdentity, upsertVuzezIdentity, wordsOf } from './registry.ts'

type Api = Pick<HostApi, 'request' | 'state'>

const alone = <Value>(run: () => Promise<Value>): Promise<Value> =>
  navigator.locks.request('ridavuz.crew', run) as Promise<Value>

export const personIn = ({ account }: HostState): string | null =>
  account.signedIn ? (account.person?.id ?? null) : null

/** How far a change has come: everybody has it, or it waits on this computer until they do. */
export type CrewOutcome = 'done' | 'waiting'

/** Somebody who can be told now has yet to hear of it. */
const isDue = ({ engine, agent }: CrewChange, person: string | null) =>
  engine || (agent !== null && agent.person === person)

async function deliver(api: Api, person: string | null, change: CrewChange): Promise<CrewOutcome | Refusal> {
  const { id, identity, engine, agent } = change
  const told = !engine || (await tellEngine(api, change))
  if (typeof told === 'string') return told
  const isTheirs = agent !== null && agent.person === person
  const isKnown = !isTheirs || (await tellAccount(api, id, agent, identity))
  const left = { ...change, engine: !told, agent: isTheirs && isKnown ? null : agent }
  // Other windows hear of what is written, and then try it too.
  const isOther = left.engine !== engine || left.agent !== agent
  if (isOther) await settleChange(change, identity && told && !left.agent ? null : left)
  return told && isKnown ? 'done' : 'waiting'
}

const isRefusal = (outcome: CrewOutcome | Refusal): outcome is Refusal =>
  outcome === 'refused' || outcome === 'overtaken'

const [soonMs, rarelyMs] = [30_000, 600_000]
const later = new WeakMap<Api, Off>()
const following = new WeakSet<Api>()

/** Another window may have no Engine to tell. */
function followOthers(api: Api) {
  if (following.has(api)) return
  following.add(api)
  onChangesElsewhere(() => tryLater(api, soonMs))
}

/** Whoever is there and gives no answer is asked again, ever more rarely. Of an Engine that comes back the window hears. */
function tryLater(api: Api, ms: number) {
  later.get(api)?.()
  const tryAgain = async () => syncCrew({ api, state: await api.state() }, Math.min(2 * ms, rarelyMs))
  later.set(
    api,
    systemClock.after(onTheBeat(systemClock, ms), () => void tryAgain().catch(() => {})),
  )
}

async function tellEngine(api: Api, change: CrewChange): Promise<boolean | Refusal> {
  const { id, identity } = change
  if (!identity) return deleteVuzezProfile(api, id)
  const result = await saveVuzezProfile(api, identity, change)
  return result === 'refused' || result === 'overtaken' ? result : result !== 'unconfirmed'
}

async function tellAccount(api: Api, id: string, agent: AccountSelf, identity: VuzezIdentity | null): Promise<boolean> {
  const { person } = agent
  const known = await readAccountAgent(api, agent.id, person)
  if (!known) {
    const all = await listAccountAgents(api, person)
    // Removed there on another computer.
    return all !== null && !all.some((one) => one.id === agent.id) && noteSelf(id, null)
  }
  if (!identity) return (await deleteAccountAgent(api, agent.id, known.revision, person)) && noteSelf(id, null)
  const here = sharedOf(identity)
  const { both, lost } = compareWords(here, known, (await readSelf(id))?.agreed)
  if (lost) await leaveForm({ ...identity, instructions: lost }, identity)
  const { purpose: about, ...words } = both
  const fields = { ...words, about, color: identity.color, model: identity.model }
  const { status } = await updateAccountAgent(api, agent.id, fields, known.revision, person)
  return status === 'saved' && noteSelf(id, { ...agent, agreed: here })
}

/** Answers whether Engine or account was told something that only the other had. */
async function bringTogether(
  api: Api,
  person: string,
  profiles: readonly SavedVuzez[],
  agents: readonly AccountAgent[],
) {
  let isTold = false
  for (const [agentId, id] of await readSelves(person)) {
    const profile = profiles.find((one) => one.id === id)
    const agent = agents.find((one) => one.id === agentId)
    if (!profile || !agent || (await readChange(id))) continue
    const identity = identityOf(profile)
    const here = sharedOf(identity)
    const agreed = (await readSelf(id))?.agreed
    const { both, others } = compareWords(here, agent, agreed)
    const self = { person, id: agentId }
    if (others.length === 0) {
      if (JSON.stringify(agreed) !== JSON.stringify(here)) await noteSelf(id, { ...self, agreed: here })
      continue
    }
    const only = { changed: others, madeFrom: here.instructions }
    const noted = await noteChange(id, { ...identity, ...both }, self, { only })
    if (!noted) continue
    isTold = true
    if ((await deliver(api, person, noted.change)) === 'waiting') tryLater(api, soonMs)
  }
  return isTold
}

/** `againMs`: what somebody hasn't answered is tried again after that. */
export async function syncCrew({ api, state }: { api: Api; state: HostState }, againMs = soonMs): Promise<void> {
  const key = crewKeyIn(state)
  const person = personIn(state)
  const isReady = state.engine.state === 'ready'
  followOthers(api)
  if (state.workspace === null) gather(key)
  // A killed browser may have lost them here. Whoever is away must not hold them up.
  await takeOver(key, null, null, person)
  await alone(async () => {
    const refused: CrewChange[] = []
    let isWaiting = false
    for (const change of isReady ? await readChanges() : []) {
      const outcome = isDue(change, person) ? await deliver(api, person, change) : 'done'
      if (isRefusal(outcome)) refused.push(change)
      isWaiting ||= outcome === 'waiting'
    }
    if (isWaiting) tryLater(api, againMs)
    const look = () =>
      Promise.all([
        isReady ? listVuzezProfiles(api, state.workspace) : null,
        person === null ? null : listAccountAgents(api, person),
      ])
    let [profiles, agents] = await look()
    for (const change of profiles ? refused : []) await giveBack(key, change, profiles!)
    if (profiles && agents && (await bringTogether(api, person!, profiles, agents))) [profiles, agents] = await look()
    await takeOver(key, profiles, agents, person)
  }).catch(() => {})
}

/** Where no Engine tells who is in the crew, all are whom other folders know. */
function gather(key: PrefKey) {
  const others = prefKeys('crew.').flatMap((other) => readCrew(other).crew.ossels)
  updateCrew(key, (crew) =>
    others.reduce((all, one) => {
      const isThere = all.ossels.some(({ id }) => id === one.id)
      // The account tells of its own.
      return isThere || one.accountAgentId ? all : upsertVuzezIdentity(all, { id: one.id, ...wordsOf(one) })
    }, crew),
  )
}

const identityOf = (profile: SavedVuzez): VuzezIdentity => ({
  ...profile,
  purpose: profile.purpose ?? '',
  color: profile.color ?? 'scout',
})

/** What the Engine doesn't take doesn't hold. The words are the person's, who can go on with them. */
async function giveBack(key: PrefKey, change: CrewChange, profiles: readonly SavedVuzez[]) {
  const { id, identity, changed, madeFrom = [] } = change
  if (!identity) return
  const known = profiles.find((one) => one.id === id)
  const now = known && identityOf(known)
  const words = Object.entries(wordsOf(identity)).filter(([word]) => !changed || changed.includes(word))
  // The form shows what somebody else has written since.
  const isSeen = !madeFrom.length || madeFrom.includes(now?.instructions ?? '')
  const isLeft = await leaveForm(
    { ...(now ?? identity), ...Object.fromEntries(words), id },
    now ? { ...now, ...(!isSeen && { instructions: madeFrom[0] }) } : null,
  )
  if (isLeft && (await settleChange(change, null)) && !known) removeEverywhere(key, id)
}

async function takeOver(
  key: PrefKey,
  profiles: readonly SavedVuzez[] | null,
  agents: readonly AccountAgent[] | null,
  person: string | null,
) {
  const selves = person === null || !agents ? new Map<string, string>() : await readSelves(person)
  // Somebody has made it anew.
  const isBack = ({ id, identity, engine }: CrewChange) =>
    !identity && !engine && Boolean(profiles?.some((profile) => profile.id === id))
  for (let seen: string | null = null; ; ) {
    const changes = await readChanges()
    const now = changes.map(({ at }) => at).join()
    // What another window has changed meanwhile must not be written over.
    if (now === seen) break
    seen = now
    const left = changes.filter((change) => !isBack(change))
    updateCrew(key, (crew) => mergeCrew(crew, profiles, agents, left, selves))
    for (const change of changes.filter(isBack)) await settleChange(change, null)
  }
  for (const { id, isMain } of agents ?? []) {
    const own = readCrew(key).crew.ossels.find(({ accountAgentId }) => accountAgentId === id)
    if (person === null || !own || isMain || selves.has(id)) continue
    const isHere = profiles?.some((profile) => profile.id === own.id)
    await noteSelf(own.id, { person, id, agreed: isHere ? {} : sharedOf(own) })
  }
}

/** Gives a new one another self in the account of whoever is signed in. Trying again makes no second one. */
export async function withAccountSelf({ api, state }: HostView, identity: VuzezIdentity): Promise<VuzezIdentity> {
  const person = personIn(state)
  if (person === null) return identity
  const { id, name, purpose, instructions, color, model } = identity
  const made = await readSelf(id)
  const fields = { name: name.trim(), about: purpose.trim(), instructions, color, model }
  const agent =
    made?.person === person
      ? await readAccountAgent(api, made.id, person)
      : await createAccountAgent(api, fields, person)
  if (!agent) return identity
  await noteSelf(id, { person, id: agent.id, agreed: sharedOf(identity) })
  const home = agent.homeConversationId
  const seat = home ? { homeThreadId: home, accountHomeConversationId: home } : {}
  return { ...identity, accountAgentId: agent.id, revision: agent.revision, ...seat }
}

/** `conflict`: it was changed elsewhere since it was read. `removed`: it isn't there any more. */
export type SaveOutcome = CrewOutcome | 'failed' | 'conflict' | 'removed'

/** A specialist is the same one in all folders. */
const keepEverywhere = (key: PrefKey, identity: VuzezIdentity) =>
  updateCrews(key, (crew) => {
    const own = crew.ossels.find(({ id }) => id === identity.id)
    return upsertVuzezIdentity(crew, { ...own, id: identity.id, ...wordsOf(identity) })
  })

const removeEverywhere = (key: PrefKey, id: string) => updateCrews(key, (crew) => removeVuzezIdentity(crew, id))

/** `before` is what the person has seen; null for a new one. */
export async function saveSpecialist(
  { api, state }: HostView,
  identity: VuzezIdentity,
  before: VuzezIdentity | null,
): Promise<SaveOutcome> {
  const { id } = identity
  const key = crewKeyIn(state)
  const person = personIn(state)
  const { crew, error } = readCrew(key)
  const known = crew.ossels.find((one) => one.id === id) ?? null
  const why = (now: VuzezIdentity | null) => (now ? 'conflict' : 'removed')
  if (error) return 'failed'
  if (before && !(known && isSameSpecialist(known, before))) return why(known)
  let checked: VuzezIdentity | undefined
  try {
    checked = upsertVuzezIdentity(crew, identity).ossels.find((one) => one.id === id)
  } catch {}
  if (!checked) return 'failed'

  // What was emptied has to be said: what is missing would stay.
  const { instructions, model, providerId, externalAgentId, permissionPosture, childPosture } = identity
  const emptied = { instructions, model, providerId, externalAgentId, permissionPosture, childPosture }
  const whole = { ...checked, ...nulls(emptied) }
  // What the Engine knows is in the crew by now.
  const mayFollow = ({ identity: waiting, engine }: CrewChange) =>
    !before || (waiting !== null && (!engine || isSameSpecialist(waiting, before)))
  const only = before && { changed: changedWords(whole, before), madeFrom: before.instructions ?? '' }
  const noted = await noteChange(id, whole, await readSelf(id), { mayFollow, ...(only && { only }) })
  if (!noted) {
    // Another window was quicker.
    const waiting = await readChange(id)
    return waiting && !mayFollow(waiting) ? why(waiting.identity) : 'failed'
  }
  if (!before) updateCrew(key, (crew) => upsertVuzezIdentity(crew, whole))
  if (!keepEverywhere(key, whole)) return 'failed'
  const outcome = await tryNow(api, person, id)
  if (!isRefusal(outcome)) return outcome
  // What the person has saved before still holds.
  await settleChange(noted.change, noted.waited)
  if (known) keepEverywhere(key, known)
  else removeEverywhere(key, id)
  await syncCrew({ api, state })
  return outcome === 'overtaken' ? 'conflict' : 'failed'
}

const nulls = (fields: Partial<VuzezIdentity>) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value === null || value === ''))

/** So long the person waits for somebody who doesn't answer. It goes on without them. */
const patienceMs = 5000

function tryNow(api: Api, person: string | null, id: string): Promise<CrewOutcome | Refusal> {
  const work = alone(async () => {
    const change = await readChange(id)
    const outcome = change && isDue(change, person) ? await deliver(api, person, change) : 'done'
    if (outcome === 'waiting') tryLater(api, soonMs)
    return outcome
  })
  return new Promise((done) => {
    const stopWaiting = systemClock.after(patienceMs, () => done('waiting'))
    work.then(done, () => done('waiting')).finally(stopWaiting)
  })
}

/** Tries again what waits. What is refused now lies among the forms that aren't saved. */
export async function bringOver({ api, state }: HostView, id: string): Promise<CrewOutcome | 'failed'> {
  const outcome = await tryNow(api, personIn(state), id)
  if (!isRefusal(outcome)) return outcome
  await syncCrew({ api, state })
  return 'failed'
}

/** Tells the Engine of one that it has never heard of. Who was removed meanwhile isn't made anew. */
export const introduce = (api: Api, member: VuzezIdentity): Promise<boolean> =>
  alone(async () => {
    const change = await readChange(member.id)
    if (change && !change.identity) return false
    return (await saveVuzezProfile(api, change?.identity ?? member)) === 'saved'
  })

export async function removeSpecialist({ api, state }: HostView, id: string): Promise<CrewOutcome | 'failed'> {
  const key = crewKeyIn(state)
  if (readCrew(key).error || !(await noteChange(id, null, await readSelf(id)))) return 'failed'
  if (!removeEverywhere(key, id)) return 'failed'
  return bringOver({ api, state }, id)
}
