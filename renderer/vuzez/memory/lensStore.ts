/** What is remembered, once for the whole page: read by whoever shows it, and followed for as long as somebody does. */
import { useEffect } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { type Clock, systemClock } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'
import { followConfig } from '#renderer/foundation/engine/configChanged.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { ownerOf } from '#renderer/foundation/state/polled/usePolledEngineResource.ts'
import { type MemoryFact, type MemoryLens, readMemoryChanges, readMemoryLens } from './lens.ts'

export interface MemoryLensState {
  /** Null until it was read for the first time. */
  lens: MemoryLens | null
  loading: boolean
}

/** Another person, folder or Engine remembers other things. */
interface Source {
  host: EngineHost
  owner: string
}

const pollMs = 3000
const unread: MemoryLensState = { lens: null, loading: false }

export function createMemoryLens(clock: Clock) {
  const store = createStore<MemoryLensState>(() => unread)
  let source: Source | null = null
  /** The last change that was heard of. */
  let cursor: number | null = null
  let reading: Promise<void> | null = null
  let readAt = Number.NEGATIVE_INFINITY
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
    readAt = began
    store.setState((before) => ({ lens: { facts: before.lens?.facts, ...lens }, loading: false }))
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
    bind(host: EngineHost, owner: string) {
      if (source?.host === host && source.owner === owner) return
      source = { host, owner }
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
    /** For who knows of something that happened then. */
    since(moment: number) {
      if (readAt < moment) void reload()
    },
  }
}

const lens = createMemoryLens(systemClock)

export const { reload: reloadMemoryLens, reloadAnew: reloadChangedMemory } = lens

/** As they were last read. */
export const memoryFacts = (): readonly MemoryFact[] => lens.store.getState().lens?.facts ?? []

function useBoundLens(): MemoryLensState {
  const api = useHost(({ api }) => api)
  const owner = useHost(({ state }) => ownerOf(state))
  useEffect(() => lens.bind(api, owner), [api, owner])
  return useStore(lens.store)
}

/** Follows it for as long as the component is there. */
export function useMemoryLens(): MemoryLensState {
  const state = useBoundLens()
  useEffect(lens.use, [])
  return state
}

/** Looks once, if that wasn't done since a moment, and asks for nothing more. */
export function useMemoryLensSince(moment: number): MemoryLensState {
  const state = useBoundLens()
  useEffect(() => lens.since(moment), [moment])
  return state
}
