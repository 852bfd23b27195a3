/** What a model service says, up to an end: one that never stops would fill the memory. */

export class Endless extends Error {
  override readonly name = 'Endless'
  constructor() {
    super('The model’s service has written far too much.')
  }
}

const mostOfAnswer = 64 * 1024 * 1024
/** It is kept until its end comes. */
const mostOfLine = 8 * 1024 * 1024
/** Nobody reads more of a reason. The rest is left out. */
const mostOfError = 64 * 1024

export function bounded(answer: Response): ReadableStream<Uint8Array> | null {
  const isSound = answer.headers.get('content-type')?.startsWith('audio/')
  let all = 0
  let line = 0
  const bound = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, out) {
      all += chunk.length
      if (!answer.ok && all >= mostOfError) {
        out.enqueue(chunk.subarray(0, chunk.length - (all - mostOfError)))
        return out.terminate()
      }
      const end = chunk.lastIndexOf(10)
      line = end < 0 ? line + chunk.length : chunk.length - end - 1
      if (all > mostOfAnswer || (line > mostOfLine && !isSound)) throw new Endless()
      out.enqueue(chunk)
    },
  })
  return answer.body?.pipeThrough(bound) ?? null
}
