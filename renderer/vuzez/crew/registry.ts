/** The rules of a crew as pages keep it. Every change makes a new one; what breaks a rule throws, and nothing is kept. */
import { late, z } from '#core/schema.ts'
import type { VuzezColorway } from '#core/templates/template.ts'
import { isExternalAgentListed } from '#renderer/foundation/engine/externalAgents.ts'
import { type CrewRegistry, emptyCrew, type VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { clampPosture, PERMISSION_POSTURES } from './postures.ts'

/**
 * `as const` keeps the exact words for the enum below, while `satisfies` makes the compiler reject
 * one that isn't a VuzezColorway.
 */
export const VUZEZ_IDENTITY_COLORS = ['scout', 'patch', 'violet', 'amber'] as const satisfies VuzezColorway[]

/**
 * Lengths as JavaScript counts them, in UTF-16 units. Name and purpose are measured after
 * trimming, instructions before: 60 letters with blanks around them pass as a name, but 16,000
 * letters and one blank fail as instructions.
 */
export const IDENTITY_LIMITS = { name: 60, purpose: 160, instructions: 16_000 } as const

/** Counted before it is trimmed; what is empty then is left out. */
const words = (most: number) => z.string().max(most).trim()
/**
 * Null, a missing value and mere blanks all come out as undefined, so later code has one way of
 * saying that nothing is there.
 */
const orLeftOut = (most: number) =>
  words(most)
    .nullish()
    .transform((text) => text || undefined)
/**
 * Null becomes undefined; a word that isn't among the postures throws.
 */
const posture = z
  .enum(PERMISSION_POSTURES)
  .nullish()
  .transform((word) => word ?? undefined)

/**
 * Keys that aren't named here are dropped by the parse, so a new field has to be added here or it
 * vanishes at the next change. The posture for children is clamped against the specialist's own,
 * with 'ask' standing in where it has none. A revision of 0 stays, since `??` replaces only null
 * and undefined, while an empty one is left out.
 */
const Identity = late(() =>
  z
    .object({
      id: z.string().min(1),
      name: z.string().trim().min(1).max(IDENTITY_LIMITS.name),
      purpose: z.string().trim().max(IDENTITY_LIMITS.purpose),
      color: z.enum(VUZEZ_IDENTITY_COLORS),
      instructions: words(IDENTITY_LIMITS.instructions)
        .optional()
        .transform((text) => text || undefined),
      model: orLeftOut(160),
      providerId: orLeftOut(120),
      externalAgentId: orLeftOut(120),
      permissionPosture: posture,
      childPosture: posture,
      homeThreadId: orLeftOut(256),
      engineHomeThreadId: orLeftOut(256),
      accountHomeConversationId: orLeftOut(256),
      accountAgentId: orLeftOut(256),
      folderPath: orLeftOut(4096),
      revision: z
        .union([z.string().max(512), z.int().min(0)])
        .nullish()
        .transform((revision) => (revision === '' ? undefined : (revision ?? undefined))),
    })
    .transform(({ permissionPosture, childPosture, ...one }) => ({
      ...one,
      permissionPosture,
      childPosture: childPosture && clampPosture(permissionPosture ?? 'ask', childPosture),
    })),
)

/**
 * Assignments lead from a key to the id of a specialist. That the id exists can't be said in this
 * schema, so `checked` looks at it afterwards.
 */
const Registry = late(() =>
  z.object({
    version: z.literal(1),
    ossels: z.array(Identity),
    assignments: z.record(z.string(), z.string()),
    mainChildPosture: posture,
  }),
)

/**
 * Gives back what the parse has made, trimmed and with empty fields left out, so callers go on
 * with the result and not with what they passed in.
 */
function checked(value: unknown): CrewRegistry {
  const registry = Registry.parse(value)
  const ids = new Set(registry.ossels.map(({ id }) => id))
  // A repeated id makes the set smaller than the list: two specialists called 'a' give 1 against
  // 2. An assignment to somebody who isn't in the list fails as well.
  const isWhole = ids.size === registry.ossels.length && Object.values(registry.assignments).every((id) => ids.has(id))
  if (!isWhole) throw new Error('Invalid vuzez identities or assignments')
  return registry
}

/**
 * Null means that nothing is kept yet. Any other text has to be valid JSON and a valid crew, or
 * this throws.
 */
export const parseVuzezRegistry = (text: string | null): CrewRegistry =>
  text === null ? emptyCrew : checked(JSON.parse(text))

/** What a person writes, and what holds in all folders. Its homes are of one folder, its other self of one account. */
export const wordsOf = (one: Omit<VuzezIdentity, 'id'>) => ({
  ...{ name: one.name, purpose: one.purpose, color: one.color, instructions: one.instructions },
  ...{ model: one.model, providerId: one.providerId, externalAgentId: one.externalAgentId },
  ...{ permissionPosture: one.permissionPosture, childPosture: one.childPosture },
})

/**
 * Derived from `wordsOf`, so a field added there is compared and named here without further
 * changes.
 */
export type SpecialistWord = keyof ReturnType<typeof wordsOf>

/**
 * Undefined, null and an empty text count as the same. From model 'small' to null gives ['model'],
 * while instructions going from undefined to '' give nothing. Homes, revision and account are not
 * compared.
 */
export function changedWords(one: VuzezIdentity, before: VuzezIdentity): SpecialistWord[] {
  const [now, then] = [wordsOf(one), wordsOf(before)]
  return (Object.keys(now) as SpecialistWord[]).filter((word) => (now[word] || null) !== (then[word] || null))
}

/**
 * The id isn't compared either, so callers first find the one with the same id.
 */
export const isSameSpecialist = (one: VuzezIdentity, other: VuzezIdentity): boolean =>
  changedWords(one, other).length === 0

/** It keeps its place in the list; a new one comes last. */
export function upsertVuzezIdentity(registry: CrewRegistry, identity: VuzezIdentity): CrewRegistry {
  const isKnown = registry.ossels.some(({ id }) => id === identity.id)
  // The new identity replaces the known one whole; a field that it lacks is gone. Whoever wants to
  // keep the others spreads the known one first.
  const ossels = isKnown
    ? registry.ossels.map((one) => (one.id === identity.id ? identity : one))
    : [...registry.ossels, identity]
  return checked({ ...registry, ossels })
}

export function patchVuzezIdentity(registry: CrewRegistry, id: string, changes: Partial<VuzezIdentity>): CrewRegistry {
  const known = registry.ossels.find((one) => one.id === id)
  if (!known) throw new Error('Vuzez identity not found')
  // A key that is missing in `changes` keeps its value, but one that is there with undefined
  // clears it.
  return upsertVuzezIdentity(registry, { ...known, ...changes })
}

/** The work that it was named for is nobody's again. */
export const removeVuzezIdentity = (registry: CrewRegistry, id: string): CrewRegistry => ({
  ...registry,
  ossels: registry.ossels.filter((one) => one.id !== id),
  assignments: Object.fromEntries(Object.entries(registry.assignments).filter(([, who]) => who !== id)),
})

/** Null: nobody. */
export function assignVuzezIdentity(registry: CrewRegistry, key: string, id: string | null): CrewRegistry {
  // Taking out the old entry first leaves a key with one specialist at most, and with null that is
  // all that happens. One specialist may still have several keys.
  const others = Object.entries(registry.assignments).filter(([one]) => one !== key)
  return checked({
    ...registry,
    assignments: Object.fromEntries(id === null ? others : [...others, [key, id]]),
  })
}

// Who does the work, as somebody else has suggested it --------------------------------------------------------------------

type Brain = Pick<VuzezIdentity, 'model' | 'externalAgentId'>

/**
 * In lower case, because the choice is lowered before it is looked up.
 */
const KNOWN_EXTERNAL_AGENTS = new Set(
  'claude-code codex devin antigravity grok muse pi opencode qwen copilot qoder droid bmh gemini'.split(' '),
)

/**
 * One text may name a model or an external agent. ' Codex ' is trimmed and looked up as 'codex';
 * if it is listed, the answer is externalAgentId 'Codex', as it was written. 'small' is no known
 * agent and becomes the model. An agent that isn't listed gives nothing at all, rather than
 * passing for a model.
 */
export function splitModelChoice(text: string, engineVersion: string | null): Brain {
  const choice = text.trim()
  const id = choice.toLowerCase()
  if (!choice) return {}
  if (!id.endsWith('-acp') && !KNOWN_EXTERNAL_AGENTS.has(id)) return { model: choice }
  // Just these two lose their ending before the lookup: 'devin-acp' is asked for as 'devin'. Both
  // that name and the choice as written have to be listed.
  const name = id === 'devin-acp' || id === 'gemini-acp' ? id.slice(0, -4) : id
  const isListed = isExternalAgentListed(name, engineVersion) && isExternalAgentListed(choice, engineVersion)
  return isListed ? { externalAgentId: choice } : {}
}

export function agentChoiceFields(
  agent: string | null | undefined,
  model: string | null | undefined,
  engineVersion: string | null,
): Brain {
  // Without an agent, the model's text may itself name one.
  if (!agent) return model ? splitModelChoice(model, engineVersion) : {}
  // One letter or digit and up to 119 more characters make 120, the most that Identity takes for
  // an external agent. A name that doesn't fit drops the model with it.
  if (!/^[a-zA-Z0-9][\w.-]{0,119}$/.test(agent)) return {}
  // A model that only repeats the agent's name says nothing and is left out.
  return { externalAgentId: agent, ...(model && model !== agent && { model }) }
}
