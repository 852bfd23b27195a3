/** The line under the cursor of whatever shows code beside the conversation. Commands that need a line act on it. */
import { createStore } from 'zustand/vanilla'
import { hookOf } from '#renderer/shell/stores/hook.ts'

export interface ProvenanceSpot {
  path: string
  /** Of the file, counted from 1. */
  line: number
  text: string
  /** The file is on this computer. */
  local: boolean
}

const Spot = createStore(() => ({ spot: null as ProvenanceSpot | null, by: null as object | null }))
const useSpot = hookOf(Spot)

export const provenanceSpot = (): ProvenanceSpot | null => Spot.getState().spot
export const useProvenanceSpot = (): ProvenanceSpot | null => useSpot(({ spot }) => spot)

/** `by`: whose cursor it is. A view that goes takes along its own spot, and not that of the one that has come for it. */
export function setProvenanceSpot(by: object, spot: ProvenanceSpot | null): void {
  const old = Spot.getState()
  if (!spot && old.by !== by) return
  const isSame = old.spot?.path === spot?.path && old.spot?.line === spot?.line && old.spot?.text === spot?.text
  if (!isSame || old.spot?.local !== spot?.local || old.by !== by) Spot.setState({ spot, by })
}
