/** A server that the host takes for an Engine. What it answers and tells is written by who measures. */
import { randomBytes } from 'node:crypto'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { version } from '#core/version.ts'
import { until } from '#tests/helpers/processes.ts'

export type StandIn = Awaited<ReturnType<typeof startStandIn>>

/**
 * `answer` gets each path except the runtime's info and the event streams, and what it returns is
 * sent as JSON.
 */
export async function startStandIn(answer: (path: string) => unknown = () => []) {
  const token = randomBytes(32).toString('base64url')
  // One stream for each thread: who follows a thread again takes the place of the former follower.
  // Counting goes on from the `since_seq` of the request, or from 0 without one.
  const streams = new Map<string, { response: ServerResponse; seq: number }>()

  const server = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://127.0.0.1')
    const followed = /^\/v1\/threads\/([^/]+)\/events$/.exec(pathname)?.[1]
    if (followed) {
      // Node would keep the headers until the first write, and the page wouldn't know that its
      // stream is open.
      response.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders()
      return void streams.set(followed, { response, seq: Number(searchParams.get('since_seq')) })
    }
    const body = pathname === '/v1/runtime/info' ? info() : answer(pathname)
    response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(body))
  })
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))
  const { port } = server.address() as AddressInfo
  // A function, because the port is known only once the server listens.
  const info = () => ({
    service: 'ridavuz-runtime-api',
    runtime_api_version: '1.0',
    ridavuz_version: version,
    auth_required: true,
    bind_host: '127.0.0.1',
    port,
    capabilities: { threads: true, turns: true, event_replay: true, turn_operation_idempotency: true },
  })

  return {
    environment: { RIDAVUZ_ENGINE_URL: `http://127.0.0.1:${port}`, RIDAVUZ_ENGINE_TOKEN: token },
    /** Waits until a page follows the thread, and answers the way to tell it of events. */
    async follower(thread_id: string) {
      const stream = await until('a page follows the thread', () => streams.get(thread_id))
      return (event: string, payload: object, more: object = {}) => {
        // `previous_seq` is read before `seq` is raised: after event 4 the next one carries 4 and
        // 5. `more` comes last, so it can replace any of these fields.
        const envelope = { previous_seq: stream.seq, seq: ++stream.seq, event, thread_id, payload, ...more }
        stream.response.write(`event: ${event}\ndata: ${JSON.stringify(envelope)}\n\n`)
      }
    },
    end() {
      // Event streams stay open by themselves, and `close()` would wait for them.
      server.closeAllConnections()
      server.close()
    },
  }
}
