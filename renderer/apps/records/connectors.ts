/** What a connector is called. */
import type { McpServer } from '#core/engine/connectors.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { humanizeIdentifier } from './identifier.ts'

type Named = Pick<McpServer, 'name' | 'origin'>

/** A plugin's server has the plugin in its name, behind that one's length: "plugin-6-github-issues". */
export function parsePluginServerName({ name, origin }: Named): { plugin: string; server: string } | null {
  // In "plugin-6-github-issues" the 6 cuts "github" from the rest, and the server starts one
  // character later, past the hyphen: "issues". The length is needed because a plugin's name may
  // itself have hyphens. In "plugin-10-abc" the length runs past the end, the server is empty and
  // the answer is null.
  const [, length, rest = ''] = (origin === 'plugin' && /^plugin-(\d+)-(.+)$/s.exec(name)) || []
  const plugin = rest.slice(0, Number(length))
  const server = rest.slice(Number(length) + 1)
  return plugin && server ? { plugin, server } : null
}

export const isBuiltinBrowserConnector = ({ name }: Pick<McpServer, 'name'>): boolean => name === 'ridavuz-browser'

/**
 * A name that can't be taken apart is shown whole, as words.
 */
export const connectorDisplayName = (server: Named): string =>
  isBuiltinBrowserConnector(server)
    ? translate('connectors.own_name')
    : humanizeIdentifier(parsePluginServerName(server)?.server ?? server.name)
