/** Reads one stream of server-sent events to its end, and tells it as frames for a page. */
import type { Clock } from '#core/clock.ts'
import type { StreamFrame } from '#core/records/streams.ts'
import { discard } from '#main/engine/answer.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import { parseEventData } from './exchange.ts'

/** A frame before it is known whose it is. */
export type StreamPart = Omit<StreamFrame, 'subscription'>
type ServerEvent = NonNullable<StreamFrame['frame']>

const headersWithinMs = 15_000
const silenceMs = 90_000
export const pendingLimit = 8_388_608

export interface EventStream {
  url: URL
  headers: Record<string, string>
  /** Ends it from outside; nothing is delivered after that. */
  signal: AbortSignal
  deliver(part: StreamPart): void
  /** Completes when whoever it is delivered to can take more. */
  room(): Promise<void>
  fetch: Fetch
  clock: Clock
}

/**
 * Delivers at most one 'open', any number of 'event', then one 'end' or 'error'. It never throws and never connects
 * again: the page knows from where it wants to go on.
 */
export async function readEventStream(stream: EventStream): Promise<void> {
  const { url, headers, signal, deliver, room, fetch, clock } = stream
  const request = new AbortController()
  const abort = () => request.abort()
  const tell = (part: StreamPart) => {
    if (!signal.aborted) deliver(part)
  }
  if (signal.aborted) return
  signal.addEventListener('abort', abort, { once: true })
  let calm = clock.after(headersWithinMs, abort)
  const heard = () => {
    calm()
    calm = clock.after(silenceMs, abort)
  }
  let retryable = true
  try {
    const answer = await fetch(url, { headers, redirect: 'error', credentials: 'omit', signal: request.signal })
    if (!answer.ok || !answer.body) {
      void discard(answer)
      const { status } = answer
      return tell({ kind: 'error', status, retryable: status >= 500 || status === 429 })
    }
    heard()
    tell({ kind: 'open' })
    const text = new TextDecoder()
    const read = createEventParser((event) => {
      if (event.event === 'stream.end') {
        retryable = (event.data as { retryable?: unknown } | null)?.retryable === true
      }
      tell({ kind: 'event', frame: event })
    })
    for await (const chunk of answer.body) {
      read(text.decode(chunk as Uint8Array, { stream: true }))
      // Nobody listens meanwhile, so silence means nothing.
      calm()
      await room()
      heard()
    }
  } catch {
    retryable = true
    abort()
  } finally {
    calm()
    signal.removeEventListener('abort', abort)
  }
  tell({ kind: 'end', retryable })
}

/** Takes the text as it comes, in pieces of any size, and tells each event as soon as its last line is there. */
export function createEventParser(tell: (event: ServerEvent) => void, limit = pendingLimit) {
  /** The line that has begun. */
  let pending = ''
  let endsInReturn = false
  let name = ''
  let data: string[] = []
  let dataSize = 0
  let id: string | null = null

  function readLine(line: string) {
    if (line === '') return dispatch()
    if (line.startsWith(':')) return
    const colon = line.indexOf(':')
    const field = colon < 0 ? line : line.slice(0, colon)
    const value = colon < 0 ? '' : line.slice(line[colon + 1] === ' ' ? colon + 2 : colon + 1)
    if (field === 'event') name = value
    else if (field === 'id' && !value.includes('\0')) id = value
    else if (field === 'data') {
      data.push(value)
      dataSize += value.length + 1
    }
  }

  function dispatch() {
    const event = { event: name || 'message', data: parseEventData(data.join('\n')), id }
    const isEvent = data.length > 0 || name !== ''
    name = ''
    data = []
    dataSize = 0
    id = null
    if (isEvent) tell(event)
  }

  return (text: string) => {
    if (pending.length + text.length + dataSize > limit) throw new Error('event too large')
    // A long line comes in many pieces; only one that ends a line is worth looking through.
    if (!endsInReturn && !/[\r\n]/.test(text)) {
      pending += text
      return
    }
    // A return at the very end may be the first half of a line break.
    const lines = (pending + text).split(/\r\n|\n|\r(?!$)/)
    pending = lines.pop()!
    endsInReturn = pending.endsWith('\r')
    for (const line of lines) readLine(line)
  }
}
