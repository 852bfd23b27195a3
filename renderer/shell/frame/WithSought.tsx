import { type ReactNode, use, useMemo } from 'react'
import type { StoreApi } from 'zustand/vanilla'
import { AppContext } from '#renderer/foundation/state/contexts.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { useLink } from '#renderer/shell/stores/link.ts'

/**
 * For whatever shows or means the open conversation: while that of a link is being looked for, it stands in its place. The
 * window itself goes on with the one that the person is in, and is back there at once if the link is wrong.
 */
export function WithSought({ children }: { children: ReactNode }): ReactNode {
  const app = use(AppContext)!
  const sought = useLink(({ sought }) => sought)
  const shown = useMemo(() => (sought === null ? app : withOpen(app, sought)), [app, sought])
  return <AppContext value={shown}>{children}</AppContext>
}

function withOpen(app: StoreApi<AppState>, activeId: string): StoreApi<AppState> {
  let known: AppState | null = null
  let shown: AppState | null = null
  /** Another answer only when something has changed. */
  function getState(): AppState {
    const state = app.getState()
    if (!shown || known !== state) shown = { ...state, activeId, readThread: null, inView: null }
    known = state
    return shown
  }
  function subscribe(listener: (state: AppState, before: AppState) => void) {
    let before = getState()
    return app.subscribe(() => {
      const last = before
      before = getState()
      listener(before, last)
    })
  }
  return { ...app, getState, subscribe }
}
