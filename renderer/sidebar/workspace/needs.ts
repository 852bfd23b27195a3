import { useContext, useMemo } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { AppContext, HostContext } from '#renderer/foundation/state/contexts.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'

/** The window as it is at the moment, for work that goes on for a while. */
export interface WorkspaceNeeds {
  api: HostApi
  app(): AppState
  state(): HostState
  /** The dialog is still open. */
  isAlive(): boolean
}

export function useWorkspaceNeeds(): WorkspaceNeeds {
  const host = useContext(HostContext)!
  const app = useContext(AppContext)!
  const isAlive = useIsHere()
  return useMemo(
    () => ({
      api: host.getState().api,
      app: () => app.getState(),
      state: () => host.getState().state,
      isAlive,
    }),
    [host, app, isAlive],
  )
}
