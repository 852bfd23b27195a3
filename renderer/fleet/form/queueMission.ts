/** Makes a mission of what is written. All that can have changed since the form was opened is looked up once more. */
import type { FleetRun } from '#core/engine/fleet.ts'
import { utf8Length } from '#core/web.ts'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { type FleetCapabilities, readFleetCapabilities } from '#renderer/foundation/fleet/capabilities.ts'
import { createMission, type MissionMemberSpec, type MissionWorker } from '#renderer/foundation/fleet/createMission.ts'
import {
  type FleetModelOption,
  fleetModelOptions,
  listSavedOssels,
  profileFleetRole,
  type SavedVuzezChoice,
} from '#renderer/foundation/fleet/missionChoices.ts'
import { loadFleetModelRoutes } from '#renderer/foundation/fleet/pools.ts'
import { parseWritablePaths } from '#renderer/foundation/fleet/writablePaths.ts'
import { readAgentProfileDocument } from '#renderer/foundation/profiles/client.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { type MissionChoices, profileChoice } from './choices.ts'
import type { MissionDraft, MissionMember } from './draft.ts'

/**
 * In UTF-8 bytes of the trimmed name. Exactly 256 still pass.
 */
const longestName = 256

export interface Refusal {
  message: string
  /** Whose paths are meant. */
  paths?: string
  /** Their models can't be had any more. */
  stale?: readonly string[]
  /**
   * The list as it was just read, sent along when a chosen entry is no longer in it.
   */
  saved?: readonly SavedVuzezChoice[]
  /** There may be such a mission now. */
  uncertain?: boolean
  /** There is one, with other models than those that were chosen. */
  mismatchedRunId?: string
}

/** What the person can see for themselves. */
export function objectionTo({
  name,
  goal,
  members,
}: Pick<MissionDraft, 'name' | 'goal'> & { members: readonly MissionMember[] }): Refusal | null {
  // Comes first, so a draft that also lacks a brief is told about the model.
  if (members.some(({ choice }) => choice === 'unavailable')) return { message: translate('fleet.pool.changed') }
  const isComplete = name.trim() && goal.trim() && members.every(({ name, brief }) => name.trim() && brief.trim())
  if (!isComplete) return { message: translate('fleet.mission.fields_required') }
  if (utf8Length(name.trim()) > longestName) return { message: translate('fleet.mission.name_limit') }
  // Only the first member with such paths is named; the next one shows up once that is mended.
  const outside = members.find(({ paths }) => !parseWritablePaths(paths))
  return outside
    ? { message: translate('fleet.mission.paths_invalid', { name: outside.name }), paths: outside.id }
    : null
}

/**
 * What the form knew when it was made (`can`, `choices`), and the means to find out what holds
 * now.
 */
export interface QueueNeeds {
  api: EngineHost
  workspace: string
  person: string | null
  /** As the form was made for them. */
  can: FleetCapabilities
  choices: MissionChoices
  /** Why nobody may be sent to where that conversation works. */
  findObjection(coordinator: string | null): Promise<string | null>
  /** The person has gone elsewhere: nothing is made then. */
  isWanted(): boolean
}

/**
 * `left` is no failure: the person went away before anything was asked for, so there is nothing to
 * tell.
 */
export type Queued =
  | { kind: 'made'; run: FleetRun; warnings: readonly string[] }
  | { kind: 'refused'; refusal: Refusal }
  | { kind: 'left' }

type Chosen = Pick<MissionMemberSpec, 'role' | 'worker'>

/**
 * Tells a refusal by its `message` alone. What succeeds here, be it a list of models or a worker
 * with its role, must therefore never get a field of that name.
 */
const isRefusal = <Told extends object>(told: Told | Refusal): told is Refusal => 'message' in told

/**
 * Looks everything up, asks whether the person is still there, and only then makes the mission.
 * `isWanted` is asked after the lookups because they take time, and directly before the request
 * because that can't be taken back. Expects a draft that `objectionTo` has let through, since
 * names, briefs and paths are not checked again here.
 */
export async function queueMission(draft: MissionDraft, needs: QueueNeeds): Promise<Queued> {
  const { api, workspace, can, isWanted } = needs
  // Whatever throws during the lookups becomes one refusal. The request that makes the mission
  // stands outside this `catch`, because "could not be prepared" would be the wrong thing to say
  // of it.
  const now = await lookAgain(draft, needs).catch(
    (): Refusal => ({ message: translate('fleet.mission.prepare_failed') }),
  )
  if (isRefusal(now)) return { kind: 'refused', refusal: now }
  if (!isWanted()) return { kind: 'left' }
  // Members and workers are matched by position, so `lookAgain` has to give exactly one worker for
  // each member, in the same order.
  const made = await createMission(api, workspace, {
    ...{ name: draft.name, goal: draft.goal, sharedPool: can.sharedPool, coordinatorThreadId: now.coordinator },
    members: draft.members.map(({ name, brief, paths }, at) => ({
      ...{ name, brief, writablePaths: paths },
      ...now.workers[at]!,
    })),
  })
  if (made.ok) return { kind: 'made', run: made.run, warnings: made.warnings }
  // Without `ok`, the rest of the answer is the refusal, with `uncertain` or `mismatchedRunId`
  // where they were set.
  const { ok: _, ...refusal } = made
  return { kind: 'refused', refusal }
}

async function lookAgain(
  { members, coordinator }: MissionDraft,
  needs: QueueNeeds,
): Promise<Refusal | { workers: Chosen[]; coordinator: string | null }> {
  const { api, workspace, can } = needs
  // Asked before the engine is asked for anything else, so an objection costs no further requests.
  const objection = await needs.findObjection(coordinator)
  if (objection) return { message: objection }
  // A choice is its kind, a colon and the rest; an empty one has no kind and matches none of
  // these.
  const has = (kind: string) => members.some(({ choice }) => choice.startsWith(kind))
  // Read anew only if something hangs on it: a conversation to report to, or a chosen model.
  // Otherwise what the form was made with will do.
  const now = coordinator !== null || has('model:') ? await readFleetCapabilities(api, workspace) : can
  if (!now) return { message: translate('fleet.mission.prepare_failed') }
  // Models were offered under the old settings, and their keys may mean something else under new
  // ones. A mission without chosen models goes on regardless.
  const isOther = now.providerPins !== can.providerPins || now.sharedPool !== can.sharedPool
  if (has('model:') && isOther) return { message: translate('fleet.pool.changed') }

  const models = has('model:') ? await modelsFor(members, needs) : []
  if (isRefusal(models)) return models
  // Read once for all members, and not at all if nobody is a saved one.
  const saved = has('saved:') ? await listSavedOssels(api, workspace) : []
  const workers: Chosen[] = []
  for (const { choice } of members) {
    // Numbered by place in the team, not among those of its kind: after two saved members, a third
    // with a model is `vuzez-3`.
    const role = `vuzez-${workers.length + 1}`
    // 'model:a:b' gives 'model'. An empty choice falls through to the last branch, finds no model
    // there and becomes a worker of any kind.
    const [kind] = choice.split(':', 1)
    const chosen =
      kind === 'saved'
        ? savedWorker(choice, saved)
        : kind === 'profile'
          ? await profileWorker(choice, needs)
          : {
              role,
              worker: workerOn(
                models.find(({ key }) => key === choice),
                can,
              ),
            }
    if (isRefusal(chosen)) return chosen
    workers.push(chosen)
  }
  // The conversation is passed on only where the engine has a mission board.
  return { workers, coordinator: now.missionBoard && coordinator !== null ? await whereItIs(api, coordinator) : null }
}

/** Where the conversation was deleted in which it was begun, a mission begins one of its own. */
async function whereItIs(api: EngineHost, coordinator: string): Promise<string | null> {
  // Archived ones are asked for too, as being put away is not being deleted.
  const found = await look(api, 'GET /v1/threads/summary', {
    query: { thread_ids: coordinator, include_archived: true },
  })
  // Only an answer that lacks the conversation counts as its deletion. Without an answer it is
  // kept, since nothing shows that it is gone.
  return !found || found.some(({ id }) => id === coordinator) ? coordinator : null
}

function savedWorker(choice: string, saved: readonly SavedVuzezChoice[]): Chosen | Refusal {
  // An entry without a binding is refused like one that is missing.
  const binding = saved.find(({ key }) => key === choice)?.binding
  if (!binding) return { message: translate('fleet.mission.vuzez_changed'), saved }
  return { role: binding.role, worker: { kind: 'saved', selector: binding.selector } }
}

async function profileWorker(choice: string, { api, choices }: QueueNeeds): Promise<Chosen | Refusal> {
  // Looked for among the profiles the form was made with; its document is read afresh below, as
  // the role is taken from that.
  const profile = choices.profiles.find((one) => profileChoice(one) === choice)
  if (!profile) return { message: translate('fleet.mission.profile_unavailable') }
  const told = await readAgentProfileDocument(api, profile.id)
  // A document that isn't ready gives no role, and without one the member is refused rather than
  // given a numbered role.
  const role = told.state === 'ready' ? await profileFleetRole(told.document) : null
  return role
    ? { role, worker: { kind: 'profile', id: profile.id } }
    : { message: translate('fleet.mission.role_unconfirmed') }
}

function workerOn(option: FleetModelOption | undefined, { providerPins }: FleetCapabilities): MissionWorker {
  // Reached only by a member who chose no model: `modelsFor` has already refused chosen ones that
  // are gone.
  if (!option) return { kind: 'any' }
  const { model, provider, binding } = option
  // Provider and binding go along only if the engine can pin them. Otherwise the model alone is
  // named.
  return { kind: 'model', model, ...(providerPins && { provider, binding }) }
}

/** What can be had now of the providers that were chosen. */
async function modelsFor(
  members: readonly MissionMember[],
  { api, workspace, person, can, choices }: QueueNeeds,
): Promise<FleetModelOption[] | Refusal> {
  // The form's own options tell which providers to ask.
  const wanted = choices.models.filter(({ key }) => members.some(({ choice }) => choice === key))
  const routes = await loadFleetModelRoutes(api, workspace, {
    ...{ all: can.providerPins, isPooled: can.sharedPool },
    routeIds: [...new Set(wanted.map(({ provider }) => provider))],
  })
  // Built with the same settings as `can`, which `lookAgain` has just found unchanged, so that the
  // keys can be compared.
  const there = fleetModelOptions(routes, workspace, person, can.sharedPool)
  const isGone = ({ choice }: MissionMember) => choice.startsWith('model:') && !there.some(({ key }) => key === choice)
  // Lists all members concerned, not just the first: if two of three have lost their models, both
  // ids are given.
  const stale = members.filter(isGone).map(({ id }) => id)
  return stale.length > 0 ? { message: translate('fleet.pool.changed'), stale } : there
}
