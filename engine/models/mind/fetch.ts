import type { Clock } from '#core/clock.ts'

export type Fetch = typeof globalThis.fetch

/** Nothing came for too long, not even a sign of life. */
export class Silence extends Error {
  constructor(ms: number) {
    super(`Nothing was heard for ${Math.ceil(ms / 1000)} seconds.`)
    this.name = 'Silence'
  }
}

/**
 * Asks model services. It follows nobody to another address, because the key would go along; and it hangs up when for
 * `silenceMs` not a single byte has come, whatever those bytes mean.
 */
export function createFetch({ clock, silenceMs }: { clock: Clock; silenceMs: number }): Fetch {
  return async (input, init) => {
    const quiet = new AbortController()
    const signal = init?.signal ? AbortSignal.any([init.signal, quiet.signal]) : quiet.signal
    let heardAt = clock.now()
    let cancel = () => {}
    const watch = () => {
      const left = heardAt + silenceMs - clock.now()
      if (left <= 0) quiet.abort(new Silence(silenceMs))
      else cancel = clock.after(left, watch)
    }
    watch()
    try {
      const answer = await fetch(input, { ...init, signal, redirect: 'error' })
      heardAt = clock.now()
      const reader = answer.body?.getReader()
      if (!reader) {
        cancel()
        return answer
      }
      const body = new ReadableStream<Uint8Array>({
        async pull(out) {
          try {
            const { done, value } = await reader.read()
            heardAt = clock.now()
            if (!done) return out.enqueue(value)
            cancel()
            out.close()
          } catch (error) {
            cancel()
            throw error
          }
        },
        cancel(reason) {
          cancel()
          return reader.cancel(reason)
        },
      })
      return new Response(body, { status: answer.status, headers: answer.headers })
    } catch (error) {
      cancel()
      throw error
    }
  }
}
