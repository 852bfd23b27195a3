/**
 * Keeps one conversation's line open: reads it whole, follows its events from there, and finds back after every loss.
 *
 * While anything waits here (an answer, a pause, the next event), the line can be cut, read anew or stopped. So each
 * attempt has an `isCurrent` of its own, and whatever comes back asks it before it touches anything.
 */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { Clock } from '#core/clock.ts'
import type { RequestResult } from '#core/records/requests.ts'
import type { StreamFrame, StreamSubscription } from '#core/records/streams.ts'
import type { Off } from '#core/signal.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { cleanReason, humanErrorText } from '#renderer/foundation/failure/reasons.ts'
import { latest } from '#renderer/foundation/latest.ts'
import type { ThreadConnection, ThreadStore, ThreadStream } from '#renderer/foundation/thread/types.ts'
import { isRecord } from '#core/records/open.ts'
import type { ConversationCursor } from '#renderer/foundation/wire/platform.ts'
import type { Network } from './online.ts'

export interface ConnectionNeeds {
  host: Pick<HostApi, 'request' | 'subscribe'>
  clock: Clock
  store: ThreadStore
  /** How long to wait before the n-th try in a row. */
  backoff?(attempt: number): number
  /** For what lies beyond this computer. */
  network?: Network
}

export type IsCurrent = () => boolean

/** How reading the whole conversation ended. What is blocked stays so until somebody asks for it. */
export type Hydration = 'done' | 'retry' | { blocked: string | null }

/** Where a conversation comes from. */
export interface Source {
  stream: Extract<StreamSubscription, { stream: 'engine-thread' | 'conversation' }>['stream']
  id: string
  /** The last event that the page has. */
  cursor(): ConversationCursor | null
  /** Forgets where it was. */
  begin(): void
  end?(): void
  hydrate(isCurrent: IsCurrent): Promise<Hydration>
  hear(event: unknown, isCurrent: IsCurrent): void
  /** Something that is said beside the events. Answers whether it was that. */
  notice?(name: string, data: unknown): boolean
  /** What the marker at the end of a stream says; null when it can't be read. */
  readEnd(data: unknown): { retryable: boolean; reason?: string | null } | null
  /** The line is open. False when the conversation isn't fit to be shown yet; `line.live` follows then. */
  opened?(): boolean
  /** Lets go of what waits for a word that may no longer come. */
  release?(): void
  /** Shows whatever it still keeps back. */
  show?(): void
}

/** What a source can do to its line. */
export interface Line {
  live(): void
  reload(): Promise<void>
  block(reason: string | null): void
  /** What comes next has to be read whole, because events are missing. */
  mustHydrate(): void
  /** Whether to take an event. One that doesn't follow the last makes the page read anew; if it then comes again, it stands. */
  accepts(cursor: ConversationCursor, follows: boolean): boolean
}

/** From a quarter of a second up to 15 seconds, and never all pages at the same moment. */
export function streamBackoff(attempt: number, random = Math.random): number {
  const most = Math.min(15_000, 500 * 2 ** Math.max(0, attempt - 1))
  return most / 2 + (most / 2) * random()
}

/** Null for an answer that can be read. */
export function refusalOf(answer: RequestResult): Exclude<Hydration, 'done'> | null {
  if (isDone(answer)) return null
  return [400, 401, 403, 404].includes(answer.status) ? { blocked: humanErrorText(answer.body) } : 'retry'
}

export function createConnection(needs: ConnectionNeeds, makeSource: (line: Line) => Source): ThreadStream {
  const { host, clock, store, backoff = streamBackoff, network } = needs
  const begin = latest()
  const gaps = new Set<string>()
  let running = false
  let isOpen = false
  let needsHydration = true
  let attempts = 0
  let endAttempt: Off | null = null
  let endNetwork: Off | null = null

  const source = makeSource({
    live: () => {
      if (isOpen) tell('live')
    },
    reload,
    block,
    mustHydrate() {
      needsHydration = true
    },
    accepts(cursor, follows) {
      if (follows || gaps.has(`${cursor}`)) return true
      gaps.add(`${cursor}`)
      void reload()
      return false
    },
  })

  const tell = (state: ThreadConnection['state'], reason: string | null = null) =>
    store.dispatch({ type: 'connection', state, reason })
  const isBlocked = () => store.getState().connection.state === 'blocked'

  /** Ends the attempt that is under way, and begins another one. */
  function attempt(): IsCurrent {
    const isCurrent = begin()
    endAttempt?.()
    endAttempt = null
    isOpen = false
    return isCurrent
  }

  async function connect(isCurrent: IsCurrent): Promise<void> {
    if (!isCurrent()) return
    if (needsHydration) {
      const outcome = await source.hydrate(isCurrent).catch(() => 'retry' as const)
      if (!isCurrent()) return
      if (outcome === 'retry') return reconnect()
      if (outcome !== 'done') return block(outcome.blocked)
      needsHydration = false
    }
    const { stream, id } = source
    try {
      const off = await host.subscribe({ stream, id, cursor: source.cursor() }, (frame) => {
        if (isCurrent()) hear(frame, isCurrent)
      })
      if (isCurrent()) endAttempt = off
      else off()
    } catch {
      if (isCurrent()) reconnect()
    }
  }

  function hear({ kind, frame, retryable, message }: StreamFrame, isCurrent: IsCurrent) {
    switch (kind) {
      case 'open':
        return opened()
      case 'end':
        return reconnect()
      case 'error':
        return retryable === false ? block(cleanReason(message)) : reconnect()
      case 'reconnecting':
        isOpen = false
        return tell('reconnecting')
      case 'event':
        if (frame) hearEvent(frame.event, frame.data, isCurrent)
    }
  }

  function hearEvent(name: string, data: unknown, isCurrent: IsCurrent) {
    if (name === 'stream.progress' || source.notice?.(name, data)) return
    if (name === 'stream.end' || (isRecord(data) && data.event === 'stream.end')) {
      const end = source.readEnd(data)
      return end?.retryable ? reconnect() : block(cleanReason(end?.reason))
    }
    if (!isOpen) opened()
    source.hear(data, isCurrent)
  }

  function opened() {
    attempts = 0
    isOpen = true
    if (source.opened?.() ?? true) tell('live')
  }

  function reconnect() {
    const isCurrent = attempt()
    attempts++
    // The browser says when there is a network again.
    if (network?.isOffline()) return tell('offline')
    tell('reconnecting')
    if (isCurrent()) endAttempt = clock.after(backoff(attempts), () => void connect(isCurrent))
  }

  function block(reason: string | null) {
    attempt()
    source.show?.()
    tell('blocked', reason)
  }

  function reload(): Promise<void> {
    if (running) source.show?.()
    // Whoever heard of what was shown may have stopped it.
    if (!running) return Promise.resolve()
    needsHydration = true
    const isCurrent = attempt()
    if (isBlocked()) {
      attempts = 0
      tell('reconnecting')
    }
    return connect(isCurrent)
  }

  function networkChanged(online: boolean) {
    if (online) {
      if (store.getState().connection.state !== 'offline') return
      tell('reconnecting')
      void reload()
    } else if (!isBlocked()) {
      attempt()
      source.release?.()
      tell('offline')
    }
  }

  return {
    start() {
      running = true
      needsHydration = true
      attempts = 0
      gaps.clear()
      source.begin()
      endNetwork?.()
      endNetwork = network?.subscribeOnline(networkChanged) ?? null
      tell('loading')
      return reload()
    },
    stop() {
      running = false
      attempt()
      endNetwork?.()
      endNetwork = null
      source.end?.()
    },
    reload,
    cursor: () => source.cursor(),
  }
}
