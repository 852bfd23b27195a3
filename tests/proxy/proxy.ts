/**
 * A bad line to an Engine. It loses questions before they arrive and answers after they were carried out, and cuts event
 * streams, in which it also leaves out and repeats events. It keeps to conversations: that there is an Engine stays sure.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'

/** How often each happens: to a question, or to an event. */
const chances = { 'lost question': 0.08, 'lost answer': 0.15, cut: 0.01, 'skipped event': 0.02, 'repeated event': 0.02 }
type Fault = keyof typeof chances

/** Of an answer. Whoever waits for a swallowed one waits for ever. */
type Fate = 'passes' | 'swallowed' | 'cut'

/** Even a quiet stream doesn't last. */
const longestStream = 1500

/** Callers show it the token of the Engine, or of the platform: it serves there as well. */
export async function startProxy(engine: string, random = Math.random) {
  const faults = Object.fromEntries(Object.keys(chances).map((fault) => [fault, 0])) as Record<Fault, number>
  const streams = new Set<ServerResponse>()
  let isCalm = false
  let fateOf = (_request: string): Fate | Promise<Fate> => 'passes'

  const happens = (fault: Fault) => {
    if (isCalm || random() >= chances[fault]) return false
    faults[fault]++
    return true
  }

  async function forward(request: IncomingMessage, response: ServerResponse) {
    const { method = 'GET', url = '/', headers } = request
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk as Buffer)
    const isOfThreads = /^\/v1\/(threads|approvals|user-input)\//.test(url)
    if (isOfThreads && happens('lost question')) return response.destroy()

    const gone = new AbortController()
    response.on('close', () => gone.abort())
    const { host: _, connection: __, 'content-length': ___, ...passed } = headers as Record<string, string>
    const answer = await fetch(new URL(url, engine), {
      method,
      headers: passed,
      ...(chunks.length && { body: Buffer.concat(chunks) }),
      signal: gone.signal,
      redirect: 'manual',
    })
    const type = answer.headers.get('content-type') ?? ''
    if (type.startsWith('text/event-stream')) return tell(answer, response)
    const body = await answer.text()
    const fate = await fateOf(`${method} ${url}`)
    if (fate === 'swallowed') return
    if (fate === 'cut' || (isOfThreads && happens('lost answer'))) return response.destroy()
    const location = answer.headers.get('location')
    response.writeHead(answer.status, { 'content-type': type, ...(location && { location }) })
    response.end(url === '/v1/runtime/info' ? withOwnPort(body) : body.replaceAll(new URL(engine).origin, ownAddress()))
  }

  /** The host makes sure that an Engine listens where it was found. */
  const withOwnPort = (body: string) => JSON.stringify({ ...JSON.parse(body), port: address().port })

  async function tell(answer: Response, response: ServerResponse) {
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    response.flushHeaders()
    streams.add(response)
    const end = setTimeout(() => !isCalm && response.destroy(), 100 + random() * longestStream)
    let rest = ''
    let last = ''
    for await (const part of answer.body!.pipeThrough(new TextDecoderStream())) {
      const events = (rest + part).split('\n\n')
      rest = events.pop()!
      for (const event of events) {
        if (happens('cut')) return response.destroy()
        if (happens('skipped event')) continue
        if (last && happens('repeated event')) response.write(`${last}\n\n`)
        response.write(`${event}\n\n`)
        last = event
      }
    }
    clearTimeout(end)
    response.end()
  }

  const server = createServer((request, response) => {
    response.on('close', () => streams.delete(response))
    forward(request, response).catch(() => response.destroy())
  })
  const address = () => server.address() as AddressInfo
  const ownAddress = () => `http://127.0.0.1:${address().port}`
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))
  return {
    url: ownAddress(),
    faults,
    /** From now on it is a good line. Streams begin anew, so what was left out is asked for. */
    calm() {
      isCalm = true
      for (const stream of streams) stream.destroy()
    },
    /**
     * From now on this says, at once or later, what becomes of the answer to each request ("POST /v1/threads"). All are
     * carried out.
     */
    decide(fate: typeof fateOf) {
      fateOf = fate
    },
    async stop() {
      server.closeAllConnections()
      server.close()
      await wait(0)
    },
  }
}
