/** One mission as its board shows it: who is at it, what came of it, and how it goes on. */
import { usePolledEngineResource } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

const pollMs = 3000

interface MissionOptions {
  isActive: boolean
  /** How the list of missions has it, in few words: when these are others, all of it may be. */
  standing: string
  /** Another number reads it anew. */
  seq: number
  /** Another number reads only its workers, and the rest when one of them stands otherwise. */
  agentSeq: number
}

/** Nobody's, for an `id` of null. */
export function useMission(id: string | null, { isActive, standing, seq, agentSeq }: MissionOptions) {
  const asked = id === null ? null : { params: { id } }
  const told = usePolledEngineResource('GET /v1/fleet/runs/{id}/workers', asked, {
    ...{ seq: `${seq} ${agentSeq} ${standing}`, poll: isActive ? pollMs : null },
    view: ({ workers }) => workers,
  })
  const workers = told.data
  const often = { seq: `${seq} ${standing} ${workers?.map(({ worker_id, status }) => `${worker_id} ${status}`)}` }
  const run = usePolledEngineResource('GET /v1/fleet/runs/{id}', asked, often)
  const receipts = usePolledEngineResource('GET /v1/fleet/runs/{id}/receipts', asked, often)
  const members = usePolledEngineResource('GET /v1/fleet/runs/{id}/membership', asked, often)
  const hasFailed = [run, told].some(({ data, status }) => data === null && status !== null)
  return {
    run: run.data,
    workers: workers ?? none,
    receipts: receipts.data?.receipts ?? none,
    members: members.data,
    isLoading: id !== null && workers === null && !hasFailed,
    problem: hasFailed && !(run.data && workers) ? translate('work.fleet_detail_unavailable') : null,
  }
}

const none: never[] = []

export type Mission = ReturnType<typeof useMission>
