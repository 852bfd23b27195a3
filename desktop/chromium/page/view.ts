/** The page's end of the foreign page beside it: its pictures are fetched one by one, what the person does is told. */
import type { ViewApi, ViewSight } from '#core/bridge/viewApi.ts'

type Tell = (what: string, ...values: unknown[]) => void

/** After an answer that didn't come, so that a fault doesn't ask without end. */
const restMs = 500

export function createView(tell: Tell): ViewApi {
  const load = window.fetch.bind(window)
  // Later documents go on where this one ends.
  let streams = Date.now()

  return {
    open(listener) {
      const stream = ++streams
      const ended = new AbortController()
      void follow(stream, listener, ended.signal)
      return {
        send: (input) => {
          if (!ended.signal.aborted) tell('view', 'input', stream, input)
        },
        close() {
          if (ended.signal.aborted) return
          ended.abort()
          tell('view', 'close', stream)
        },
      }
    },
  }

  /** The host answers as soon as there is something newer than what was last seen. */
  async function follow(stream: number, listener: (sight: ViewSight) => void, signal: AbortSignal) {
    let seen = '0'
    let cursor = ''
    while (!signal.aborted) {
      try {
        const answer = await load(`/_view/${stream}?after=${seen}`, { signal })
        if (!answer.ok) throw new Error(`No picture (${answer.status}).`)
        seen = answer.headers.get('x-sight') ?? seen
        const width = Number(answer.headers.get('x-width'))
        const height = Number(answer.headers.get('x-height'))
        const data = new Uint8Array(await answer.arrayBuffer())
        if (signal.aborted) return
        const next = answer.headers.get('x-cursor') ?? ''
        if (next !== cursor) {
          cursor = next
          await listener({ kind: 'cursor', cursor })
        }
        if (data.length > 0) await listener({ kind: 'picture', data, width, height })
        else if (answer.headers.has('x-empty')) await listener({ kind: 'empty' })
      } catch (error) {
        if (signal.aborted) return
        if (!(error instanceof TypeError) && !String(error).includes('No picture')) reportError(error)
        await new Promise((done) => setTimeout(done, restMs))
      }
    }
  }
}
