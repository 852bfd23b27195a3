/** What a main window knows of the small floating one, and the channel on which the two speak. */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { FloatingApi, PageGlobals } from '#core/bridge/hostApi.ts'
import type { FloatingWindowState } from '#core/records/floating.ts'

export const floatingHost = (): FloatingApi | null => (globalThis as Partial<PageGlobals>).ridavuzFloating ?? null

/** Null where windows can't speak with each other. */
export function openFloatingChannel(): BroadcastChannel | null {
  try {
    return new BroadcastChannel('vl:floating-bridge')
  } catch {
    return null
  }
}

const store = createStore<FloatingWindowState>(() => ({ open: false, pinned: false, shortcut: null }))

export const floatingState = store.getState
export const useFloatingState = (): FloatingWindowState => useStore(store)

export function setFloatingState(state: FloatingWindowState): void {
  const known = store.getState()
  const isSame = state.open === known.open && state.pinned === known.pinned && state.shortcut === known.shortcut
  if (!isSame) store.setState(state, true)
}
