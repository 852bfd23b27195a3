/**
 * The plugins, for places that are always there. They hear of every change that this page makes or sees, look again when the
 * window comes to the front, and otherwise ask nobody anything.
 */
import { useEffect, useSyncExternalStore } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { PluginRecord } from '#core/engine/plugins.ts'
import type { HostState } from '#core/records/hostState.ts'
import type { Off } from '#core/signal.ts'
import { onPluginsChanged } from '#renderer/apps/plugins/changes.ts'
import { pluginsStoreFor } from '#renderer/apps/plugins/installed.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'

/** Another text for another Engine, folder or person; null while there is no Engine. */
export const engineConnectionKey = ({ engine, workspace, account }: HostState): string | null =>
  engine.state === 'ready'
    ? JSON.stringify([workspace, account.person?.id, engine.source, engine.commit, engine.version])
    : null

function createFollower(api: HostApi) {
  const { refresh } = pluginsStoreFor(api)
  const look = () => void refresh()
  let followers = 0
  let stop: Off = () => {}
  let connection: string | null = null

  function begin(): Off {
    const off = onPluginsChanged(look)
    addEventListener('focus', look)
    return () => {
      off()
      removeEventListener('focus', look)
      connection = null
    }
  }

  return {
    /** Whichever place is first asks for all. */
    connected(next: string | null) {
      if (next !== null && next !== connection) look()
      connection = next
    },
    follow(): Off {
      if (followers++ === 0) stop = begin()
      return () => {
        if (--followers === 0) stop()
      }
    },
  }
}

const all = new WeakMap<HostApi, ReturnType<typeof createFollower>>()

function followerFor(api: HostApi) {
  const follower = all.get(api) ?? createFollower(api)
  all.set(api, follower)
  return follower
}

/** Null until the first answer. */
export function useSeatPlugins(): readonly PluginRecord[] | null {
  const api = useHost(({ api }) => api)
  const connection = useHost(({ state }) => engineConnectionKey(state))
  useEffect(() => followerFor(api).follow(), [api])
  useEffect(() => followerFor(api).connected(connection), [api, connection])
  const { subscribe, getState } = pluginsStoreFor(api)
  return useSyncExternalStore(subscribe, () => getState().plugins)
}
