/** What the sidebar shows and asks of parts that fill themselves in. What leads only into an empty slot isn't offered. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { componentSlot, slot } from '#renderer/foundation/slots.ts'
import type { SummaryIndex } from '#renderer/foundation/state/summaries/summaries.ts'
import type { WorkerRepository } from '#renderer/foundation/state/workers/pullRequests.ts'

const none: readonly never[] = []

// The frame --------------------------------------------------------------------------------------------------------------

/** The Vuzez's button, with its crew below it. */
export const CrewSection = componentSlot<{ onNavigate(): void }>()
export const VuzezNavButton = componentSlot<{ collapsed: boolean }>()
/** Takes the sidebar's place while Customize is open. */
export const CustomizeRail = componentSlot()
export const PluginSeat = componentSlot<{ slot: 'sidebar.section' }>()
/** A hook: the pages came from the web, and that is out of reach. */
export const useWebOffline = slot(() => false)

// Beside the conversations -----------------------------------------------------------------------------------------------

export const InvitesInbox = componentSlot<{ heading?: string; onNavigate(): void }>()
export const TerminalSessionsGroup = componentSlot<{ shut: boolean; onToggle(): void; onNavigate(): void }>()

// Where conversations work -----------------------------------------------------------------------------------------------

export interface Named {
  id: string
  name: string
}

export interface CloudComputer extends Named {
  environmentId: string | null
  /** How it is doing, for people. */
  stateWord: string
}

const noComputers = { computers: none, offline: false }

/** Hooks. Each answers the same object while nothing has changed. */
export const useCloudEnvironments = slot((): readonly Named[] => none)
export const useComputers = slot((): { computers: readonly CloudComputer[]; offline: boolean } => noComputers)
export const usePullRequestRepositories = slot((): readonly WorkerRepository[] => none)

export const loadPullRequestsOnce = slot(
  (_api: HostApi, _summaries: SummaryIndex, _scratchFolder: string | null, _folder: string | null) => {},
)
