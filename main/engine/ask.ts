/** One question to a service and its whole answer, within a limit of time and size. */
import type { Clock } from '#core/clock.ts'
import type { Send } from './send.ts'

export interface Question {
  method?: string
  headers?: Record<string, string>
  body?: object | undefined
  limitMs: number
  /** A longer answer is a failure. With 0 the status is enough, and nothing is read. */
  mostBytes?: number
  /** Ends it from outside. */
  signal?: AbortSignal | undefined
}

export interface Reply {
  status: number
  ok: boolean
  /** The answer as JSON; undefined when it is none, or when nobody wanted to read it. */
  body: unknown
}

export type Ask = (url: URL, question: Question) => Promise<Reply>

const isOk = (status: number) => status >= 200 && status < 300

/** `readsRefusals`: also reads what comes with a status that says no. Rejects when there is no answer. */
export const createAsk =
  (send: Send, clock: Clock, { readsRefusals = false } = {}): Ask =>
  async (url, { method = 'GET', headers, body, limitMs, mostBytes = 262_144, signal }) => {
    signal?.throwIfAborted()
    const { answer, giveUp } = send({
      url,
      method,
      headers: { accept: 'application/json', ...(body && { 'content-type': 'application/json' }), ...headers },
      body: body && JSON.stringify(body),
      mostBytes: (status) => (isOk(status) || readsRefusals ? mostBytes : 0),
    })
    const inTime = clock.after(limitMs, () => giveUp(new Error(`no answer within ${limitMs} ms`)))
    const stop = () => giveUp(new Error('stopped'))
    signal?.addEventListener('abort', stop)
    try {
      const { status, text } = await answer
      return { status, ok: isOk(status), body: parse(text) }
    } finally {
      signal?.removeEventListener('abort', stop)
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
