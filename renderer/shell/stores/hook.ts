import { useStore } from 'zustand'
import type { StoreApi } from 'zustand/vanilla'

export interface StoreHook<State> {
  (): State
  <Part>(select: (state: State) => Part): Part
}

const useSelected = (store: StoreApi<unknown>, select = (state: unknown) => state) => useStore(store, select)

/** How components read a store: the part that they select, or all of it. */
export const hookOf = <State>(store: StoreApi<State>) =>
  useSelected.bind(null, store as StoreApi<unknown>) as StoreHook<State>

/** Nobody hears of a change that changes nothing. */
export function change<State extends object>(store: StoreApi<State>, patch: Partial<State>): void {
  const before = store.getState()
  if ((Object.keys(patch) as (keyof State)[]).some((name) => patch[name] !== before[name])) store.setState(patch)
}
