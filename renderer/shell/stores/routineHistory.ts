/** The routine whose runs are shown. */
import { createStore } from 'zustand/vanilla'
import { hookOf } from './hook.ts'

/**
 * The state is the record itself or null, so both setters pass `true` to replace it whole instead
 * of merging into it.
 */
export const RoutineHistoryStore = createStore<{ id: string; name: string } | null>(() => null)

export const useRoutineHistory = hookOf(RoutineHistoryStore)
export const openRoutineHistory = (id: string, name: string): void => RoutineHistoryStore.setState({ id, name }, true)
export const closeRoutineHistory = (): void => RoutineHistoryStore.setState(null, true)
