/** One request over the network and its whole answer, within the limits of time and size. */
import type { Clock } from '#core/clock.ts'
import { type RequestResult, revisionIn } from '#core/records/requests.ts'
import { readBodyLimited, ResponseTooLargeError } from '#main/engine/answer.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import { neverArrived } from './network.ts'
import { RestingError } from './platformRest.ts'

export const requestLimit = 12_582_912
export const answerLimit = 33_554_432

/** Nothing has left this computer, so the page can say for sure that it was not done. */
export const notSent: RequestResult = { status: 503, body: { error: { code: 'not_connected' } } }

/** It may have been done: the answer is what is missing. */
export const noAnswer: RequestResult = { status: 503, body: null }

/** What takes longer than the usual minute, and how long it may. */
const slow: readonly [request: RegExp, ms: number][] = [
  [/^(POST \/api\/computers\/[^/]+\/start|DELETE \/api\/computers\/[^/]+)$/, 600_000],
  [/^POST \/v1\/sessions\/[^/]+\/resume-thread$/, 300_000],
  // Plugins and skills are downloaded.
  [/^POST \/v1\/(apps\/plugins|apps\/marketplaces|skills)\/([^/]+\/)?(install|update)$/, 300_000],
  // So are some connectors, when they start for the first time. Pages give them two minutes.
  [/^(POST \/v1\/apps\/mcp\/servers\/[^/]+\/reconnect|GET \/v1\/apps\/mcp\/tools)$/, 130_000],
  // A program on this very computer may listen for as long as somebody has spoken.
  [/^POST \/v1\/voice\/(transcribe|tts)$/, 130_000],
]

export const requestTimeoutFor = (method: string, path: string): number =>
  slow.find(([request]) => request.test(`${method} ${path}`))?.[1] ?? 60_000

/** The parsed text, or the text itself when it is no JSON. */
export function parseEventData(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

export interface Exchange {
  url: URL
  method: string
  headers: Record<string, string>
  body?: string
  fetch: Fetch
  /** The moment at which all must be over, the answer's body included. */
  endsAt: number
}

export interface ExchangeNeeds {
  clock: Clock
  /** A failure that nobody expects. */
  failed(error: unknown): void
}

export async function exchange(request: Exchange, { clock, failed }: ExchangeNeeds): Promise<RequestResult> {
  const { url, method, headers, body, fetch, endsAt } = request
  const late = new AbortController()
  const cancel = clock.after(endsAt - clock.elapsed(), () => late.abort(new Error('no answer in time')))
  try {
    const answer = await fetch(url, {
      method,
      headers,
      body,
      redirect: 'error',
      credentials: 'omit',
      signal: late.signal,
    })
    const text = await readBodyLimited(answer, answerLimit)
    const etag = revisionIn(answer.headers.get('etag'))
    return { status: answer.status, body: text === '' ? null : parseEventData(text), ...(etag && { etag }) }
  } catch (error) {
    if (error instanceof ResponseTooLargeError) return { status: 502, body: null }
    if (error instanceof RestingError) return notSent
    failed(error)
    return neverArrived(error) ? notSent : noAnswer
  } finally {
    cancel()
  }
}
