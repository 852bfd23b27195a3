/*
 * Talks to a running Engine over HTTP. `ask` makes one request and gives back status and parsed
 * body, so a refusal is an answer and not an exception, while `events` reads a stream that stays
 * open. `run` joins the two: it notes the latest sequence number, sends the prompt and collects
 * what comes after that number.
 */
import type { EngineEvent, ThreadSnapshot, TurnRecord } from '#engine/records.ts'

export interface Reply<Body = Record<string, unknown>> {
  status: number
  body: Body
}

export type EngineClient = ReturnType<typeof createClient>

/** Asks an Engine as the host does. */
export function createClient(url: string, token: string) {
  async function ask<Body = Record<string, unknown>>(
    method: string,
    path: string,
    body?: unknown,
    headers: Record<string, string> = {},
  ): Promise<Reply<Body>> {
    const answer = await fetch(url + path, {
      method,
      headers: { authorization: `Bearer ${token}`, ...headers },
      ...(body === undefined ? {} : { body: JSON.stringify(body) }),
    })
    return { status: answer.status, body: (await answer.json()) as Body }
  }

  const createThread = async (settings: Record<string, unknown> = {}) =>
    (await ask<{ thread: { id: string } }>('POST', '/v1/threads', settings)).body.thread.id

  const snapshot = async (thread: string) => (await ask<ThreadSnapshot>('GET', `/v1/threads/${thread}`)).body

  // Without a key, JSON.stringify leaves `operation_key` out of the body altogether.
  const send = (thread: string, prompt: string, key?: string) =>
    ask<{ turn: TurnRecord }>('POST', `/v1/threads/${thread}/turns`, { prompt, operation_key: key })

  /** The events after `since`, until `until` says so or the Engine ends the stream. */
  async function* events(thread: string, since?: number, signal?: AbortSignal): AsyncGenerator<EngineEvent> {
    const query = since === undefined ? '' : `?since_seq=${since}`
    const answer = await fetch(`${url}/v1/threads/${thread}/events${query}`, {
      headers: { authorization: `Bearer ${token}` },
      ...(signal ? { signal } : {}),
    })
    if (!answer.ok || !answer.body) throw new Error(`The stream was refused with ${answer.status}.`)
    let pending = ''
    for await (const piece of answer.body.pipeThrough(new TextDecoderStream())) {
      pending += piece
      // A piece can hold several events or end in the middle of one. Of "data: 1\n\ndata: 2" the
      // first is yielded, and "data: 2" stays in `pending` until its blank line arrives.
      for (let end = pending.indexOf('\n\n'); end >= 0; end = pending.indexOf('\n\n')) {
        const data = /^data: (.*)$/m.exec(pending.slice(0, end))
        pending = pending.slice(end + 2)
        if (data?.[1]) yield JSON.parse(data[1])
      }
    }
  }

  /** All events after `since` up to the first for which `last` holds. */
  async function eventsUntil(thread: string, last: (event: EngineEvent) => boolean, since?: number) {
    // If the stream ends first, the list comes back without the awaited event and nothing is
    // thrown.
    const heard: EngineEvent[] = []
    const enough = new AbortController()
    for await (const event of events(thread, since, enough.signal)) {
      heard.push(event)
      if (last(event)) break
    }
    enough.abort()
    return heard
  }

  /** Sends it and waits for the end of the turn, or for an event of that name. */
  async function run(thread: string, prompt: string, until = 'turn.completed') {
    // Read before sending: a number taken afterwards could already lie past the end of a quick
    // turn, and the wait would miss it.
    const { latest_seq } = await snapshot(thread)
    await send(thread, prompt)
    return eventsUntil(thread, (event) => event.event === until, latest_seq)
  }

  return { url, ask, createThread, snapshot, send, events, eventsUntil, run }
}

export const isEnd = (event: EngineEvent) => event.event === 'turn.completed'
