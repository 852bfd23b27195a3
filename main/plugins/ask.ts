/** Requests to the Engine for a grant: with its key, within a limit of time, and over as soon as the grant is. */
import type { Clock } from '#core/clock.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import type { Grant } from './grants.ts'

/** The Engine took too long. */
export class TimeLimitError extends Error {}

export interface Question<Answer> {
  method?: string
  headers?: Record<string, string>
  body?: string
  limitMs: number
  /** Reads what it needs; the rest is never fetched. */
  read(answer: Response): Answer | Promise<Answer>
}

export type Ask = ReturnType<typeof createAsk>

export function createAsk({ fetch, clock }: { fetch: Fetch; clock: Clock }) {
  return async <Answer>(grant: Grant, url: URL, question: Question<Answer>): Promise<Answer> => {
    const { method = 'GET', headers, body, limitMs, read } = question
    const { ui, token, ended } = grant
    const call = new AbortController()
    const end = () => call.abort()
    let late = false
    const inTime = clock.after(limitMs, () => {
      late = true
      end()
    })
    const stopHearing = ended.on(end)
    try {
      const reply = await fetch(url, {
        method,
        headers: {
          accept: 'application/json',
          ...headers,
          authorization: `Bearer ${token}`,
          ...(ui && { 'if-match': ui.revision }),
        },
        body,
        redirect: 'error',
        credentials: 'omit',
        signal: call.signal,
      })
      const answer = await read(reply)
      if (!grant.holds()) throw new Error('The window, its Engine or the person has changed')
      return answer
    } catch (error) {
      throw late ? new TimeLimitError() : error
    } finally {
      inTime()
      stopHearing()
      // What wasn't read is given up.
      end()
    }
  }
}
