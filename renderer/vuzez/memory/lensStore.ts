/** What is remembered, once for the whole page: read by whoever shows it, and followed for as long as somebody does. */
import { useEffect, useMemo } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { type Clock, systemClock } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'
import { followConfig } from '#renderer/foundation/engine/configChanged.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { ownerOf } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { type MemoryFact, type MemoryLens, readMemoryChanges, readMemoryFacts, readMemoryLens } from './lens.ts'

export interface MemoryLensState {
  /** Null until it was read for the first time. */
  lens: MemoryLens | null
  /** What conversations tell of and the lens doesn't: another folder's, or null where it is forgotten. */
  others: ReadonlyMap<string, MemoryFact | null>
  loading: boolean
}

/** Another person, folder or Engine remembers other things. */
interface Source {
  host: EngineHost
  owner: string
}

const pollMs = 3000
const unread: MemoryLensState = { lens: null, others: new Map(), loading: false }

export function createMemoryLens(clock: Clock) {
  const store = createStore<MemoryLensState>(() => unread)
  let source: Source | null = null
  /** The last change that was heard of. */
  let cursor: number | null = null
  let reading: Promise<void> | null = null
  let readAt = Number.NEGATIVE_INFINITY
  /** The facts that conversations tell of just now. */
  const told = new Set<{ id: string }>()
  let users = 0
  let stop: Off = () => {}

  async function read(from: Source) {
    store.setState({ loading: true })
    const began = clock.now()
    const seen = cursor === null ? await readMemoryChanges(from.host, 0) : null
    if (source !== from) return
    if (seen) cursor = seen.next
    const lens = await readMemoryLens(from.host)
    if (source !== from) return
    const others = lens.state === 'ready' ? await readOthers(from.host, lens.facts) : new Map()
    if (source !== from) return
    readAt = began
    store.setState((before) => ({ lens: { facts: before.lens?.facts, ...lens }, others, loading: false }))
  }

  async function readOthers(host: EngineHost, facts: readonly MemoryFact[]) {
    const ids = [...new Set([...told].map(({ id }) => id))].filter((id) => !facts.some((fact) => fact.id === id))
    const found = await readMemoryFacts(host, ids)
    return new Map<string, MemoryFact | null>(
      found && [...ids.map((id) => [id, null] as const), ...found.map((fact) => [fact.id, fact] as const)],
    )
  }

  function reload(): Promise<void> {
    if (!source) return Promise.resolve()
    if (reading) return reading
    const own = read(source).finally(() => {
      if (reading === own) reading = null
    })
    return (reading = own)
  }

  async function look() {
    const from = source
    if (!from || reading || document.hidden) return
    if (store.getState().lens?.state !== 'ready' || cursor === null) return reload()
    const seen = await readMemoryChanges(from.host, cursor)
    if (!seen || source !== from) return
    cursor = Math.max(cursor, seen.next)
    if (seen.changed) await reload()
  }

  function follow(): Off {
    const again = () => void reload()
    let cancel: Off = () => {}
    const tick = () => {
      cancel = clock.after(pollMs, () => {
        void look()
        tick()
      })
    }
    tick()
    addEventListener('focus', again)
    const off = followConfig(again)
    return () => {
      cancel()
      off()
      removeEventListener('focus', again)
    }
  }

  return {
    store,
    reload,
    /** After a change: what was being read meanwhile may be from before. */
    async reloadAnew() {
      await reading
      await reload()
    },
    bind(next: Source) {
      if (source?.host === next.host && source.owner === next.owner) return
      source = next
      cursor = reading = null
      readAt = Number.NEGATIVE_INFINITY
      store.setState(unread)
      if (users) void reload()
    },
    use(): Off {
      if (users++ === 0) {
        void reload()
        stop = follow()
      }
      return () => {
        if (--users === 0) stop()
      }
    },
    /** For a conversation that tells of a fact, as things stood at a moment. */
    tell(id: string, moment: number): Off {
      const one = { id }
      told.add(one)
      function isKnown() {
        const state = store.getState()
        return readAt >= moment && (state.lens?.state === 'off' || factIn(state, id) !== undefined)
      }
      async function look() {
        if (!isKnown()) await reading
        if (!isKnown() && told.has(one)) await reload()
      }
      void look()
      return () => void told.delete(one)
    },
  }
}

/** Null when it is forgotten, undefined while nobody knows. */
export const factIn = ({ lens, others }: MemoryLensState, id: string): MemoryFact | null | undefined =>
  lens?.facts?.find((fact) => fact.id === id) ?? others.get(id)

const lens = createMemoryLens(systemClock)

export const { reload: reloadMemoryLens, reloadAnew: reloadChangedMemory } = lens

/** As it was last read. */
export const knownFact = (id: string): MemoryFact | null => factIn(lens.store.getState(), id) ?? null

function useSource(): Source {
  const host = useHost(({ api }) => api)
  const owner = useHost(({ state }) => ownerOf(state))
  return useMemo(() => ({ host, owner }), [host, owner])
}

/** Follows it for as long as the component is there. */
export function useMemoryLens(): MemoryLensState {
  const source = useSource()
  useEffect(() => lens.bind(source), [source])
  useEffect(lens.use, [])
  return useStore(lens.store)
}

/** Looks for one fact if that wasn't done since a moment, and asks for nothing more. */
export function useToldFact(id: string | null, moment: number): MemoryLensState {
  const source = useSource()
  // An Engine that starts remembers nothing yet.
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  useEffect(() => {
    lens.bind(source)
    if (id !== null && isReady) return lens.tell(id, moment)
  }, [source, id, moment, isReady])
  return useStore(lens.store)
}
