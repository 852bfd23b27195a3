/**
 * The way between a page and its Engine in its first form: plain requests, and one stream a conversation.
 */
import type { Off } from '#core/signal.ts'
import type { Caller, Shell } from '#desktop/shell.ts'

export interface EngineView {
  state: string
  message: string | null
  folder: string | null
}

interface Target {
  endpoint: string
  token: string
}

export function openFirstRoad(shell: Shell, engine: { view(): EngineView; target(): Target | null }) {
  const streams = new Map<string, AbortController>()
  let made = 0

  async function request(_: Caller, envelope: unknown) {
    const { method, path, body } = envelope as { method: string; path: string; body?: unknown }
    const target = engine.target()
    if (!target) return { status: 503, body: { error: { code: 'not_connected', message: 'The Engine is not ready.' } } }
    if (!path.startsWith('/v1/')) throw new Error('Refused')
    const answer = await fetch(new URL(path, target.endpoint), {
      method,
      redirect: 'error',
      headers: { authorization: `Bearer ${target.token}`, 'content-type': 'application/json' },
      body: body === undefined ? undefined : JSON.stringify(body),
    })
    return { status: answer.status, body: await answer.json().catch(() => null) }
  }

  function subscribe({ page }: Caller, given: unknown) {
    const { threadId, since } = given as { threadId: string; since: number }
    const target = engine.target()
    if (!target) throw new Error('The Engine is not ready.')
    const id = `stream-${++made}`
    const ended = new AbortController()
    streams.set(id, ended)
    page.onClosed(() => ended.abort())
    void follow(
      new URL(`/v1/threads/${encodeURIComponent(threadId)}/events?since_seq=${since}`, target.endpoint),
      target,
      {
        signal: ended.signal,
        hear: (frame) => page.push('vl:frame', { id, frame }),
      },
    ).finally(() => streams.delete(id))
    return id
  }

  const offs: Off[] = [
    shell.bridge.handle('vl:state', () => ({ engine: engine.view() })),
    shell.bridge.handle('vl:request', request),
    shell.bridge.handle('vl:subscribe', subscribe),
    shell.bridge.listen('vl:unsubscribe', (_, id) => streams.get(id as string)?.abort()),
  ]
  return {
    tell: () => {
      for (const window of shell.windows.all()) window.page.push('vl:state-changed', { engine: engine.view() })
    },
    close: () => {
      for (const off of offs) off()
      for (const stream of streams.values()) stream.abort()
    },
  }
}

async function follow(url: URL, target: Target, { signal, hear }: { signal: AbortSignal; hear(frame: unknown): void }) {
  try {
    const answer = await fetch(url, {
      signal,
      headers: { authorization: `Bearer ${target.token}`, accept: 'text/event-stream' },
    })
    let rest = ''
    const text = new TextDecoder()
    for await (const chunk of answer.body ?? []) {
      const lines = (rest + text.decode(chunk as Uint8Array, { stream: true })).split('\n')
      rest = lines.pop() ?? ''
      for (const line of lines) if (line.startsWith('data:')) hear(JSON.parse(line.slice(5)))
    }
  } catch {
    // The page keeps what it has; the next message opens a new stream.
  }
}
