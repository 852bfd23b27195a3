/**
 * What the components of a window share. Each context holds a store, so a component says which part of it concerns it,
 * and is drawn again only when that part is another:
 *
 *   const activeId = useApp(({ activeId }) => activeId)
 *
 * Actions never change. Without a selector a component follows everything.
 */
import { createContext, useContext } from 'react'
import { useStore } from 'zustand'
import type { StoreApi } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import type { ConversationPane } from '#renderer/foundation/routes/routes.ts'
import type { SessionRoster } from './conversations/types.ts'
import type { LayoutState, PaneState } from './layout/layout.ts'
import type { AppState } from './window/types.ts'

export interface HostView {
  state: HostState
  api: HostApi
}

export const HostContext = createContext<StoreApi<HostView> | null>(null)
export const RegistryContext = createContext<SessionRoster | null>(null)
export const AppContext = createContext<StoreApi<AppState> | null>(null)
export const LayoutContext = createContext<StoreApi<LayoutState> | null>(null)
export const PaneContext = createContext<StoreApi<PaneState> | null>(null)

function given<Value>(value: Value | null, hook: string): Value {
  if (value === null) throw new Error(`${hook} is used outside its provider`)
  return value
}

const all = <State>(state: State) => state

export function useHost(): HostView
export function useHost<Part>(select: (host: HostView) => Part): Part
export function useHost(select: (host: HostView) => unknown = all) {
  return useStore(given(useContext(HostContext), 'useHost'), select)
}

export function useApp(): AppState
export function useApp<Part>(select: (app: AppState) => Part): Part
export function useApp(select: (app: AppState) => unknown = all) {
  return useStore(given(useContext(AppContext), 'useApp'), select)
}

/** The open conversation while the person looks at it. */
export const useInViewConversation = (): string | null => useApp(({ inView }) => inView)

/** A part of how the Vuzez is doing, over all windows. */
export const useVuzezStatus = <Part>(select: (status: AppState['vuzez']) => Part): Part =>
  useApp(({ vuzez }) => select(vuzez))

/** A part of what is known of the folder that the open conversation works in. */
export const useWorkspaceStatus = <Part>(select: (info: AppState['workspace']) => Part): Part =>
  useApp(({ workspace }) => select(workspace))

export function useLayout(): LayoutState
export function useLayout<Part>(select: (layout: LayoutState) => Part): Part
export function useLayout(select: (layout: LayoutState) => unknown = all) {
  return useStore(given(useContext(LayoutContext), 'useLayout'), select)
}

export const useRegistry = (): SessionRoster => given(useContext(RegistryContext), 'useRegistry')

const usePane = <Part>(hook: string, select: (panes: PaneState) => Part): Part =>
  useStore(given(useContext(PaneContext), hook), select)

/** Shows a pane, and the panel that it is in. */
export const useOpenPane = (): ((pane: ConversationPane) => void) => usePane('useOpenPane', ({ openPane }) => openPane)

export function useActivePane() {
  const pane = usePane('useActivePane', ({ pane }) => pane)
  return [pane, usePane('useActivePane', ({ setPane }) => setPane)] as const
}

export function useBrowserMode() {
  const mode = usePane('useBrowserMode', ({ browserMode }) => browserMode)
  return [mode, usePane('useBrowserMode', ({ setBrowserMode }) => setBrowserMode)] as const
}

export function useReviewTarget() {
  const target = usePane('useReviewTarget', ({ target }) => target)
  return { target, set: usePane('useReviewTarget', ({ setTarget }) => setTarget) }
}
