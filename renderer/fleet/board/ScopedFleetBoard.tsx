import type { ReactNode } from 'react'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { ownerOf } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { FleetBoardPanel } from './FleetBoardPanel.tsx'
import type { FleetBoardProps } from './types.ts'

/** Another person, folder or Engine has another board: nothing that was chosen or opened on this one holds there. */
export const ScopedFleetBoard = (props: FleetBoardProps): ReactNode => (
  <FleetBoardPanel key={useHost(({ state }) => ownerOf(state))} {...props} />
)
