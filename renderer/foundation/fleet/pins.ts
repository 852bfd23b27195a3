/**
 * Which provider's model each task of a mission was given. It stands in the mission's labels, so that nobody's work goes to
 * another provider when one of the same name takes its place.
 */
import type { FleetRun } from '#core/engine/fleet.ts'
import { parseJson, read, record, someWords } from '#core/records/open.ts'
import { late, z } from '#core/schema.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { readFleetCapabilities } from './capabilities.ts'
import { loadFleetModelRoutes } from './pools.ts'

export const workerPinsLabel = 'ridavuz.app.worker-pins.v1'
export const PINNED_WORKFLOW_PREFIX = 'mission-pinned-v1-'

export const WorkerPin = record(() => ({
  /** Chosen from what the Engine lets workers have. */
  sharedPool: z.literal(true).optional(),
  task: someWords,
  provider: someWords,
  binding: someWords,
  model: someWords,
}))
export type WorkerPin = z.infer<typeof WorkerPin>
const WorkerPins = late(() => z.array(WorkerPin).min(1).max(64))

/** None is fine; null where they don't say what the mission would do. */
export function readWorkerPins({
  labels,
  workflow,
  task_specs: specs,
}: Pick<FleetRun, 'labels' | 'workflow' | 'task_specs'>): WorkerPin[] | null {
  const label = labels[workerPinsLabel]
  if (label === undefined) return workflow?.id.startsWith(PINNED_WORKFLOW_PREFIX) ? null : []
  const pins = read(WorkerPins, parseJson(label))
  if (!pins || new Set(pins.map(({ task }) => task)).size < pins.length) return null
  const holds = ({ task, provider, model }: WorkerPin) => {
    const [spec, another] = specs.filter(({ id }) => id === task)
    return !another && spec?.worker?.provider === provider && spec.worker.model === model
  }
  return pins.every(holds) ? pins : null
}

/** Whether each of them can still be had as it was chosen. */
export async function workerPinsHold(api: EngineHost, workspace: string | null, pins: readonly WorkerPin[]) {
  const can = await readFleetCapabilities(api, workspace)
  if (!can?.providerPins || (!can.sharedPool && pins.some(({ sharedPool }) => sharedPool))) return false
  const routeIds = [...new Set(pins.map(({ provider }) => provider))]
  const routes = await loadFleetModelRoutes(api, workspace, { all: true, isPooled: can.sharedPool, routeIds })
  return pins.every(({ provider, binding, model }) =>
    routes.some((route) => route.routeId === provider && route.binding === binding && route.ids.includes(model)),
  )
}
