/*
 * Turns a list of routes into an HTTP server. A plain request goes through `answer`, which checks
 * address, token, route and body in that order and then calls `handle`; the result is sent whole
 * or as an event stream. An upgrade goes either to the `Upgrade` of that path, which has to check
 * the caller itself, or becomes a line for a route marked `often`, which ends in the same
 * `handle`. `closing` destroys the sockets of both.
 */
import { timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { addAbortSignal, type Duplex } from 'node:stream'
import { lineName } from '#core/routes/line.ts'
import { createMatcher } from '#core/routes/match.ts'
import { openEvents } from './events.ts'
import { refuseLine, serveLine } from './line.ts'
import { refusedByDisk } from './disk.ts'
import { type Answer, problem, type Route, type RouteRequest, type Upgrade } from './route.ts'

export interface ServerNeeds {
  routes: Route[]
  upgrades?: readonly Upgrade[]
  /** Who doesn't show it gets an answer to nothing but `/health`. */
  token: string
  /** Ends the lines, which the server doesn't count among its connections. */
  closing: AbortSignal
  log(line: string): void
}

/**
 * 13,631,488 bytes; a body of exactly this size is still taken.
 */
const largestBody = 13 * 1024 * 1024

export function createEngineServer({ routes, upgrades = [], token, closing, log }: ServerNeeds): Server {
  const find = createMatcher(routes)
  // Keyed by the path as written and looked up with the raw address, so a request with a query,
  // such as `?a=1`, finds nothing here and is served as an ordinary one.
  const often = new Map(routes.filter((route) => route.often).map((route) => [route.path, route]))
  const wanted = Buffer.from(`Bearer ${token}`)
  function mayAsk({ headers }: IncomingMessage) {
    const shown = Buffer.from(headers.authorization ?? '')
    // `timingSafeEqual` throws when the lengths differ, so they are compared first. A missing
    // header counts as empty text, which is shorter than `Bearer ` and fails here.
    return shown.length === wanted.length && timingSafeEqual(shown, wanted)
  }

  async function answer(request: IncomingMessage, signal: AbortSignal): Promise<Answer> {
    const asked = URL.parse(request.url ?? '/', 'http://engine')
    if (!asked) return problem(400, 'invalid_address', 'This is no address.')
    const { pathname, searchParams: query } = asked
    if (pathname !== '/health' && !mayAsk(request)) return problem(401, 'unauthorized', 'A valid token is needed.')
    const match = find(request.method ?? 'GET', pathname)
    if (!match) return problem(404, 'not_found', 'This version of Ridavuz has nothing here.')
    const read = hasBody(request) ? await readBody(request) : { body: undefined }
    if ('refusal' in read) return read.refusal
    return handle(match.route, { params: match.params, query, headers: request.headers, body: read.body, signal })
  }

  async function handle(route: Route, request: RouteRequest): Promise<Answer> {
    try {
      // The `await` matters: without it a rejected promise would leave this `try` unseen, and the
      // caller would get no 500.
      return await route.handle(request)
    } catch (error) {
      const refusal = refusedByDisk(error, 507)
      if (refusal) return refusal
      log(`${route.method} ${route.path}: ${error instanceof Error ? error.stack : String(error)}`)
      return problem(500, 'internal', 'Something went wrong in the Engine.')
    }
  }

  const oftenRoute = (request: IncomingMessage) => {
    const route = request.method === 'GET' && often.get(request.url ?? '')
    return route && mayAsk(request) ? route : null
  }

  async function upgrade(request: IncomingMessage, socket: Duplex) {
    // Aborting `closing` destroys the socket with an error, and an error that nobody listens to
    // would end the process. So this stands before the first await.
    socket.on('error', () => {})
    const other = upgrades.find(({ path }) => path === request.url?.split('?')[0])
    if (other) {
      // A rejection of `enter` counts as a no, and the socket is refused like one that asked for
      // nothing known.
      const isTaken =
        !closing.aborted && (await other.enter(request, addAbortSignal(closing, socket)).catch(() => false))
      return isTaken || refuseLine(socket)
    }
    const { headers } = request
    const route = oftenRoute(request)
    if (!route || headers.upgrade !== lineName || closing.aborted) return refuseLine(socket)
    const asked = { params: {}, query: new URLSearchParams(), headers, body: undefined, signal: closing }
    serveLine(addAbortSignal(closing, socket), () => handle(route, asked))
  }

  // The host asks every second, all day. Closing idle connections and keeping the date would each wake us once more.
  return createServer({ keepAliveTimeout: 0 }, async (request, response) => {
    response.sendDate = false
    if (oftenRoute(request)) response.setHeader(lineName, 'offered')
    const gone = new AbortController()
    // `close` follows a finished answer too. Only when `end` has not been called before it has the
    // caller hung up.
    response.on('close', () => response.writableEnded || gone.abort())
    try {
      const { status, body, file = jsonOf(body), stream } = await answer(request, gone.signal)
      if (stream) await stream(openEvents(response), gone.signal)
      else send(response, status, file)
    } catch (error) {
      // Whoever hung up in the middle needs no answer, and that is no trouble.
      if (!gone.signal.aborted) log(`An answer was cut short: ${String(error)}`)
    }
    // Ends an event stream. After `send` the answer has ended already, and this does nothing.
    response.end()
  }).on('upgrade', upgrade)
}

/**
 * The default stands in for `undefined` only: an answer without a body goes out as `{}`, one with
 * null as `null`.
 */
const jsonOf = (body: unknown = {}) => ({
  type: 'application/json; charset=utf-8',
  bytes: Buffer.from(JSON.stringify(body)),
})

function send(response: ServerResponse, status: number, { type, bytes }: NonNullable<Answer['file']>) {
  response.writeHead(status, { 'content-type': type, 'content-length': bytes.length, 'cache-control': 'no-store' })
  response.end(bytes)
}

const hasBody = ({ headers }: IncomingMessage) => 'content-length' in headers || 'transfer-encoding' in headers

async function readBody(request: IncomingMessage): Promise<{ body: unknown } | { refusal: Answer }> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    // Read to its end all the same, or the caller never comes to hear the answer.
    if (size <= largestBody) chunks.push(chunk)
  }
  if (size > largestBody) return { refusal: problem(413, 'payload_too_large', 'The request is too large.') }
  // An announced body may still be empty, and `JSON.parse` would throw on that; it counts as none.
  if (!size) return { body: undefined }
  try {
    return { body: JSON.parse(Buffer.concat(chunks).toString('utf8')) }
  } catch {
    return { refusal: problem(400, 'invalid_json', 'The request is not JSON.') }
  }
}
