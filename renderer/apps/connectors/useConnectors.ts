/*
 * Ties a connectors view to the life of a component. Mounting starts the view, and from then on a
 * timer, the window's focus and the signal for changed connectors make it read again, while the
 * component draws from the view's store. Unmounting, or another API or workspace, undoes all of
 * that.
 */
import { useEffect, useMemo, useRef } from 'react'
import { useStore } from 'zustand'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { onConnectorsChanged } from './changes.ts'
import { type ConnectorsApi, type ConnectorsState, createConnectorsView, type Probe } from './view.ts'
import type { ConnectorLive } from './status.ts'

const POLL_MS = 5000

export interface Connectors extends ConnectorsState {
  /** Reads the list again, and connects a server by its name, or all that still have to. */
  refresh(probe: Probe): Promise<void>
  setLive(name: string, live: ConnectorLive): void
}

export function useConnectors(api: ConnectorsApi, workspace: string | null): Connectors {
  const view = useMemo(() => createConnectorsView(api, workspace), [api, workspace])
  useEffect(() => {
    const poll = () => {
      // A hidden page skips its polls; the focus listener catches up when the person returns.
      if (!document.hidden) void view.poll()
    }
    const stop = view.start()
    const timer = setInterval(poll, POLL_MS)
    const off = onConnectorsChanged(() => void view.refresh(false))
    addEventListener('focus', poll)
    return () => {
      clearInterval(timer)
      off()
      removeEventListener('focus', poll)
      stop()
    }
  }, [view])
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const wasAway = useRef(false)
  useEffect(() => {
    // `start` has already begun the first reading, so this runs only once the engine was seen not
    // ready.
    if (isReady && wasAway.current) void view.renew()
    wasAway.current = !isReady
  }, [isReady, view])
  const value = useStore(view.store, ({ value }) => value)
  const blocked = useStore(view.store, ({ blocked }) => blocked)
  return { value, blocked, refresh: view.refresh, setLive: view.setLive }
}
