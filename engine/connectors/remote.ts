/** The line to a tool server elsewhere. */
import type { AuthProvider, OAuthClientProvider } from '@modelcontextprotocol/client'
import type { Clock } from '#core/clock.ts'
import { createNoise } from './noise.ts'

export interface RemotePlace {
  url: string
  transport: 'sse' | null
  headers: Record<string, string>
  auth?: AuthProvider | OAuthClientProvider
}

export async function createRemote({ url, transport, headers, auth }: RemotePlace, clock: Clock) {
  const { SSEClientTransport, StreamableHTTPClientTransport } = await import('@modelcontextprotocol/client')
  const options = {
    requestInit: { headers },
    fetch: quietly(clock),
    ...(auth && { authProvider: auth }),
  }
  const kind = transport === 'sse' ? SSEClientTransport : StreamableHTTPClientTransport
  return new kind(new URL(url), options)
}

/** An answer that never ends, or is far too long, breaks off. */
function quietly(clock: Clock) {
  return async (address: string | URL, init?: RequestInit): Promise<Response> => {
    const response = await fetch(address, init)
    if (!response.body) return response
    const noise = createNoise(clock)
    const counted = new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, controller) {
        if (noise.isTooMuch(chunk.length)) controller.error(new Error('It has sent far too much.'))
        else controller.enqueue(chunk)
      },
    })
    const { status, statusText, headers } = response
    return new Response(response.body.pipeThrough(counted), { status, statusText, headers })
  }
}
