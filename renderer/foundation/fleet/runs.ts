/** Missions as lists show them, read again while one is at work. */
import { useEffect, useState } from 'react'
import type { FleetReceipt, FleetRun, FleetWorker } from '#core/engine/fleet.ts'
import { usePolledEngineResource } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { runName, taskCountOf } from './client.ts'

export interface FleetRunSummary {
  id: string
  name: string
  status: string
  tasks: number
  tasksDone: number
  workers: number
  /** What the person, or the agent that has called for them, has named the tasks. */
  taskNames: ReadonlyMap<string, string>
  /** The conversation that it belongs to. */
  coordinatorThreadId: string | null
  updatedAt: string | null
}

export const fleetRunSummary = (run: FleetRun): FleetRunSummary => ({
  ...{ id: run.id, name: runName(run), status: run.lifecycle_status, workers: run.worker_count },
  tasks: taskCountOf(run),
  tasksDone: run.tasks.filter(({ status }) => status === 'completed').length,
  taskNames: new Map(run.task_specs.flatMap(({ id, name }) => (name.trim() ? [[id, name.trim()] as const] : []))),
  coordinatorThreadId: run.coordinator_thread_id ?? null,
  updatedAt: run.updated_at ?? null,
})

export const isFleetRunActive = ({ status }: Pick<FleetRunSummary, 'status'>): boolean =>
  ['pending', 'queued', 'running'].includes(status)

const gap = 1500
const pollMs = 3000
const readRuns = ({ runs }: { runs: FleetRun[] }) => runs.map(fleetRunSummary)

export interface FleetRuns {
  /** Null until they are known. */
  runs: readonly FleetRunSummary[] | null
  status: number | null
  /** This Engine has no missions. */
  unavailable: boolean
}

/** Those of the folder, and all of this conversation. Reads again with another `seq`. */
export function useFleetRuns(seq: number | string = 0, thread: string | null = null): FleetRuns {
  const [poll, setPoll] = useState<number | null>(null)
  const asked = thread === null ? {} : { query: { thread_id: thread } }
  const { data: runs, status } = usePolledEngineResource('GET /v1/fleet/runs', asked, {
    ...{ view: readRuns, seq, gap, poll },
  })
  // What waits for its start doesn't begin by itself.
  const isActive = runs?.some((run) => run.status !== 'pending' && isFleetRunActive(run)) ?? false
  useEffect(() => setPoll(isActive ? pollMs : null), [isActive])
  return { runs, status, unavailable: status === 404 || status === 405 || status === 501 }
}

export interface FleetRunDetail {
  workers: readonly { worker: FleetWorker; receipt: FleetReceipt | null }[]
}

const isNewer = (one: FleetReceipt, other: FleetReceipt | null) =>
  !other || (one.terminal_seq ?? 0) >= (other.terminal_seq ?? 0)

function detailOf(workers: readonly FleetWorker[], receipts: readonly FleetReceipt[]): FleetRunDetail {
  const latest = (worker: FleetWorker) =>
    receipts
      .filter(({ worker_id: id, task_id: task }) => (id ? id === worker.worker_id : task === worker.task_id))
      .reduce<FleetReceipt | null>((best, one) => (isNewer(one, best) ? one : best), null)
  return { workers: workers.map((worker) => ({ worker, receipt: latest(worker) })) }
}

/** `failed`: there was an answer, and none that could be read. */
export function useFleetRunDetail(id: string, isActive: boolean): { detail: FleetRunDetail | null; failed: boolean } {
  const options = { gap, poll: isActive ? pollMs : null }
  const workers = usePolledEngineResource('GET /v1/fleet/runs/{id}/workers', { params: { id } }, options)
  const receipts = usePolledEngineResource('GET /v1/fleet/runs/{id}/receipts', { params: { id } }, options)
  const detail = workers.data && detailOf(workers.data.workers, receipts.data?.receipts ?? [])
  return { detail, failed: workers.status !== null && !detail }
}
