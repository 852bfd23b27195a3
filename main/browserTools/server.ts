/** The door to the browser tools: on this computer alone, and only for Engines that hold a key to it. */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Registrations } from './identity.ts'
import { RpcError, type RpcMessage } from './rpc.ts'

export interface ServerNeeds {
  find: Registrations['findRegisteredBrowserTools']
  /** The signal tells that nobody waits for it any more. */
  answer(folder: string, message: RpcMessage, signal: AbortSignal): Promise<unknown>
  logError(context: string, error: unknown): void
}

const longestBody = 1_048_576

export function createToolsServer({ find, answer, logError }: ServerNeeds) {
  let port: Promise<number> | null = null
  /** What is being done, by door and number. */
  const running = new Map<string, AbortController>()

  async function serve(request: IncomingMessage, response: ServerResponse, port: number) {
    const { headers, url = '', method } = request
    const [, bearer = ''] = /^Bearer (\S+)$/.exec(headers.authorization ?? '') ?? []
    const folder = find(url, bearer)
    // A page can name this port, but neither leave out its origin nor know a path.
    if (headers.host !== `127.0.0.1:${port}` || headers.origin !== undefined || folder === null) {
      return response.writeHead(401).end()
    }
    if (method !== 'POST') return response.writeHead(405).end()
    const message = parse(await read(request))
    if (message === undefined) {
      return say(response, 400, { id: null, error: { code: -32_700, message: 'Parse error' } })
    }
    if (!('id' in message)) {
      const { requestId } = (message.params ?? {}) as { requestId?: unknown }
      if (message.method === 'notifications/cancelled') running.get(`${url} ${requestId}`)?.abort()
      return response.writeHead(202).end()
    }
    const { id } = message
    const over = new AbortController()
    running.set(`${url} ${id}`, over)
    response.once('close', () => {
      over.abort()
      if (running.get(`${url} ${id}`) === over) running.delete(`${url} ${id}`)
    })
    try {
      say(response, 200, { id, result: await answer(folder, message, over.signal) })
    } catch (error) {
      const code = error instanceof RpcError ? error.code : -32_603
      say(response, 200, { id, error: { code, message: (error as Error).message || 'Failed' } })
    }
  }

  function listen(): Promise<number> {
    return new Promise((done, failed) => {
      const server = createServer((request, response) => {
        serve(request, response, (server.address() as AddressInfo).port).catch((error) => {
          logError('browser tools', error)
          if (!response.headersSent) response.writeHead(500)
          response.end()
        })
      })
      // A call may wait for the person.
      server.requestTimeout = 0
      server.unref()
      server.once('error', failed)
      server.listen(0, '127.0.0.1', () => done((server.address() as AddressInfo).port))
    })
  }

  return {
    /** Begins with the first one who asks. */
    browserToolsPort(): Promise<number> {
      port ??= listen().catch((error) => {
        port = null
        throw error
      })
      return port
    },
  }
}

/** Null when it is too long. */
async function read(request: IncomingMessage): Promise<string | null> {
  const parts: Buffer[] = []
  let length = 0
  for await (const part of request as AsyncIterable<Buffer>) {
    length += part.length
    if (length <= longestBody) parts.push(part)
    else parts.length = 0
  }
  return length > longestBody ? null : Buffer.concat(parts).toString('utf8')
}

function parse(text: string | null): RpcMessage | undefined {
  try {
    return text === null ? undefined : (JSON.parse(text) as RpcMessage)
  } catch {
    return undefined
  }
}

function say(response: ServerResponse, status: number, body: object) {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify({ jsonrpc: '2.0', ...body }))
}
