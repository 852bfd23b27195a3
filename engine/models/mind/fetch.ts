import type { Clock } from '#core/clock.ts'
import { bounded } from '#engine/models/bounded.ts'

export type Fetch = typeof globalThis.fetch

/** No model service is there, or it says nothing any more. */
export class NoAnswer extends Error {
  override readonly name = 'NoAnswer'
}

const webPage = 'A web page came instead. The address may be wrong, or this network wants you to sign in first.'

/**
 * Asks model services. It follows nobody to another address, because the key would go along; and it hangs up when for
 * `silenceMs` not a single byte has come, whatever those bytes mean.
 */
export function createFetch({ clock, silenceMs }: { clock: Clock; silenceMs: number }): Fetch {
  return async (input, init) => {
    const quiet = new AbortController()
    const signal = init?.signal ? AbortSignal.any([init.signal, quiet.signal]) : quiet.signal
    let heardAt = clock.elapsed()
    let cancel = () => {}
    const watch = () => {
      const left = heardAt + silenceMs - clock.elapsed()
      if (left <= 0) quiet.abort(new NoAnswer(`Nothing was heard for ${Math.ceil(silenceMs / 1000)} seconds.`))
      else cancel = clock.after(left, watch)
    }
    watch()
    try {
      const answer = await fetch(input, { ...init, signal, redirect: 'error' })
      heardAt = clock.elapsed()
      if (answer.ok && answer.headers.get('content-type')?.startsWith('text/html')) {
        await answer.body?.cancel()
        throw new NoAnswer(webPage)
      }
      const reader = bounded(answer)?.getReader()
      if (!reader) {
        cancel()
        return answer
      }
      const body = new ReadableStream<Uint8Array>({
        async pull(out) {
          try {
            const { done, value } = await reader.read()
            heardAt = clock.elapsed()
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
