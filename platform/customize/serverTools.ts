/** Speaks with servers of tools elsewhere. */
import type { AuthProvider, Client } from '@modelcontextprotocol/client'
import { version } from '#core/version.ts'

export interface ServerTool {
  name: string
  description: string
  /** As far as it says so itself. */
  isReading: boolean
}

export interface ToolServer {
  url: string
  reach: typeof fetch
  /** What somebody's requests carry. */
  auth?: AuthProvider | undefined
}

const patienceMs = 20_000
/**
 * Bounds on what a server can make this platform take in: tools past this number are dropped, and
 * descriptions are cut after `longest` characters.
 */
const mostTools = 500
const longest = 2000

/** Whoever doesn't answer is asked no longer. */
export function patiently(
  reach: typeof fetch,
  ms: number,
): (url: string | URL, init?: RequestInit) => Promise<Response> {
  // Made once and not for each request, so the time runs from this call and covers all requests
  // made through the returned function together. A caller's own signal still ends its request
  // earlier.
  const signal = AbortSignal.timeout(ms)
  return (address, init) =>
    reach(address, { ...init, signal: AbortSignal.any([signal, ...(init?.signal ? [init.signal] : [])]) })
}

/** Rejects when it doesn't answer as such a server does. */
export async function withServer<Result>(
  { url, reach, auth }: ToolServer,
  ms: number,
  act: (client: Client) => Promise<Result>,
): Promise<Result> {
  // Loaded when a server is first spoken with, not when the program starts.
  const { Client, StreamableHTTPClientTransport } = await import('@modelcontextprotocol/client')
  const client = new Client({ name: 'ridavuz-platform', version })
  const line = new StreamableHTTPClientTransport(new URL(url), {
    fetch: patiently(reach, ms),
    ...(auth && { authProvider: auth }),
  })
  try {
    await client.connect(line, { timeout: ms })
    return await act(client)
  } finally {
    // Runs after a failed connect or `act` as well, so no client is left open.
    await client.close()
  }
}

export const toolsOfServer = (server: ToolServer): Promise<ServerTool[]> =>
  withServer(server, patienceMs, async (client) => {
    const { tools } = await client.listTools({}, { timeout: patienceMs })
    // A tool that gives no hint doesn't count as reading.
    return tools.slice(0, mostTools).map(({ name, description = '', annotations }) => ({
      ...{ name, description: description.slice(0, longest) },
      isReading: annotations?.readOnlyHint === true,
    }))
  })
