/** Tool servers and their tools as pages have them, those of the application itself among them. */
import type { McpConnection, McpServer, McpTool } from '#core/engine/connectors.ts'
import { BROWSER_TOOLS } from '#core/records/browserTools.ts'
import type { z } from '#core/schema.ts'
import type { Connectors, OfferedTool } from './connectors.ts'
import { browserServer, type DesktopBrowser } from './desktopBrowser.ts'
import type { Server } from './roster.ts'

export interface ShownNeeds {
  connectors: Connectors
  browser: Pick<DesktopBrowser, 'server'>
}

export function createShown({ connectors, browser }: ShownNeeds) {
  const { pool } = connectors

  function shown(server: Server): z.input<typeof McpServer> {
    const { connected, wantsSignIn, error, rests } = pool.stateOf(server)
    return {
      ...{ name: server.name, origin: server.origin, enabled: server.enabled },
      ...{ command: server.command, url: server.url, writable: server.origin === 'person' },
      ...{ connected, auth_required: wantsSignIn, has_connection_backoff: rests, last_error: error },
      enabled_tools: server.enabledTools,
      disabled_tools: server.disabledTools,
      ...(server.alwaysAllowedTools && { always_allow_tools: server.alwaysAllowedTools }),
    }
  }

  function connectionOf(server: Server): z.input<typeof McpConnection> {
    const { connected, wantsSignIn, error } = pool.stateOf(server)
    return { server: server.name, connected, auth_required: wantsSignIn, error }
  }

  const shownBrowser = (): z.input<typeof McpServer>[] =>
    browser.server() ? [{ name: browserServer, origin: 'runtime', connected: true }] : []

  const browserTools = (): z.input<typeof McpTool>[] =>
    browser.server()
      ? BROWSER_TOOLS.map(({ name, description, inputSchema }) => ({
          ...{ server: browserServer, name, prefixed_name: `mcp_${browserServer}_${name}`, description },
          input_schema: inputSchema as Record<string, unknown>,
        }))
      : []

  return {
    ...{ shown, shownBrowser, connectionOf },
    shownTools: async (servers: readonly Server[]) => [
      ...[...(await connectors.tools(servers))].map(([tool, name]) => shownTool(tool, name)),
      ...browserTools(),
    ],
  }
}

const shownTool = (tool: OfferedTool, name: string): z.input<typeof McpTool> => ({
  ...{ server: tool.server, name: tool.name, prefixed_name: name },
  ...{ description: tool.description || null, input_schema: tool.input },
  ui:
    tool.page || tool.visibility.length
      ? { resource_uri: tool.page, visibility: tool.visibility, entrypoints: tool.entrypoints }
      : null,
})
