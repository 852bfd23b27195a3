/** Asks a server of tools what it offers. */
import { version } from '#core/version.ts'

export interface ServerTool {
  name: string
  description: string
  /** As far as it says so itself. */
  isReading: boolean
}

const patienceMs = 20_000
const mostTools = 500
const longest = 2000

/** Rejects when it doesn't answer as such a server does. */
export async function toolsOfServer(url: string, reach: typeof fetch): Promise<ServerTool[]> {
  const { Client, StreamableHTTPClientTransport } = await import('@modelcontextprotocol/client')
  const client = new Client({ name: 'ridavuz-platform', version })
  const signal = AbortSignal.timeout(patienceMs)
  const line = new StreamableHTTPClientTransport(new URL(url), {
    fetch: (address, init) =>
      reach(address, { ...init, signal: AbortSignal.any([signal, ...(init?.signal ? [init.signal] : [])]) }),
  })
  try {
    await client.connect(line, { timeout: patienceMs })
    const { tools } = await client.listTools({}, { timeout: patienceMs })
    return tools.slice(0, mostTools).map(({ name, description = '', annotations }) => ({
      ...{ name, description: description.slice(0, longest) },
      isReading: annotations?.readOnlyHint === true,
    }))
  } finally {
    await client.close()
  }
}
