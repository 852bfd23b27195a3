import { useEffect, useState } from 'react'
import type { McpServer } from '#core/engine/connectors.ts'
import { onConnectorsChanged } from '#renderer/apps/connectors/changes.ts'
import { listMcpServers, readMcpServer } from '#renderer/apps/connectors/requests.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { listen } from '#renderer/kit/core/page/dom.ts'
import { useCenterCovered } from '#renderer/shell/stores/center.ts'

interface Missing {
  isMissing: boolean
  server: McpServer | null
}

/** Whether the person still has to sign in. An old conversation may tell of what was mended long ago; asking starts no server. */
export function useMissingConnection(connector: string, isProvider: boolean): Missing {
  const api = useHost(({ api }) => api)
  const workspace = useHost(({ state }) => state.workspace)
  const covered = useCenterCovered()
  const [missing, setMissing] = useState<Missing>({ isMissing: isProvider, server: null })

  useEffect(() => {
    if (isProvider || covered) return
    const begin = latest()
    async function look() {
      const isLatest = begin()
      const list = await listMcpServers(api, workspace)
      if (!list || !isLatest()) return
      const server = findServer(list.servers, connector)
      const isThere = server !== null && !server.auth_required && (server.connected || (await isSignedIn(server.name)))
      if (isLatest()) setMissing({ isMissing: !isThere, server })
    }
    // One that rests has no connection, and yet a sign-in.
    const isSignedIn = async (name: string) => (await readMcpServer(api, name))?.credential_configured === true
    // It may also be connected in another window, or on the page that has just covered the conversation.
    void look()
    const ends = [onConnectorsChanged(() => void look()), listen(window, 'focus', () => void look())]
    return () => {
      for (const end of ends) end()
      begin()
    }
  }, [api, workspace, connector, isProvider, covered])
  return missing
}

/** A plugin's server has that one's name before its own. */
function findServer(servers: readonly McpServer[], connector: string): McpServer | null {
  const wanted = connector.toLowerCase()
  const named = (fits: (name: string) => boolean) => servers.find(({ name }) => fits(name.toLowerCase()))
  return named((name) => name === wanted) ?? named((name) => name.endsWith(`-${wanted}`)) ?? null
}
