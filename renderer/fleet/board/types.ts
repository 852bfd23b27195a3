import type { FleetRunSummary } from '#renderer/foundation/fleet/runs.ts'
import type { SubagentRun } from '#renderer/foundation/fleet/work.ts'
import type { WorkerRow } from '#renderer/foundation/state/workers/rows.ts'

export type FleetBoardTab = 'overview' | 'mail' | 'activity'

export interface FleetBoardProps {
  /** The conversation that is open; null where none of this computer is. */
  activeThreadId: string | null
  /**
   * To which conversation a mission will belong that is begun here. Without one the person can choose; else it begins a
   * conversation of its own.
   */
  coordinatorThreadId: string | null
  fleetRuns: readonly FleetRunSummary[]
  /** The window's own conversations. */
  rows: readonly WorkerRow[]
  agentRuns: readonly SubagentRun[]
  onOpenSession(threadId: string): void
  /** The lists that were given are to be read anew. */
  onRefresh?(): void
  onStartLocalWorker?: () => void
  /** Another mission is shown, or its first worker is there. All of one mission work in the same folder. */
  onWorkerShown?(thread: string | null): void
  /** In the panel: one column, with a height of its own. */
  compact?: boolean
  /** Another number reads the board anew. */
  refreshSeq?: number
  /** Another number reads only what its agents do and write. */
  agentSeq?: number
  defaultTab?: FleetBoardTab
}
