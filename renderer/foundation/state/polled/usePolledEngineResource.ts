/** For what the Engine has and tells no events of: reads it again and again, but never more often than it is worth. */
import { useEffect, useLayoutEffect, useMemo, useRef, useSyncExternalStore } from 'react'
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { type Clock, systemClock } from '#core/clock.ts'
import type { Read } from '#core/engine/line.ts'
import { type EngineLines, type LineName, lineOf } from '#core/engine/table.ts'
import type { HostState } from '#core/records/hostState.ts'
import { read } from '#core/records/open.ts'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import type { Off } from '#core/signal.ts'
import { type Asked, type More, pathTo } from '#renderer/foundation/failure/ask.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'

export interface PollOptions<Body = unknown, Data = Body> {
  /** What is made of an answer. */
  view?(body: Body): Data | null
  /** The conversation's number, or a text of all that counts: whenever it is another, the resource may be too. */
  seq?: number | string
  /** Milliseconds between readings that nothing else asks for; they rest while nobody sees the page. */
  poll?: number | null
  /** The least time from the beginning of one reading to that of the next. */
  gap?: number
  /** In place of a plain reading. */
  send?(api: HostApi, owner: string, request: RequestEnvelope, seq: number | string): Promise<RequestResult>
}

export interface Polled<Data> {
  data: Data | null
  /** That of the last answer; null until there is one. */
  status: number | null
}

/** Whose answers these are: another person, folder or Engine has others. */
export const ownerOf = ({ account, workspace, engine }: HostState): string =>
  JSON.stringify([account.person?.id ?? null, account.incarnation ?? null, workspace, engine.source, engine.commit])

const nothing: Polled<never> = { data: null, status: null }

/** `asked` of null reads nothing. */
export function usePolledEngineResource<
  Name extends Extract<LineName, `GET ${string}`>,
  Data = Read<EngineLines[Name]>,
>(
  name: Name,
  asked: Asked<Name> | null,
  { view, seq = 0, poll = null, gap = 700, send }: PollOptions<Read<EngineLines[Name]>, Data> = {},
): Polled<Data> {
  const api = useHost(({ api }) => api)
  const owner = useHost(({ state }) => ownerOf(state))
  const folder = useHost(({ state }) => state.workspace)
  const path = asked && pathTo(name, ...([asked] as More<Name>))
  const now = useRef({ view, seq })
  useLayoutEffect(() => {
    now.current = { view, seq }
  })

  const reader = useMemo(() => {
    if (path === null) return null
    const request: RequestEnvelope = { target: 'engine', method: 'GET', path, expectedWorkspace: folder }
    const ask = () => (send ? send(api, owner, request, now.current.seq) : api.request(request))
    function parse(answer: unknown) {
      const body = read(lineOf(name).answer, answer) as Read<EngineLines[Name]> | null
      const { view } = now.current
      return body && view ? view(body) : (body as Data | null)
    }
    return createPolledReader(ask, parse, { gap })
  }, [api, owner, folder, name, path, gap, send])

  useEffect(() => reader?.start(), [reader])
  useEffect(() => reader?.setPoll(poll), [reader, poll])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another one is the reason to read again
  useEffect(() => reader?.ask(), [reader, seq])
  return useSyncExternalStore(reader?.store.subscribe ?? never, () => reader?.store.getState() ?? nothing)
}

const never = () => () => {}

/** One schedule, for one resource of one owner. */
export function createPolledReader<Data>(
  read: () => Promise<RequestResult | null>,
  parse: (body: unknown) => Data | null,
  { poll = null, gap, clock = systemClock }: { poll?: number | null; gap: number; clock?: Clock },
) {
  const store = createStore<Polled<Data>>(() => nothing)
  let pace = poll
  let isRunning = false
  let isReading = false
  let isWanted = false
  let began = Number.NEGATIVE_INFINITY
  let cancelNext: Off = () => {}
  let cancelPoll: Off = () => {}

  function ask() {
    if (!isRunning) return
    cancelNext()
    cancelNext = clock.after(Math.max(0, began + gap - clock.elapsed()), () => void look())
  }

  async function look() {
    if (isReading) {
      isWanted = true
      return
    }
    isReading = true
    began = clock.elapsed()
    const answer = await read().catch(() => null)
    isReading = false
    if (!isRunning) return
    store.setState(take(answer), true)
    if (isWanted) ask()
    isWanted = false
  }

  /** What can't be read now was still true a moment ago; what isn't there was. */
  function take(answer: RequestResult | null): Polled<Data> {
    const status = answer?.status ?? 503
    if (answer && isDone(answer)) return { data: parse(answer.body), status }
    return { data: status === 404 ? null : store.getState().data, status }
  }

  function tick() {
    if (pace === null) return
    cancelPoll = clock.after(pace, () => {
      if (!document.hidden) ask()
      tick()
    })
  }

  return {
    store,
    ask,
    setPoll(next: number | null) {
      if (next === pace) return
      pace = next
      cancelPoll()
      if (isRunning) tick()
    },
    start(): Off {
      isRunning = true
      addEventListener('focus', ask)
      ask()
      tick()
      return () => {
        isRunning = false
        cancelNext()
        cancelPoll()
        removeEventListener('focus', ask)
      }
    },
  }
}
