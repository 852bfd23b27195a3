/**
 * The wire to the browser: JSON messages over two pipes, each ended by a zero byte. One connection carries the browser
 * itself (the root session) and every target attached to it, each as a session of its own.
 */
import type { Readable, Writable } from 'node:stream'
import type { Protocol } from 'devtools-protocol'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import { createSignal, type Listen, type Off } from '#core/signal.ts'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

export interface Session {
  /** Unset for the browser itself. */
  readonly id: string | undefined
  readonly target: Protocol.Target.TargetInfo | null
  readonly ended: boolean
  /** Rejects when the browser refuses, or when the target goes before it has answered. */
  send<Name extends keyof Commands>(
    name: Name,
    ...params: Commands[Name]['paramsType']
  ): Promise<Commands[Name]['returnType']>
  /** Sends where no answer is waited for and a refusal means nothing. */
  tell<Name extends keyof Commands>(name: Name, ...params: Commands[Name]['paramsType']): void
  on<Name extends keyof Events>(name: Name, hear: (event: Events[Name][0]) => void): Off
  /** Every event, for who passes them on. */
  readonly onEvent: Listen<[name: string, event: unknown]>
  /** A target below this one was attached, and is held until it is told to run. */
  readonly onAttached: Listen<[session: Session]>
  readonly onEnded: Listen
}

export interface Connection {
  readonly root: Session
  readonly closed: boolean
  readonly onClosed: Listen
}

interface Message {
  id?: number
  sessionId?: string
  method?: string
  params?: unknown
  result?: unknown
  error?: { message: string }
}

interface Waiting {
  session: string | undefined
  name: string
  done(result: unknown): void
  failed(error: Error): void
}

interface Held {
  session: Session
  hear(name: string, event: unknown): void
  attached(session: Session): void
  end(): void
}

export function connect(to: Writable, from: Readable, log: (line: string) => void): Connection {
  const waiting = new Map<number, Waiting>()
  const sessions = new Map<string, Held>()
  const closing = createSignal()
  let sent = 0
  let closed = false

  function send(session: string | undefined, name: string, params: unknown) {
    return new Promise<unknown>((done, failed) => {
      if (closed || (session !== undefined && !sessions.has(session))) {
        failed(new Error(`${name}: the target is gone`))
        return
      }
      const id = ++sent
      waiting.set(id, { session, name, done, failed })
      to.write(`${JSON.stringify({ id, method: name, params, sessionId: session })}\0`)
    })
  }

  function createSession(id: string | undefined, target: Protocol.Target.TargetInfo | null): Held {
    const hearers = new Map<string, Set<(event: unknown) => void>>()
    const events = createSignal<[string, unknown]>()
    const attached = createSignal<[Session]>()
    const ending = createSignal()
    let ended = false
    const session: Session = {
      id,
      target,
      get ended() {
        return ended
      },
      send: (name, ...params) => send(id, name, params[0]) as never,
      tell: (name, ...params) => void send(id, name, params[0]).catch(() => {}),
      on(name, hear) {
        const list = hearers.get(name) ?? new Set()
        hearers.set(name, list.add(hear as (event: unknown) => void))
        return () => void list.delete(hear as (event: unknown) => void)
      },
      onEvent: events.on,
      onAttached: attached.on,
      onEnded: ending.on,
    }
    return {
      session,
      hear(name, event) {
        for (const hear of hearers.get(name) ?? []) hear(event)
        events.tell(name, event)
      },
      attached: attached.tell,
      end() {
        if (ended) return
        ended = true
        ending.tell()
      },
    }
  }

  const root = createSession(undefined, null)

  function drop(id: string) {
    const held = sessions.get(id)
    sessions.delete(id)
    for (const [number, { session, name, failed }] of waiting) {
      if (session !== id) continue
      waiting.delete(number)
      failed(new Error(`${name}: the target is gone`))
    }
    held?.end()
  }

  function receive(message: Message) {
    if (message.id !== undefined) {
      const wait = waiting.get(message.id)
      waiting.delete(message.id)
      if (message.error) wait?.failed(new Error(`${wait.name}: ${message.error.message}`))
      else wait?.done(message.result)
      return
    }
    const held = message.sessionId === undefined ? root : sessions.get(message.sessionId)
    if (!held || !message.method) return
    if (message.method === 'Target.attachedToTarget') {
      const { sessionId, targetInfo } = message.params as Protocol.Target.AttachedToTargetEvent
      const below = createSession(sessionId, targetInfo)
      sessions.set(sessionId, below)
      held.attached(below.session)
    } else if (message.method === 'Target.detachedFromTarget') {
      drop((message.params as Protocol.Target.DetachedFromTargetEvent).sessionId)
    }
    held.hear(message.method, message.params)
  }

  readMessages(from, (text) => {
    try {
      receive(JSON.parse(text) as Message)
    } catch (error) {
      // One listener's fault must not stop the wire for all others.
      log(`desktop: a message of the browser failed: ${error instanceof Error ? error.stack : error}`)
    }
  })

  function close() {
    if (closed) return
    closed = true
    // First, so that those below can tell their own end from that of the browser.
    root.end()
    for (const id of [...sessions.keys()]) drop(id)
    for (const { name, failed } of waiting.values()) failed(new Error(`${name}: the browser is gone`))
    waiting.clear()
    closing.tell()
  }
  from.on('close', close)
  from.on('error', close)
  // Writing to a browser that just died fails; the reading side tells everybody.
  to.on('error', () => {})

  return {
    root: root.session,
    get closed() {
      return closed
    },
    onClosed: closing.on,
  }
}

/** Cuts a stream into the texts between zero bytes. */
function readMessages(from: Readable, hear: (text: string) => void) {
  let parts: Buffer[] = []
  from.on('data', (data: Buffer) => {
    let start = 0
    for (let end = data.indexOf(0); end !== -1; end = data.indexOf(0, start)) {
      parts.push(data.subarray(start, end))
      const text = parts.length === 1 ? parts[0]!.toString('utf8') : Buffer.concat(parts).toString('utf8')
      parts = []
      start = end + 1
      hear(text)
    }
    if (start < data.length) parts.push(data.subarray(start))
  })
}
