/** The specialists as the Engine keeps them. An Engine without any is an ordinary case: they are this computer's then. */
import type { ProfileChanges, VuzezProfile } from '#core/engine/ossels.ts'
import { normalizeVuzezColorway } from '#core/templates/template.ts'
import { ask, type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { type Answer, codeOf } from '#renderer/foundation/failure/failure.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import type { CrewChange } from './changes.ts'
import { clampPosture, toPermissionPosture } from './postures.ts'
import type { SpecialistWord } from './registry.ts'

/** What it doesn't say is missing; what it has emptied is null. */
export type SavedVuzez = Omit<Partial<VuzezIdentity>, 'id' | 'name' | 'revision'> & {
  id: string
  name: string
  revision: string | null
}

/** `refused`: the Engine will never take it. `overtaken`: somebody has written other instructions into its file meanwhile. */
export type Refusal = 'refused' | 'overtaken'

/** `local`: the Engine keeps none. `unconfirmed`: nobody knows whether it has this one. */
export type ProfileSaveResult = 'saved' | 'local' | 'unconfirmed' | Refusal

/** One that the Engine can keep, made of another service's. */
export const profileIdOf = (id: string): string =>
  id
    .toLowerCase()
    .replace(/[^a-z0-9_-]/g, '-')
    .replace(/^[^a-z0-9]+/, 'o')
    .slice(0, 64)

/** Engines that said they have no such routes. */
const without = new WeakSet<EngineHost>()

const hasNone = (answer: Answer) =>
  answer !== null && [404, 405, 501].includes(answer.status) && codeOf(answer) !== 'saved_vuzez_not_found'

/** With their homes in that folder: null when the window has gone on to another. */
export async function listVuzezProfiles(host: EngineHost, folder: string | null): Promise<SavedVuzez[] | null> {
  if (without.has(host)) return null
  const { answer, body } = await ask(host, 'GET /v1/ossels', { expectedWorkspace: folder })
  if (hasNone(answer)) without.add(host)
  return body ? Promise.all(body.map(async (profile) => savedOf(await whole(host, profile)))) : null
}

/** Some lists have only the beginning of what each is told. */
async function whole(host: EngineHost, profile: VuzezProfile): Promise<VuzezProfile> {
  const isWhole = typeof (profile.soul ?? profile.text) === 'string' || !profile.soul_preview
  return isWhole ? profile : ((await look(host, 'GET /v1/ossels/{id}', { params: { id: profile.id } })) ?? profile)
}

const trimmed = (text: string | null | undefined) => text?.trim() || null

export function savedOf(profile: VuzezProfile): SavedVuzez {
  const { id, soul, text, model, model_provider_id: provider, external_agent_id: agent } = profile
  const soulPath = profile.soul_path || profile.path || null
  const parent = toPermissionPosture(profile.permission_posture)
  const child = toPermissionPosture(profile.child_posture)
  return {
    id,
    name: trimmed(profile.name) ?? (id === 'default' ? 'Vuzez' : id),
    purpose: profile.purpose?.trim() ?? '',
    color: normalizeVuzezColorway(profile.color),
    instructions: (soul ?? text)?.trim(),
    folderPath: profile.folder_path || (soulPath && (soulPath.replace(/[\\/][^\\/]*$/, '') || soulPath)),
    revision: profile.revision ?? null,
    ...(model !== undefined && { model: trimmed(model) }),
    ...(provider !== undefined && { providerId: trimmed(provider) }),
    ...(agent !== undefined && { externalAgentId: trimmed(agent) }),
    ...(profile.permission_posture !== undefined && { permissionPosture: parent }),
    ...(profile.child_posture !== undefined && { childPosture: parent && child ? clampPosture(parent, child) : child }),
    homeThreadId: trimmed(profile.home_thread_id),
    accountAgentId: trimmed(profile.account_agent_id),
  }
}

const fieldNames = {
  ...{ name: 'name', purpose: 'purpose', color: 'color', instructions: 'soul' },
  ...{ model: 'model', providerId: 'model_provider_id', externalAgentId: 'external_agent_id' },
  ...{ permissionPosture: 'permission_posture', childPosture: 'child_posture' },
} as const satisfies Record<SpecialistWord, keyof ProfileChanges>

/** Only what it has: the Engine keeps the rest as it is. */
function fieldsOf(identity: VuzezIdentity, changed?: readonly string[]): ProfileChanges {
  const words = Object.keys(fieldNames) as SpecialistWord[]
  const said = words.filter((word) => identity[word] !== undefined && (!changed || changed.includes(word)))
  return Object.fromEntries(said.map((word) => [fieldNames[word], identity[word]]))
}

type Told = Pick<CrewChange, 'changed' | 'madeFrom'>

function isOvertaken(known: VuzezProfile, { instructions }: VuzezIdentity, { changed, madeFrom }: Told): boolean {
  const { instructions: now } = savedOf(known)
  if (now === undefined || !madeFrom || !changed?.includes('instructions')) return false
  return ![...madeFrom, instructions ?? ''].includes(now)
}

/**
 * Its homes in all folders change with it. Without `changed` all of it is told; else what somebody has written into its files
 * meanwhile stays.
 */
export async function saveVuzezProfile(
  host: EngineHost,
  identity: VuzezIdentity,
  told: Told = {},
): Promise<ProfileSaveResult> {
  const { id, name, purpose, color } = identity
  const known = await ask(host, 'GET /v1/ossels/{id}', { params: { id } })
  if (hasNone(known.answer)) return 'local'
  without.delete(host)

  const isMissing = known.kind === 'refused' && codeOf(known.answer) === 'saved_vuzez_not_found'
  const revision = known.body?.id === id ? known.body.revision : null
  if (!isMissing && !revision) return 'unconfirmed'
  if (revision && isOvertaken(known.body!, identity, told)) return 'overtaken'
  const { kind, answer, body } = isMissing
    ? await ask(host, 'POST /v1/ossels', { body: { ...fieldsOf(identity), id, name, purpose, color } })
    : await ask(host, 'PATCH /v1/ossels/{id}', {
        params: { id },
        body: fieldsOf(identity, told.changed),
        ifMatch: revision!,
      })
  if (body?.id === id && body.revision) return 'saved'
  return kind === 'refused' && [403, 413, 422].includes(answer.status) ? 'refused' : 'unconfirmed'
}

/** Whether the Engine has it no longer. */
export async function deleteVuzezProfile(host: EngineHost, id: string): Promise<boolean> {
  const { kind, answer } = await ask(host, 'DELETE /v1/ossels/{id}', { params: { id } })
  return kind === 'done' || answer?.status === 404 || hasNone(answer)
}
