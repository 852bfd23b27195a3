/** Whether the routines cover the centre, with which page, and which form or dialog is asked for. */
import { createStore } from 'zustand/vanilla'
import { leaveDisallowedPlace, syncRoute } from '#renderer/foundation/routes/navigation.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { RoutinesSlot } from '#renderer/shell/slots.ts'
import { focusOrigin, restoreSidebarFocus } from './focus.ts'
import { hookOf } from './hook.ts'
import { closeRoutineHistory } from './routineHistory.ts'
import { closeVuzezFullView } from './vuzezView.ts'

/** Forms take the page's place; dialogs show wherever the person is. */
export type RoutinesAsk =
  | { kind: 'new' }
  | { kind: 'edit'; id: string }
  /** Without a conversation: the one that is open. */
  | { kind: 'check_in'; threadId: string | null }
  | { kind: 'delete'; id: string; name: string }
  /** What the work in a repository may cost. */
  | { kind: 'limit'; repoId: string }

export interface RoutinesOverlayState {
  open: boolean
  page: 'routines' | 'repository'
  repo: string | null
  ask: RoutinesAsk | null
}

export const RoutinesOverlay = createStore<RoutinesOverlayState>(() => ({
  open: false,
  page: 'routines',
  repo: null,
  ask: null,
}))

export const useRoutinesOverlay = hookOf(RoutinesOverlay)
export const getRoutinesOverlay = RoutinesOverlay.getState

let origin: HTMLElement | null = null

export function openRoutines(page?: RoutinesOverlayState['page'], repo: string | null = null): void {
  if (!isFilled(RoutinesSlot)) return
  syncRoute({ kind: 'routines' })
  closeVuzezFullView()
  const { open, ask } = getRoutinesOverlay()
  if (open && !page) return
  if (!open) origin = focusOrigin()
  // A form would lie over the page. What was written in it is kept.
  const isForm = ask?.kind === 'new' || ask?.kind === 'edit'
  RoutinesOverlay.setState({ open: true, page: page ?? 'routines', repo, ask: isForm ? null : ask })
}

export function closeRoutines({ restoreFocus = true } = {}): void {
  if (!getRoutinesOverlay().open) return
  RoutinesOverlay.setState({ open: false, ask: null })
  closeRoutineHistory()
  if (restoreFocus) restoreSidebarFocus(origin, 'routines')
  origin = null
  leaveDisallowedPlace('routines', () => getRoutinesOverlay().open)
}

/** For whatever on the page leads to a conversation. */
export function closeRoutinesAndOpen(open: (id: string) => void, id: string): void {
  closeRoutines({ restoreFocus: false })
  open(id)
}

export const setRoutinesAsk = (ask: RoutinesAsk | null): void => RoutinesOverlay.setState({ ask })
