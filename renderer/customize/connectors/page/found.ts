import type { McpServer } from '#core/engine/connectors.ts'
import type { ConnectorsView } from '#renderer/apps/connectors/view.ts'
import { connectorDisplayName, parsePluginServerName } from '#renderer/apps/records/connectors.ts'
import { toolMatchesQuery } from '#renderer/customize/connectors/detail/tools.ts'

export interface FoundConnector {
  server: McpServer
  /** The tool by which it was found; null when it was by its own name. */
  tool: string | null
}

/** `query` in small letters; an empty one finds all. */
export const findConnectors = ({ servers, tools }: ConnectorsView, query: string): FoundConnector[] =>
  servers.flatMap((server): FoundConnector[] => {
    const names = [server.name, connectorDisplayName(server), parsePluginServerName(server)?.plugin]
    if (names.some((name) => name?.toLowerCase().includes(query))) return [{ server, tool: null }]
    const found = tools[server.name]?.find(({ name, description, prefixed_name }) =>
      toolMatchesQuery(name, description, query, prefixed_name),
    )
    return found ? [{ server, tool: found.name }] : []
  })
