/** Answers requests over HTTP: finds the route, sees who asks, and lets a repeated change happen once. */
import { createHash, timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { Clock } from '#core/clock.ts'
import { entryHeader } from '#core/routes/platform.ts'
import { createMatcher } from '#core/routes/match.ts'
import type { Person } from '#platform/account/people.ts'
import type { Store } from '#platform/store/store.ts'
import { createRepeats } from './repeats.ts'
import { type Answer, notFound, type OpenRoute, problem, type Route, type SendEvent } from './route.ts'

export interface ServerNeeds {
  store: Store
  clock: Clock
  routes: (Route | OpenRoute)[]
  /** Whose key it is; null when it is nobody's any more. */
  personOf(key: string): Person | null
  /** What whoever begins a sign-in must show; null where anybody may. */
  entry: string | null
  /** Answers by itself what is no JSON; null when it is none of that. */
  take(request: IncomingMessage, response: ServerResponse): Promise<void> | null
  log(line: string): void
}

const largestBody = 32 * 1024 * 1024
/** Whoever reads along asks every few seconds who else is there: a new line each time would cost more than the answer. */
const keepMs = 60_000

export function createPlatformServer({ store, clock, routes, personOf, entry, take, log }: ServerNeeds) {
  const find = createMatcher(routes)
  const once = createRepeats({ store, clock })

  async function answer(request: IncomingMessage, signal: AbortSignal): Promise<Answer> {
    const { headers, method = 'GET' } = request
    const address = URL.parse(request.url ?? '/', 'http://platform')
    if (!address) return problem(400, 'invalid_address')
    const { pathname, searchParams: query } = address
    const match = find(method, pathname)
    if (!match) return notFound
    const { route, params } = match
    if (route.open && route.isEntry && entry !== null && !isSame(headers[entryHeader], entry))
      return problem(403, 'entry_required')
    const body = method === 'GET' ? {} : await readBody(request)
    if (!body) return problem(400, 'invalid_body')
    const asked = { params, query, headers, body, signal }
    const write = (act: () => Answer | Promise<Answer>) => (method === 'GET' ? act() : store.write(act))
    if (route.open) return write(() => route.handle(asked))
    const person = personOf(/^Bearer (\S+)$/i.exec(headers.authorization ?? '')?.[1] ?? '')
    if (!person) return problem(401, 'unauthorized')
    const act = () => route.handle({ ...asked, person })
    const key = method === 'GET' ? undefined : headers['idempotency-key']
    return typeof key === 'string' ? once([person.id, method, pathname, key].join(' '), act) : write(act)
  }

  return createServer({ keepAliveTimeout: keepMs }, async (request, response) => {
    const gone = new AbortController()
    response.on('close', () => {
      // Most answers are whole by then, and making up an error for nobody takes longer than many of them.
      if (!response.writableFinished) gone.abort()
    })
    try {
      // A page of some website could give this address a name of its own; then it would come with that name.
      const isOurs = request.headers.host === `${request.socket.localAddress}:${request.socket.localPort}`
      const taken = isOurs ? take(request, response) : null
      if (taken) return await taken
      await send(response, isOurs ? await answer(request, gone.signal) : problem(421, 'wrong_host'))
    } catch (error) {
      log(`${request.method} ${request.url?.split('?', 1)[0]}: ${error instanceof Error ? error.stack : error}`)
      if (!response.headersSent) await send(response, problem(500, 'internal'))
    }
    response.end()
  })
}

const digest = (text: string) => createHash('sha256').update(text).digest()
const isSame = (shown: string | string[] | undefined, entry: string) =>
  typeof shown === 'string' && timingSafeEqual(digest(shown), digest(entry))

/** Null when it is neither a JSON record nor a form, or too large. */
async function readBody(request: IncomingMessage): Promise<Record<string, unknown> | null> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size <= largestBody) chunks.push(chunk)
  }
  if (size > largestBody) return null
  const sent = Buffer.concat(chunks).toString('utf8')
  if (sent === '') return {}
  if (request.headers['content-type']?.startsWith('application/x-www-form-urlencoded')) {
    return Object.fromEntries(new URLSearchParams(sent))
  }
  try {
    const read: unknown = JSON.parse(sent)
    return typeof read === 'object' && read !== null && !Array.isArray(read) ? (read as Record<string, unknown>) : null
  } catch {
    return null
  }
}

async function send(response: ServerResponse, { status, headers, body, stream }: Answer) {
  const always = { 'cache-control': 'no-store', ...headers }
  if (stream) {
    response.writeHead(status, { ...always, 'content-type': 'text/event-stream; charset=utf-8' })
    response.flushHeaders()
    const event: SendEvent = async (name, data) => {
      if (response.write(`event: ${name}\ndata: ${data}\n\n`) || response.destroyed) return
      await new Promise<void>((done) => {
        const goOn = () => {
          response.off('drain', goOn).off('close', goOn)
          done()
        }
        response.on('drain', goOn).on('close', goOn)
      })
    }
    return stream(event)
  }
  if (typeof body === 'string' || body instanceof Uint8Array) {
    response.writeHead(status, always)
    response.write(body)
    return
  }
  response.writeHead(status, { ...always, 'content-type': 'application/json; charset=utf-8' })
  response.write(JSON.stringify(body ?? {}))
}
