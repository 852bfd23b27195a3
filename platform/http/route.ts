import type { IncomingHttpHeaders } from 'node:http'
import type { Person } from '#platform/account/people.ts'

/** One thing that can be asked of the platform. */
export interface Route {
  open?: undefined
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  /** `/v1/threads/{id}/people`: a name in braces takes one segment, which reaches the handler in `params`. */
  path: string
  handle(asked: Asked): Answer | Promise<Answer>
}

/** A route that also answers who is not signed in. */
export interface OpenRoute extends Omit<Route, 'handle' | 'open'> {
  open: true
  /** It begins a sign-in: only programs of this computer's own people may, and no cloud computer. */
  isEntry?: true
  handle(asked: Omit<Asked, 'person'>): Answer | Promise<Answer>
}

export interface Asked {
  /** Who is signed in with the key that the request shows. */
  person: Person
  params: Record<string, string>
  query: URLSearchParams
  headers: IncomingHttpHeaders
  /** The members of the body, which is JSON or a form. */
  body: Record<string, unknown>
  /** Ends when the caller hangs up. */
  signal: AbortSignal
}

export interface Answer {
  status: number
  headers?: Record<string, string>
  /** Sent as JSON, or as it is when it is text or bytes. */
  body?: unknown
  /** Sends events for as long as it runs. */
  stream?(send: SendEvent): Promise<void>
  /** At the next try, with the same key, it may be another one. */
  isPassing?: true
}

/** `data` is JSON. Completes once the reader keeps up. */
export type SendEvent = (name: string, data: string) => Promise<void>

export const ok = (body: unknown = {}): Answer => ({ status: 200, body })

/** A refusal, in the form that every caller reads. */
export const problem = (status: number, code: string, more: Record<string, unknown> = {}): Answer => ({
  status,
  body: { error: { code, message: code.replaceAll('_', ' ') }, ...more },
})

/** A refusal that people read as it is. */
export const refuse = (status: number, code: string, message: string): Answer => ({
  status,
  body: { error: { code, message } },
})

export const notFound = problem(404, 'not_found')

/** The revision that a change is made to. */
export const ifMatch = ({ headers }: Pick<Asked, 'headers'>): number | undefined => {
  const revision = /^"(\d+)"$/.exec(headers['if-match'] ?? '')?.[1]
  return revision === undefined ? undefined : Number(revision)
}

export const text = (value: unknown, most = 512): string | undefined =>
  typeof value === 'string' && value.trim() !== '' && value.length <= most ? value.trim() : undefined
