/** Asks the Engine about missions and tells it what to do with them. Nothing here throws, and nothing is tried twice. */
import type { FleetEvidence, FleetRun, FleetWorker } from '#core/engine/fleet.ts'
import type { EngineLines, LineName } from '#core/engine/table.ts'
import type { Read } from '#core/engine/line.ts'
import { ask, type EngineHost, type More } from '#renderer/foundation/failure/ask.ts'
import { type Answer, codeOf } from '#renderer/foundation/failure/failure.ts'
import { humanErrorText } from '#renderer/foundation/failure/reasons.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { isFleetCursor, isMailThreadId } from './mailText.ts'
import { readWorkerPins, workerPinsHold } from './pins.ts'

export type FleetResult<Data> = { ok: true; data: Data } | FleetFailure
export interface FleetFailure {
  ok: false
  /** 503 where nobody has answered. */
  status: number
  /** For the person. */
  error: string
}

export const refuse = (status: number, error: string): FleetFailure => ({ ok: false, status, error })

export type FleetErrorKey = Extract<TextKey, `fleet.error.${string}`> | 'fleet.mission.create_refused'

export function explainFailure(answer: Answer, otherwise: FleetErrorKey): FleetFailure {
  const reason = answer && humanErrorText(answer.body)
  const isAway = !answer || codeOf(answer) === 'not_connected' || (answer.status === 503 && !reason)
  if (isAway) return refuse(503, translate('fleet.connection.unavailable'))
  return refuse(answer.status, reason ?? translate(otherwise))
}

/** `otherwise` says what hasn't come about, where the Engine gives no reason or its answer can't be read. */
export async function askFleet<Name extends LineName>(
  api: EngineHost,
  otherwise: FleetErrorKey,
  name: Name,
  ...more: More<Name>
): Promise<FleetResult<NonNullable<Read<EngineLines[Name]>>>> {
  const { kind, answer, body } = await ask(api, name, ...more)
  return kind === 'done' && body ? { ok: true, data: body } : explainFailure(answer, otherwise)
}

type Folder = string | null

const of = (workspace: Folder, id: string) => ({ params: { id }, expectedWorkspace: workspace })

/** What is made of an answer that came. */
export function then<Data, Next>(result: FleetResult<Data>, make: (data: Data) => Next): FleetResult<Next> {
  return result.ok ? { ok: true, data: make(result.data) } : result
}

export async function readFleetRun(api: EngineHost, workspace: Folder, runId: string): Promise<FleetResult<FleetRun>> {
  const run = await askFleet(api, 'fleet.error.run', 'GET /v1/fleet/runs/{id}', of(workspace, runId))
  return run.ok && run.data.id !== runId ? refuse(502, translate('fleet.error.run')) : run
}

export type FleetStartResult = Read<EngineLines['POST /v1/fleet/runs/{id}/start']>

/**
 * Goes on with all that isn't done. Where its tasks name a provider, that must still be the one that was chosen.
 * `isCurrent` is asked last: whether the person still wants it.
 */
export async function startFleetRun(
  api: EngineHost,
  workspace: Folder,
  runId: string,
  isCurrent: () => boolean = () => true,
): Promise<FleetResult<FleetStartResult>> {
  const run = await readFleetRun(api, workspace, runId)
  if (!run.ok) return run
  const pins = readWorkerPins(run.data)
  if (!pins || (pins.length && !(await workerPinsHold(api, workspace, pins)))) {
    return refuse(409, translate('fleet.mission.pin_mismatch', { run: runName(run.data) }))
  }
  if (!isCurrent()) return refuse(409, translate('fleet.pool.changed'))
  return askFleet(api, 'fleet.error.start', 'POST /v1/fleet/runs/{id}/start', of(workspace, runId))
}

/** Gives up all that isn't done. */
export const stopFleetRun = (api: EngineHost, workspace: Folder, runId: string) =>
  askFleet(api, 'fleet.error.stop', 'POST /v1/fleet/runs/{id}/stop', of(workspace, runId))

export type FleetWorkerAction = 'interrupt' | 'stop' | 'restart'

export const fleetWorkerAction = (
  api: EngineHost,
  workspace: Folder,
  workerId: string,
  action: FleetWorkerAction,
): Promise<FleetResult<FleetWorker>> =>
  askFleet(api, `fleet.error.worker_${action}`, `POST /v1/fleet/workers/{id}/${action}`, of(workspace, workerId))

export const readFleetEvidence = (
  api: EngineHost,
  workspace: Folder,
  runId: string,
  taskId: string,
): Promise<FleetResult<FleetEvidence>> =>
  askFleet(api, 'fleet.error.evidence', 'GET /v1/fleet/runs/{id}/receipts/{task}/evidence', {
    params: { id: runId, task: taskId },
    expectedWorkspace: workspace,
  })

export type FleetReplayPage = Read<EngineLines['GET /v1/fleet/runs/{id}/events/replay']>

/** At most 200 at a time. */
export const replayFleetEvents = (
  api: EngineHost,
  workspace: Folder,
  runId: string,
  { after, limit }: { after?: string | null; limit?: number } = {},
): Promise<FleetResult<FleetReplayPage>> =>
  askFleet(api, 'fleet.error.events', 'GET /v1/fleet/runs/{id}/events/replay', {
    ...of(workspace, runId),
    query: {
      after: isFleetCursor(after) ? after : null,
      limit: limit === undefined ? null : Math.min(200, Math.max(1, Math.floor(limit))),
    },
  })

/** Opens the conversation of a worker that has ended. */
export async function resumeSavedSession(
  api: EngineHost,
  workspace: Folder,
  sessionId: string,
): Promise<FleetResult<{ threadId: string }>> {
  if (!isMailThreadId(sessionId)) return refuse(400, translate('fleet.error.session_id'))
  const line = 'POST /v1/sessions/{id}/resume-thread'
  return then(await askFleet(api, 'fleet.error.session', line, of(workspace, sessionId)), ({ thread_id }) => ({
    threadId: thread_id,
  }))
}

// What a run is called and made of ---------------------------------------------------------------------------------------

export const runName = ({ id, name }: Pick<FleetRun, 'id' | 'name'>): string => name?.trim() || id

export const taskCountOf = ({ task_count, tasks }: Pick<FleetRun, 'task_count'> & { tasks: readonly unknown[] }) =>
  Math.max(task_count, tasks.length)
