/** An Engine with one plugin that has an interface. It answers whoever has its key and knows the present revision. */
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { EngineSupervisor } from '#main/engine/engine.ts'
import type { EngineConnection } from '#main/engine/view.ts'

export interface Asked {
  method: string
  url: string
  headers: IncomingHttpHeaders
  body: string
}

/**
 * Left-out fields mean status 200, no extra headers and an empty body.
 */
export interface Reply {
  status?: number
  headers?: Record<string, string>
  body?: string | Uint8Array<ArrayBuffer>
}

export type PluginEngine = Awaited<ReturnType<typeof startPluginEngine>>

export const plugin = `user/${'0a'.repeat(6)}/board`
const place = `/v1/apps/plugins/${encodeURIComponent(plugin)}`

export async function startPluginEngine() {
  const server = createServer(async (request, response) => {
    const { method = '', url = '', headers } = request
    let body = ''
    for await (const part of request) body += part
    // Noted before the answer is worked out, so refused requests appear in `asked` too.
    engine.asked.push({ method, url, headers, body })
    const { status = 200, headers: more, body: text } = await answer(url, headers)
    response.writeHead(status, more).end(text)
  })
  // Port 0 lets the system pick a free one, which `address()` knows only once the server listens.
  await new Promise<void>((done) => void server.listen(0, '127.0.0.1', done))
  const endpoint = new URL(`http://127.0.0.1:${(server.address() as AddressInfo).port}`)
  const base = `${endpoint.origin}${place}/ui/`

  async function answer(url: string, headers: IncomingHttpHeaders): Promise<Reply> {
    // Cuts off the plugin's own path and the query: `…/ui?slot=a` becomes `/ui`.
    const path = url.slice(place.length).split('?', 1)[0]!
    if (headers.authorization !== `Bearer ${engine.token}`) return { status: 401 }
    // `/ui` needs no `if-match`, because its answer is where a caller first learns the revision.
    if (path !== '/ui' && headers['if-match'] !== engine.revision) return { status: 412 }
    const reply = engine.files[path]
    // A function is called for each request, so a test can delay or vary its reply. An unknown
    // path gives a bare 404, which `createPrepare` reads as `no_route`.
    return (typeof reply === 'function' ? reply() : reply) ?? { status: 404 }
  }

  // Token, revision and files are read from here at each request, so a test can change them while
  // the server runs.
  const engine = {
    /** Everything that reached it, in order. */
    asked: [] as Asked[],
    token: 'token-1',
    revision: '"r1"',
    base,
    /** What it has, by the path after the plugin's own. */
    files: {} as Record<string, Reply | (() => Promise<Reply>)>,
    /** What it says of the interface in a slot. */
    describe: (slot: string, more: object = {}): Reply => ({
      body: JSON.stringify({ slot, base, entry: 'entry.js', revision: engine.revision, ...more }),
    }),
    supervisor: { connection: (): EngineConnection => ({ endpoint, token: engine.token }) } as EngineSupervisor,
    stop: () =>
      new Promise((done) => {
        // `close` calls back only when no connection is left, so connections still open are cut
        // right after it.
        server.close(done)
        server.closeAllConnections()
      }),
  }
  return engine
}
