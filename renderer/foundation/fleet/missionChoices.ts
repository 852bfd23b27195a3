/** Who can take part in a mission: saved Ossels, profiles and models. */
import type { VuzezProfile } from '#core/engine/ossels.ts'
import { isRecord } from '#core/records/open.ts'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import type { RoutableModelSet } from '#renderer/foundation/models/routable.ts'
import { applyFleetModelSelection, fleetModelSelectionKey, readFleetModelSelection } from './pools.ts'

/**
 * No spaces and at most 128 characters, so a name such as 'Ann Lee' is no role.
 */
const isRole = (role: unknown): role is string => typeof role === 'string' && /^[a-zA-Z0-9._-]{1,128}$/.test(role)

/**
 * What a picker shows, including those that can't be picked.
 */
export interface SavedVuzezChoice {
  key: string
  label: string
  /** Null for one that can't take part. */
  binding: { selector: string; role: string } | null
}

/**
 * One that can't join is still returned, with the reason at the end of its label and no binding.
 */
function savedChoice(vuzez: VuzezProfile): SavedVuzezChoice {
  const { id, name, revision, fleet_member_selector: selector, fleet_role: role } = vuzez
  const reason = vuzez.fleet_unavailable_reason?.trim()
  // A missing selector is tested as empty text and fails, since at least one printable character
  // without spaces is needed. That is why `selector!` below holds whenever `canJoin` does.
  const canJoin = !reason && revision && /^[!-~]{1,512}$/.test(selector ?? '') && isRole(role)
  const works = vuzez.external_agent_id?.trim() || vuzez.model_provider_id?.trim()
  // The key changes with id, selector, role or revision, so a choice made before a profile was
  // changed no longer matches it. JSON keeps the parts apart.
  return {
    key: `saved:${JSON.stringify([id, selector ?? null, role ?? null, revision ?? null])}`,
    label: [name?.trim() || id, works, vuzez.model?.trim(), reason].filter(Boolean).join(' · '),
    binding: canJoin ? { selector: selector!, role } : null,
  }
}

/** None where it isn't clear who is who. */
export async function listSavedOssels(api: EngineHost, workspace: string | null): Promise<SavedVuzezChoice[]> {
  const all = (await look(api, 'GET /v1/ossels', { expectedWorkspace: workspace })) ?? []
  // Any of the three fields, even as null, marks one as meant for missions; one with none of them
  // is left out.
  const members = all.filter(
    ({ fleet_role, fleet_member_selector, fleet_unavailable_reason }) =>
      fleet_role !== undefined || fleet_member_selector !== undefined || fleet_unavailable_reason !== undefined,
  )
  // Missing selectors are skipped, so that two members without one don't count as doubles.
  const selectors = members.flatMap(({ fleet_member_selector: selector }) => selector || [])
  // One repeated id or selector empties the whole list, because a choice could then mean either of
  // two.
  const isClear =
    new Set(members.map(({ id }) => id)).size === members.length && new Set(selectors).size === selectors.length
  return isClear ? members.map(savedChoice) : []
}

/**
 * The raw file with what is known of it; the role is worked out from here.
 */
interface ProfileDocument {
  id: string
  /** 'fleet': a team, of which the member with the document's id is meant. */
  kind: string
  path: string | null
  /** TOML; Markdown in a file of another program. */
  text: string
}

/** The role that a profile gives a worker. */
export async function profileFleetRole({ id, kind, path, text }: ProfileDocument): Promise<string | null> {
  // Other programs know no roles.
  if (path?.endsWith('.md')) return isRole(id) ? id : null
  // Loaded only when there is TOML to read.
  const { parse } = await import('smol-toml')
  let document: Record<string, unknown>
  try {
    document = parse(text)
  } catch {
    return null
  }
  if (kind === 'fleet') {
    const members = Array.isArray(document.members) ? document.members.filter(isRecord) : []
    const member = members.find((one) => String(one.id).trim() === id)
    // A blank or missing role falls back to the id, but only for a member that is in the team;
    // otherwise the result is null.
    const role = String(member?.role ?? '').trim() || id
    return member && isRole(role) ? role : null
  }
  const { base_role: base, role_hint: hint, name } = document
  const role = isRecord(document.role) ? document.role.name : undefined
  // A role that is given but malformed refuses the profile instead of giving way to the next:
  // `base_role` 'a b' with `role_hint` 'test' gives null.
  if (![base, hint, role].every((word) => word === undefined || isRole(word))) return null
  // The first one present counts. `name` wasn't checked above, so 'Ann Lee' is chosen here, fails
  // the last check and gives null; the id isn't tried after it.
  const own = base ?? role ?? hint ?? name ?? id
  return isRole(own) ? own : null
}

export interface FleetModelOption {
  key: string
  provider: string
  binding: string
  model: string
}

/** `sharedPool`: the Engine has left out already what workers may not have. */
export function fleetModelOptions(
  routes: readonly RoutableModelSet[],
  workspace: string,
  person: string | null,
  sharedPool: boolean,
): FleetModelOption[] {
  // Without a shared pool, the person's saved selection for this workspace and route narrows the
  // models.
  const allowed = (route: RoutableModelSet) =>
    sharedPool
      ? route.ids
      : applyFleetModelSelection(route.ids, readFleetModelSelection(fleetModelSelectionKey(workspace, person, route)))
  // A model offered through two bindings appears twice, with a different key for each.
  return routes.flatMap((route) =>
    allowed(route).map((model) => ({
      key: `model:${JSON.stringify([route.routeId, route.binding, model])}`,
      ...{ provider: route.routeId, binding: route.binding, model },
    })),
  )
}
