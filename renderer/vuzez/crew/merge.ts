/** What Engine and account know of the crew, taken over into the one that pages keep. */
import type { CrewRegistry, VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import type { AccountAgent } from './accountAgents.ts'
import type { CrewChange } from './changes.ts'
import { profileIdOf, type SavedVuzez } from './profiles.ts'
import { removeVuzezIdentity, upsertVuzezIdentity, wordsOf } from './registry.ts'

/**
 * Throws when one of them breaks the rules of a crew. What the person has changed holds over what those tell who don't know
 * it yet; who was removed stays away. `selves` has the specialists whose other selves the agents are.
 */
export function mergeCrew(
  registry: CrewRegistry,
  profiles: readonly SavedVuzez[] | null,
  agents: readonly AccountAgent[] | null,
  changes: readonly CrewChange[] = [],
  selves: ReadonlyMap<string, string> = new Map(),
): CrewRegistry {
  let crew = registry
  const isRemoved = (id: string) => changes.some((change) => change.id === id && !change.identity)
  for (const profile of profiles ?? []) {
    // The Vuzez itself is nobody's crew.
    if (profile.id === 'default' || isRemoved(profile.id)) continue
    const own = crew.ossels.find(({ id }) => id === profile.id)
    crew = upsertVuzezIdentity(crew, withProfile(own, profile))
  }
  for (const agent of agents ?? []) {
    const known = selves.get(agent.id) ?? profileIdOf(agent.id)
    const own = crew.ossels.find(({ id, accountAgentId }) => id === known || accountAgentId === agent.id)
    const id = own?.id ?? known
    const change = changes.find((change) => change.agent?.id === agent.id)
    if (isRemoved(id) || change?.identity === null) continue
    if (agent.isMain) {
      if (own) crew = removeVuzezIdentity(crew, id)
      continue
    }
    const told = withAgent(id, own, agent)
    // The Engine works by what it has itself.
    const isHere = change || profiles?.some((profile) => profile.id === id)
    const words = isHere && (own ?? change?.identity)
    crew = upsertVuzezIdentity(crew, words ? { ...told, ...wordsOf(words) } : told)
  }
  for (const one of agents ? crew.ossels : []) {
    if (one.accountAgentId && !agents!.some(({ id }) => id === one.accountAgentId)) {
      const gone = { accountAgentId: null, accountHomeConversationId: null, homeThreadId: one.engineHomeThreadId }
      crew = upsertVuzezIdentity(crew, { ...one, ...gone })
    }
  }
  for (const { id, identity, engine } of changes) {
    const own = crew.ossels.find((one) => one.id === id)
    if (!identity) crew = removeVuzezIdentity(crew, id)
    else if (engine) crew = upsertVuzezIdentity(crew, { ...own, id, ...wordsOf(identity) })
  }
  return crew
}

/** The Engine knows best what it keeps. */
function withProfile(own: VuzezIdentity | undefined, profile: SavedVuzez): VuzezIdentity {
  /** What was emptied there is null, and stays so. */
  const said = <Name extends keyof SavedVuzez & keyof VuzezIdentity>(name: Name) =>
    profile[name] === undefined ? own?.[name] : profile[name]
  const livesElsewhere = Boolean(own?.accountAgentId) && own?.homeThreadId !== own?.engineHomeThreadId
  return {
    id: profile.id,
    name: profile.name,
    purpose: profile.purpose ?? own?.purpose ?? '',
    color: profile.color ?? own?.color ?? 'scout',
    instructions: profile.instructions ?? own?.instructions,
    model: said('model'),
    providerId: said('providerId'),
    externalAgentId: said('externalAgentId'),
    permissionPosture: said('permissionPosture'),
    childPosture: said('childPosture'),
    engineHomeThreadId: profile.homeThreadId ?? own?.engineHomeThreadId,
    accountHomeConversationId: own?.accountHomeConversationId,
    homeThreadId: livesElsewhere ? own?.homeThreadId : (profile.homeThreadId ?? own?.homeThreadId ?? null),
    accountAgentId: own?.accountAgentId ?? null,
    folderPath: profile.folderPath ?? own?.folderPath ?? null,
    revision: profile.revision ?? own?.revision ?? null,
  }
}

/** The account knows its name and task; what it works with is settled on this computer. */
function withAgent(id: string, own: VuzezIdentity | undefined, agent: AccountAgent): VuzezIdentity {
  const isSettledHere = Boolean(own?.providerId || own?.externalAgentId)
  const livesHere = Boolean(own?.engineHomeThreadId) && own?.homeThreadId === own?.engineHomeThreadId
  const engineHome = own?.engineHomeThreadId ?? null
  return {
    id,
    name: agent.name,
    purpose: agent.about || own?.purpose || '',
    color: own?.color ?? agent.color,
    instructions: agent.instructions ?? own?.instructions,
    model: isSettledHere ? own?.model : (agent.model ?? own?.model ?? null),
    providerId: own?.providerId ?? null,
    externalAgentId: own?.externalAgentId ?? null,
    permissionPosture: own?.permissionPosture ?? null,
    childPosture: own?.childPosture ?? null,
    folderPath: own?.folderPath ?? null,
    engineHomeThreadId: own?.engineHomeThreadId,
    accountHomeConversationId: agent.homeConversationId,
    homeThreadId: livesHere ? engineHome : (agent.homeConversationId ?? engineHome),
    accountAgentId: agent.id,
    revision: agent.revision ?? own?.revision ?? null,
  }
}
