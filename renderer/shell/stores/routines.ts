/** Whether the routines cover the centre, and with which page. */
import { createStore } from 'zustand/vanilla'
import { leaveDisallowedPlace, syncRoute } from '#renderer/foundation/routes/navigation.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { RoutinesSlot } from '#renderer/shell/slots.ts'
import { focusOrigin, restoreSidebarFocus } from './focus.ts'
import { hookOf } from './hook.ts'
import { closeRoutineHistory } from './routineHistory.ts'
import { closeVuzezFullView } from './vuzezView.ts'

export interface RoutinesOverlayState {
  open: boolean
  page: 'routines' | 'repository'
  repo: string | null
  /** How many hold it open while another conversation becomes the open one. */
  keep: number
}

export const RoutinesOverlay = createStore<RoutinesOverlayState>(() => ({
  open: false,
  page: 'routines',
  repo: null,
  keep: 0,
}))

export const useRoutinesOverlay = hookOf(RoutinesOverlay)
export const getRoutinesOverlay = RoutinesOverlay.getState

let origin: HTMLElement | null = null

export function openRoutines(page?: RoutinesOverlayState['page'], repo: string | null = null): void {
  if (!isFilled(RoutinesSlot)) return
  syncRoute({ kind: 'routines' })
  closeVuzezFullView()
  const { open } = getRoutinesOverlay()
  if (open && !page) return
  if (!open) origin = focusOrigin()
  RoutinesOverlay.setState({ open: true, page: page ?? 'routines', repo })
}

export function closeRoutines({ restoreFocus = true } = {}): void {
  if (!getRoutinesOverlay().open) return
  RoutinesOverlay.setState({ open: false })
  closeRoutineHistory()
  if (restoreFocus) restoreSidebarFocus(origin, 'routines')
  origin = null
  leaveDisallowedPlace('routines', () => getRoutinesOverlay().open)
}

export const keepRoutinesOpen = (on: boolean): void =>
  RoutinesOverlay.setState(({ keep }) => ({ keep: Math.max(0, keep + (on ? 1 : -1)) }))
