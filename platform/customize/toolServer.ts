/**
 * What accounts are connected to, for the agents of cloud computers: as servers in the model context protocol. Each request is
 * answered by itself, so there is nothing to keep between them.
 */
import { version } from '#core/version.ts'
import { ok, type OpenRoute, problem } from '#platform/http/route.ts'

export interface Tools {
  /** As the protocol describes them. */
  list(): readonly object[] | Promise<readonly object[]>
  call(name: string, input: unknown): object | Promise<object>
}

export const toolServerPath = (connector: string) => `/mcp/${connector}`

/** What a tool has to say. */
export const words = (text: string, isError = false) => ({ content: [{ type: 'text', text }], isError })

/** Null for a method that there isn't. */
function answerTo(method: unknown, given: Record<string, unknown>, name: string, tools: Tools) {
  switch (method) {
    case 'initialize':
      return { protocolVersion: given.protocolVersion, capabilities: { tools: {} }, serverInfo: { name, version } }
    case 'ping':
      return {}
    case 'tools/list':
      return Promise.resolve(tools.list()).then((list) => ({ tools: list }))
    case 'tools/call':
      return tools.call(String(given.name), given.arguments)
    default:
      return null
  }
}

/** `toolsFor`: what there is for whoever shows this key. */
export function toolServerRoute(toolsFor: (key: string, connector: string) => Tools | null): OpenRoute {
  return {
    open: true,
    method: 'POST',
    path: toolServerPath('{connector}'),
    async handle({ headers, params: { connector = '' }, body: { id, method, params } }) {
      const tools = toolsFor(/^Bearer (\S+)$/i.exec(headers.authorization ?? '')?.[1] ?? '', connector)
      if (!tools) return problem(403, 'nobody_speaks')
      if (id === undefined) return { status: 202, body: '' }
      const refuse = (code: number, message: string) => ok({ jsonrpc: '2.0', id, error: { code, message } })
      try {
        const result = await answerTo(method, (params ?? {}) as Record<string, unknown>, connector, tools)
        return result ? ok({ jsonrpc: '2.0', id, result }) : refuse(-32601, 'There is no such method.')
      } catch (error) {
        return refuse(-32603, error instanceof Error ? error.message : String(error))
      }
    },
  }
}
