/** Makes a mission out of what a form has. It waits for its start then. */
import type { FleetRun, NewFleetRun } from '#core/engine/fleet.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { explainFailure, runName } from './client.ts'
import { PINNED_WORKFLOW_PREFIX, readWorkerPins, type WorkerPin, workerPinsLabel } from './pins.ts'
import { parseWritablePaths } from './writablePaths.ts'

/** Who does it: a profile, a model, a saved Vuzez, or whoever the mission has. */
export type MissionWorker =
  | { kind: 'any' }
  | { kind: 'profile'; id: string }
  /** Without provider and binding it is that of the conversation. */
  | { kind: 'model'; model: string; provider?: string; binding?: string }
  | { kind: 'saved'; selector: string }

export interface MissionMemberSpec {
  name: string
  brief: string
  role: string
  /** A path a line. */
  writablePaths: string
  worker: MissionWorker
}

export interface MissionRequest {
  name: string
  goal: string
  members: readonly MissionMemberSpec[]
  /**
   * Null, like an empty id, leaves coordinator_thread_id out of what is sent.
   */
  coordinatorThreadId: string | null
  /** The Engine keeps which models workers may have. */
  sharedPool: boolean
}

/**
 * Callers branch on `ok` first, then on `uncertain`: false means the person can correct the form
 * and send it again.
 */
export type MissionCreateResult =
  | { ok: true; run: FleetRun; warnings: readonly string[] }
  /**
   * `uncertain`: it may have been made all the same, and must not be made again unseen. `mismatchedRunId` was, with other
   * models than those that were chosen.
   */
  | { ok: false; uncertain: boolean; message: string; mismatchedRunId?: string }

/**
 * The keys are the roles the Engine is given, the lists other words for the same. Each key also
 * maps to itself, so `custom` needs no others. A word may stand in one list only, since in the map
 * the later entry would win.
 */
const roleWords = {
  general: ['worker', 'general-purpose', 'general_purpose', 'default'],
  explore: ['scout', 'exploration', 'explorer'],
  planner: ['plan', 'planning', 'awaiter'],
  reviewer: ['review', 'code-review', 'code_review'],
  implement: ['builder', 'implementer', 'implementation'],
  test: ['verifier', 'verify', 'verification', 'validator', 'tester'],
  advisor: ['consultant', 'oracle'],
  custom: [],
}
/** What people call a role, and what the Engine does. */
export const FLEET_ROLE_ALIASES: ReadonlyMap<string, string> = new Map(
  Object.entries(roleWords).flatMap(([role, others]) => [role, ...others].map((word) => [word, role] as const)),
)

/**
 * " Code-Review " becomes `reviewer`. A word the map doesn't have goes on as it was typed, only
 * trimmed, with its capitals kept.
 */
const fleetRole = (role: string) => FLEET_ROLE_ALIASES.get(role.trim().toLowerCase()) ?? role.trim()

type Task = NewFleetRun['workflow']['tasks'][number]

/**
 * `number` counts from 1 and makes the task's id, by which the pins name their task.
 */
function taskOf(goal: string, member: MissionMemberSpec, paths: string[], number: number): Task {
  const { worker } = member
  const brief = member.brief.trim()
  // A saved selector goes through as it is, while a profile's id gets the prefix: "a1" is sent as
  // "member:a1". A model names its provider only when one was chosen, and `any` adds nothing,
  // which leaves the choice open.
  const chosen =
    worker.kind === 'saved'
      ? { agent_profile: worker.selector }
      : worker.kind === 'profile'
        ? { agent_profile: `member:${worker.id}` }
        : worker.kind === 'model'
          ? { model: worker.model, ...(worker.provider !== undefined && { provider: worker.provider }) }
          : {}
  // Without paths no workspace is sent at all. Goal and brief are joined by an empty line, and an
  // empty one of them is dropped, so no blank lines stand at the start or the end. A saved worker
  // keeps its role letter by letter; the others go through the aliases.
  return {
    id: `vuzez-${number}`,
    name: member.name.trim(),
    ...(paths.length && { workspace: { writable_paths: paths } }),
    objective: brief,
    instructions: [goal, brief].filter(Boolean).join('\n\n'),
    worker: { role: worker.kind === 'saved' ? member.role : fleetRole(member.role), ...chosen },
  }
}

const refuse = (message: string): MissionCreateResult => ({ ok: false, uncertain: false, message })
const unconfirmed = (): MissionCreateResult => ({
  ok: false,
  uncertain: true,
  message: translate('fleet.mission.create_unconfirmed'),
})

/**
 * Everything is checked before the Engine is asked, so one bad member refuses the whole mission
 * and nothing has been made. After that there is one request, and what came of it is sorted into
 * made, refused or uncertain.
 */
export async function createMission(
  api: EngineHost,
  workspace: string | null,
  { name, members, coordinatorThreadId, sharedPool, ...request }: MissionRequest,
): Promise<MissionCreateResult> {
  const goal = request.goal.trim()
  const tasks: Task[] = []
  const pins: WorkerPin[] = []
  for (const member of members) {
    const { worker } = member
    if (worker.kind === 'saved' && !worker.selector) return refuse(translate('fleet.mission.vuzez_changed'))
    // Null means that the paths can't be used. An empty list is fine and passes, since only null
    // is refused here.
    const paths = parseWritablePaths(member.writablePaths)
    if (!paths) return refuse(translate('fleet.mission.paths_invalid', { name: member.name }))
    // The number is taken before the push, so the first member gets `vuzez-1`.
    const task = taskOf(goal, member, paths, tasks.length + 1)
    tasks.push(task)
    // Only a model with a named provider is pinned. Every other worker is done here.
    if (worker.kind !== 'model' || worker.provider === undefined) continue
    const { provider, binding, model } = worker
    if (!binding || !model) return refuse(translate('fleet.pool.changed'))
    // The order of the fields matters, because the pins are compared as one string later.
    // `sharedPool` is there only when it is true.
    pins.push({ ...(sharedPool && { sharedPool }), task: task.id, provider, binding, model })
  }

  // Compared letter by letter when it comes back.
  const pinned = pins.length ? JSON.stringify(pins) : undefined
  // The pins travel as a label, so that the run itself carries what was chosen. Each role is
  // listed once, however many members have it, and there are as many workers as tasks: three
  // members with two roles make two roles and three workers.
  const told = await ask(api, 'POST /v1/fleet/runs', {
    body: {
      name: name.trim(),
      labels: { goal, ...(pinned && { [workerPinsLabel]: pinned }) },
      target: 'this_computer',
      ...(coordinatorThreadId && { coordinator_thread_id: coordinatorThreadId }),
      roles: [...new Set(tasks.map(({ worker }) => worker.role))].map((role) => ({ name: role })),
      max_workers: tasks.length,
      workflow: {
        id: `${pinned ? PINNED_WORKFLOW_PREFIX : 'mission-'}${crypto.randomUUID()}`,
        kind: 'parallel',
        tasks,
      },
    },
    expectedWorkspace: workspace,
  })
  // A 501 is let through to the refusal below although its kind is `unknown`. Any other unknown
  // answer may hide a mission that was made, so it can't be called refused.
  if (told.kind === 'unknown' && told.answer?.status !== 501) return unconfirmed()
  if (told.kind !== 'done') return refuse(explainFailure(told.answer, 'fleet.mission.create_refused').error)
  // Done, but with a body that can't be read or a run that isn't waiting for its start: there is
  // no run to hand on with certainty.
  if (told.body?.execution !== 'awaiting_start') return unconfirmed()
  const { run, warnings = [] } = told.body
  // The label must come back exactly as it was sent, and the pins must also be readable from the
  // run. Otherwise the run exists with doubtful models, so its id is handed on for the caller to
  // deal with.
  if (pinned && (run.labels[workerPinsLabel] !== pinned || !readWorkerPins(run))) {
    const message = translate('fleet.mission.pin_mismatch', { run: runName(run) })
    return { ok: false, uncertain: true, mismatchedRunId: run.id, message }
  }
  return { ok: true, run, warnings }
}
