/** What the Engine can do for missions. It is asked anew each time: another one may have taken its place. */
import { flagOrNone, record } from '#core/records/open.ts'
import { type EngineHost, lookAs } from '#renderer/foundation/failure/ask.ts'

const Able = record(() => ({
  capabilities: record(() => ({
    fleet_run_create: flagOrNone,
    fleet_local_target: flagOrNone,
    fleet_worker_provider_pins: flagOrNone,
    fleet_worker_model_pool: flagOrNone,
    fleet_mission_board: flagOrNone,
  })),
}))

export interface FleetCapabilities {
  /** Missions can be made, and run on this computer. */
  create: boolean
  /** A task keeps to the provider that was chosen for it. */
  providerPins: boolean
  /** The Engine keeps which models workers may have; else this page does. */
  sharedPool: boolean
  /** The members of a mission write to each other. */
  missionBoard: boolean
}

/** Null when it can't say now. */
export async function readFleetCapabilities(
  api: EngineHost,
  workspace: string | null,
): Promise<FleetCapabilities | null> {
  const able = await lookAs(api, Able, 'GET /v1/runtime/info', { expectedWorkspace: workspace })
  if (!able) return null
  const { capabilities: can } = able
  return {
    create: can.fleet_run_create === true && can.fleet_local_target === true,
    providerPins: can.fleet_worker_provider_pins === true,
    sharedPool: can.fleet_worker_model_pool === true,
    missionBoard: can.fleet_mission_board === true,
  }
}
