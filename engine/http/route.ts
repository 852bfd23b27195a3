import type { IncomingHttpHeaders, IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'

/** One thing that can be asked of the Engine. Whoever offers it writes a list of these; the server finds the fitting one. */
export interface Route {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  /** `/v1/threads/{id}/turns`: a name in braces takes one segment, which reaches the handler in `params`. */
  path: string
  /** The host asks this all day, so it is offered a line for it. Only for a GET without parameters or stream. */
  often?: true
  /** What it throws is answered as 500; a refusal is an answer, see `problem`. */
  handle(request: RouteRequest): Answer | Promise<Answer>
}

/** A connection that goes on in a language of its own. */
export interface Upgrade {
  path: string
  /** Answers whether it takes the connection. The server has looked at no token. */
  enter(request: IncomingMessage, stream: Duplex): Promise<boolean>
}

export interface RouteRequest {
  params: Record<string, string>
  query: URLSearchParams
  headers: IncomingHttpHeaders
  /** The JSON of the body; undefined when there is none. */
  body: unknown
  /** Ends when the caller hangs up. */
  signal: AbortSignal
}

export interface Answer<Body = unknown> {
  status: number
  /** Sent as JSON. */
  body?: Body
  /** Sent as it is, instead of a body. */
  file?: { type: string; bytes: Uint8Array }
  /** Sends an event stream instead of a body, until it completes or the caller hangs up. */
  stream?(out: EventOut, signal: AbortSignal): Promise<void>
}

export interface EventOut {
  /** Completes when the reader has room for more. */
  event(name: string, json: string, id?: string): Promise<void>
  comment(): void
}

/** `body` has to be what the route has promised, with no field too many. */
export const ok = <Body>(body: NoInfer<Body>): Answer<Body> => ({ status: 200, body })

/** A refusal in the form that every caller reads. The message may be shown to the person as it is. */
export const problem = (
  status: number,
  code: string,
  message: string,
  more: Record<string, unknown> = {},
): Answer<never> => ({ status, body: { error: { code, message, ...more } } as never })

/** The members of a body that should be a record; none when it is something else. */
export const fields = (body: unknown): Record<string, unknown> =>
  typeof body === 'object' && body !== null && !Array.isArray(body) ? (body as Record<string, unknown>) : {}

/** A text member, or undefined. */
export const text = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined)

/** Whoever changes something says which revision of it they have seen. */
export const isRevision = ({ 'if-match': given }: IncomingHttpHeaders, revision: string | undefined): boolean =>
  given?.replace(/^"(.*)"$/, '$1') === revision
