/** Connectors, as the pages change them. */
import { createMcpHandler, McpServer } from '@modelcontextprotocol/server'
import { toolProgram } from '#engine/connectors/testing/world.ts'
import type { Engine } from './engine.ts'

const path = '/v1/apps/mcp/servers'

/** Changes the list as it is now. */
export async function changeConnectors({ endpoint, token, request }: Engine, method: string, name: string, body = {}) {
  const { revision } = await request<{ revision: string }>('GET', path)
  const answer = await fetch(new URL(path + name, endpoint), {
    method,
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json', 'if-match': `"${revision}"` },
    body: JSON.stringify(body),
  })
  if (!answer.ok) throw new Error(`${method} ${path}${name}: ${answer.status} ${await answer.text()}`)
}

/** A program that serves tools. `words` tell how it behaves. */
export const toolServer = (...words: string[]) => ({ command: process.execPath, args: [toolProgram, ...words] })

export const addToolServer = (engine: Engine, name: string, ...words: string[]) =>
  changeConnectors(engine, 'POST', '', { name, enabled: true, ...toolServer(...words) })

/** For a platform: whatever it reaches serves a tool that looks things up, and asks nobody who they are. */
export function reachesDocumentation(): typeof fetch {
  const service = createMcpHandler(() => {
    const server = new McpServer({ name: 'documentation', version: '1' })
    server.registerTool('query-docs', { annotations: { readOnlyHint: true } }, () => ({ content: [] }))
    return server
  })
  return (address, init) => service.fetch(new Request(address, init))
}
