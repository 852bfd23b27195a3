/** The line under the cursor of whatever shows code beside the conversation. Commands that need a line act on it. */
import { createStore } from 'zustand/vanilla'
import { hookOf } from '#renderer/shell/stores/hook.ts'

export interface LineSpot {
  path: string
  /** Of the file, counted from 1. */
  line: number
  text: string
  /** The file is on this computer. */
  local: boolean
}

const Spot = createStore(() => ({ spot: null as LineSpot | null }))
const useSpot = hookOf(Spot)

export const lineSpot = (): LineSpot | null => Spot.getState().spot
export const useLineSpot = (): LineSpot | null => useSpot(({ spot }) => spot)

export function setLineSpot(spot: LineSpot | null): void {
  const old = lineSpot()
  const isSame = old?.path === spot?.path && old?.line === spot?.line && old?.text === spot?.text
  if (!isSame || old?.local !== spot?.local) Spot.setState({ spot })
}
