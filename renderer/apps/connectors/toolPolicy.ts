/** Whether the agent may use a tool: never, after asking, or always. It is kept with the server. */
import type { McpServer } from '#core/engine/connectors.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import type { Answer } from '#renderer/foundation/failure/failure.ts'
import { type McpServerChanges, patchMcpServer } from './requests.ts'

export type McpToolPolicy = 'always' | 'ask' | 'off'

type Listed = Pick<McpServer, 'enabled_tools' | 'disabled_tools' | 'always_allow_tools'>

const isLeftOut = ({ enabled_tools: only }: Listed, tool: string) => only.length > 0 && !only.includes(tool)

export function mcpToolPolicy(server: Listed, tool: string): McpToolPolicy {
  if (server.disabled_tools.includes(tool) || isLeftOut(server, tool)) return 'off'
  return server.always_allow_tools?.includes(tool) ? 'always' : 'ask'
}

/** Null when there was no answer, and when the server can't keep such a policy: then nothing was sent. */
export async function setMcpToolPolicy(
  api: EngineHost,
  server: McpServer,
  revision: string,
  tool: string,
  policy: McpToolPolicy,
): Promise<Answer> {
  const always = server.always_allow_tools
  if (!server.writable || (policy === 'always' && !always)) return null
  const changes: McpServerChanges = { disabled_tools: withTool(server.disabled_tools, tool, policy === 'off') }
  if (always) changes.always_allow_tools = withTool(always, tool, policy === 'always')
  if (policy !== 'off' && isLeftOut(server, tool)) changes.enabled_tools = withTool(server.enabled_tools, tool, true)
  return patchMcpServer(api, server.name, revision, changes)
}

/** Always in the same order, so that the settings file changes only where it must. */
function withTool(tools: readonly string[], tool: string, isIn: boolean) {
  const others = tools.filter((one) => one !== tool)
  return (isIn ? [...others, tool] : others).sort()
}
