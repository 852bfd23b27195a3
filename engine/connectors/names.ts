/** What the agent calls the tools of servers. No two have the same name, whatever their makers have thought of. */
import { createHash } from 'node:crypto'

/** Models' interfaces refuse longer ones. */
const longest = 64
/** Those of the tools that read what servers keep. */
const taken = ['mcp_read_resource', 'mcp_get_prompt']

export interface NamedTool {
  server: string
  name: string
}

/**
 * "mcp_server_tool", with no "_" in the server's part, so that it ends at the next one. Where two would be equal, or one too
 * long, each has a few letters of its own there. They don't depend on the other one: what the person allowed stays allowed.
 */
export function nameTools<T extends NamedTool>(tools: readonly T[]): Map<T, string> {
  const plain = tools.map((tool) => plainName(tool))
  const counts = new Map(taken.map((name) => [name, 1]))
  for (const name of plain) counts.set(name, (counts.get(name) ?? 0) + 1)
  return new Map(
    tools.map((tool, at) => {
      const name = plain[at]!
      return [tool, name.length > longest || counts.get(name)! > 1 ? markedName(tool) : name]
    }),
  )
}

export const serverPart = (server: string) => server.replace(/[^A-Za-z0-9-]/g, '-')
const toolPart = (name: string) => name.replace(/[^\w-]/g, '_')

const plainName = ({ server, name }: NamedTool) => `mcp_${serverPart(server)}_${toolPart(name)}`

function markedName({ server, name }: NamedTool) {
  const mark = createHash('sha256').update(`${server}\0${name}`).digest('hex').slice(0, 8)
  const tool = toolPart(name).slice(0, 40)
  const room = longest - `mcp_-${mark}_${tool}`.length
  return `mcp_${serverPart(server).slice(0, room)}-${mark}_${tool}`
}
