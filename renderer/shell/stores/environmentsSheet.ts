/** Whether the sheet with the person's environments is open, and on what. */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { EnvironmentsSheetSlot } from '#renderer/shell/slots.ts'
import { giveFocus } from './elements.ts'
import { focusComposerOrMain, focusOrigin, PASSING } from './focus.ts'

/** "this-mac", "new", or "cloud:" and the id of an environment. */
export type EnvironmentsSelection = 'this-mac' | 'new' | `cloud:${string}`

export interface EnvironmentsSheetState {
  open: boolean
  selected: EnvironmentsSelection
  /** A setup test begins as soon as the environment's editor opens. */
  test: boolean
  /** What a new environment begins with. */
  guided: readonly { repo: string; branch: string | null }[] | null
  /** Where the focus goes afterwards. */
  returnFocus: HTMLElement | null
}

const store = createStore<EnvironmentsSheetState>(() => ({
  ...{ open: false, selected: 'this-mac', test: false, guided: null, returnFocus: null },
}))

export const useEnvironmentsSheet = (): EnvironmentsSheetState => useStore(store)

/** Whatever leads there is offered only then. */
export const hasEnvironmentsSheet = (): boolean => HOST_CAN.platform && isFilled(EnvironmentsSheetSlot)

/** Without a selection it shows what it showed last. */
export function openEnvironmentsSheet(
  selected?: EnvironmentsSelection,
  { test = false, guided = null }: Partial<Pick<EnvironmentsSheetState, 'test' | 'guided'>> = {},
): void {
  store.setState((state) => ({
    ...{ open: true, selected: selected ?? state.selected, test, guided },
    returnFocus: state.open ? state.returnFocus : focusOrigin(),
  }))
}

export const selectInEnvironmentsSheet = (selected: EnvironmentsSelection): void =>
  store.setState({ selected, test: false, guided: null })

/** True once, for the editor that begins the test. */
export function takeEnvironmentsSheetTest(): boolean {
  const state = store.getState()
  const { test } = state
  // Nobody needs to be drawn anew for it.
  state.test = false
  return test
}

export function closeEnvironmentsSheet(): void {
  const { open, returnFocus } = store.getState()
  if (!open) return
  store.setState({ open: false, test: false, guided: null, returnFocus: null })
  requestAnimationFrame(() => {
    // The palette that has opened it is gone.
    if (returnFocus?.closest(PASSING) || !giveFocus(returnFocus)) focusComposerOrMain()
  })
}
