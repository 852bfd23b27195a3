/** Reading an answer's body without letting whoever sends it fill our memory. */

export class ResponseTooLargeError extends Error {
  constructor() {
    super('response too large')
  }
}

/** The body as text; throws as soon as it has more than `limit` bytes. */
export async function readBodyLimited(answer: Response, limit: number) {
  const reader = answer.body?.getReader()
  if (!reader) return ''
  const text = new TextDecoder()
  let size = 0
  let all = ''
  for (;;) {
    const { done, value } = await reader.read()
    if (done) return all + text.decode()
    size += value.length
    if (size > limit) {
      await reader.cancel().catch(() => {})
      throw new ResponseTooLargeError()
    }
    all += text.decode(value, { stream: true })
  }
}

export const discard = (answer: Response) => answer.body?.cancel().catch(() => {})
