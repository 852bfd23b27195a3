/** One question to a service and its whole answer, within a limit of time and size. */
import type { Clock } from '#core/clock.ts'
import { discard, readBodyLimited } from '#main/engine/answer.ts'
import type { Fetch } from '#main/engine/handshake.ts'

export interface Question {
  method?: string
  headers?: Record<string, string>
  body?: object
  limitMs: number
  /** Ends it from outside. */
  signal?: AbortSignal
}

export interface Reply {
  status: number
  ok: boolean
  /** The answer as JSON; undefined when it is none, or when nobody wanted to read it. */
  body: unknown
}

const answerLimit = 262_144

export type Ask = (url: URL, question: Question) => Promise<Reply>

/** `readsRefusals`: also reads what comes with a status that says no. Rejects when there is no answer. */
export const createAsk =
  (fetch: Fetch, clock: Clock, { readsRefusals = false } = {}): Ask =>
  async (url, { method = 'GET', headers, body, limitMs, signal }) => {
    const ended = new AbortController()
    const end = () => ended.abort()
    const inTime = clock.after(limitMs, end)
    signal?.addEventListener('abort', end)
    try {
      signal?.throwIfAborted()
      const answer = await fetch(url, {
        method,
        headers: { accept: 'application/json', ...(body && { 'content-type': 'application/json' }), ...headers },
        ...(body && { body: JSON.stringify(body) }),
        credentials: 'omit',
        redirect: 'error',
        signal: ended.signal,
      })
      const { status, ok } = answer
      if (ok || readsRefusals) return { status, ok, body: parse(await readBodyLimited(answer, answerLimit)) }
      void discard(answer)
      return { status, ok, body: undefined }
    } finally {
      signal?.removeEventListener('abort', end)
      inTime()
    }
  }

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
