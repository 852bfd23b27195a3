/** The line to a tool server elsewhere. */
import type { AuthProvider, OAuthClientProvider, Transport } from '@modelcontextprotocol/client'
import type { Transformer } from 'node:stream/web'
import type { Clock } from '#core/clock.ts'
import { createNoise, longestMessage } from './noise.ts'

export interface RemotePlace {
  url: string
  transport: 'sse' | null
  headers: Record<string, string>
  auth?: AuthProvider | OAuthClientProvider
}

export type Remote = Awaited<ReturnType<typeof createRemote>>

export async function createRemote({ url, transport, headers, auth }: RemotePlace, clock: Clock) {
  const { SSEClientTransport, StreamableHTTPClientTransport } = await import('@modelcontextprotocol/client')
  const options = {
    requestInit: { headers },
    fetch: quietly(clock, giveUp),
    ...(auth && { authProvider: auth }),
  }
  const kind = transport === 'sse' ? SSEClientTransport : StreamableHTTPClientTransport
  const line = new kind(new URL(url), options)
  let why = ''
  function giveUp(reason: string) {
    why = reason
    void line.close()
  }
  const passOn: Transport['send'] = line.send.bind(line)
  /** The protocol's client would go on waiting for an answer whose line has ended. */
  const send: Transport['send'] = (message, options) =>
    passOn(message, {
      ...options,
      onRequestStreamEnd() {
        options?.onRequestStreamEnd?.()
        const id = 'method' in message && 'id' in message ? message.id : null
        // Whoever has had an answer hears of no second one.
        if (id !== null) line.onmessage?.({ jsonrpc: '2.0', id, error: hungUp })
      },
    })
  return Object.assign(line, { complaint: () => why, send })
}

const hungUp = { code: -32000, message: 'It has hung up without an answer.' }

/** A `fetch` for services that may never stop. `giveUp` is called once one has said too much without being asked. */
export function quietly(clock: Clock, giveUp: (reason: string) => void = () => {}) {
  return async (address: string | URL, init?: RequestInit): Promise<Response> => {
    const response = await fetch(address, init)
    if (!response.body) return response
    const { status, statusText, headers } = response
    const isStream = /^text\/event-stream/i.test(headers.get('content-type') ?? '')
    const limit = init?.method === 'POST' ? limitAnswer(init.body, isStream) : limitNews(clock, giveUp)
    return new Response(response.body.pipeThrough(new TransformStream(limit)), { status, statusText, headers })
  }
}

type Limit = Transformer<Uint8Array, Uint8Array>

/** Whoever floods us with what nobody has asked for has to go: the line would only open anew. */
function limitNews(clock: Clock, giveUp: (reason: string) => void): Limit {
  const noise = createNoise(clock)
  return {
    transform(chunk, controller) {
      if (!noise.isTooMuch(chunk.length)) return controller.enqueue(chunk)
      giveUp('It has sent far too much.')
      controller.terminate()
    },
  }
}

/** An answer that is far too long gives way to one that says so: only its own question fails. */
function limitAnswer(question: RequestInit['body'], isStream: boolean): Limit {
  const held: Uint8Array[] = []
  let length = 0
  return {
    transform(chunk, controller) {
      length += chunk.length
      if (length > longestMessage) {
        const refusal = JSON.stringify({ jsonrpc: '2.0', id: idOf(question), error: tooLong })
        // A stream may be in the middle of a line.
        controller.enqueue(Buffer.from(isStream ? `\n\ndata: ${refusal}\n\n` : refusal))
        controller.terminate()
      } else if (isStream) controller.enqueue(chunk)
      else held.push(chunk)
    },
    flush(controller) {
      for (const chunk of held) controller.enqueue(chunk)
    },
  }
}

const tooLong = { code: -32603, message: 'Its answer is too long.' }

/** Null for what is no question to a server of tools. */
function idOf(question: RequestInit['body']): unknown {
  try {
    return JSON.parse(String(question)).id ?? null
  } catch {
    return null
  }
}
