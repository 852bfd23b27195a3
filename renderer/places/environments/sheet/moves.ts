/** Ways through the sheet and out of it. Whoever would leave changes behind that aren't saved is asked first. */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import {
  closeEnvironmentsSheet,
  type EnvironmentsSelection,
  openEnvironmentsSheet,
  selectInEnvironmentsSheet,
} from '#renderer/shell/stores/environmentsSheet.ts'

export interface SheetEditor {
  isChanged: boolean
  /** The changes are given up. */
  forget(): void
  /** Null for what can't be tested. */
  test: (() => void) | null
}

interface Move {
  /** Null leads out of the sheet. */
  to: EnvironmentsSelection | null
  /** A test of the setup begins there. */
  test?: boolean
}

interface Moves {
  editor: SheetEditor | null
  /** Where the person wants to go, as long as they are asked. */
  asked: Move | null
}

const none: Moves = { editor: null, asked: null }
const store = createStore<Moves>(() => none)

export const useAskedMove = () => useStore(store, ({ asked }) => asked)
export const setSheetEditor = (editor: SheetEditor | null): void => store.setState({ editor })
export const forgetMoves = (): void => store.setState(none)

function go({ to, test = false }: Move) {
  if (to === null) closeEnvironmentsSheet()
  else if (test) openEnvironmentsSheet(to, { test })
  else selectInEnvironmentsSheet(to)
}

export function requestMove(move: Move): void {
  if (store.getState().editor?.isChanged) store.setState({ asked: move })
  else go(move)
}

export const keepEditing = (): void => store.setState({ asked: null })

export function discardAndGo(): void {
  const { editor, asked } = store.getState()
  store.setState(none)
  editor?.forget()
  if (asked) go(asked)
}

/** Of the environment that is open, or of another one. */
export function testSetupOf(selection: EnvironmentsSelection, isOpen: boolean): void {
  if (isOpen) store.getState().editor?.test?.()
  else requestMove({ to: selection, test: true })
}
