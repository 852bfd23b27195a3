/**
 * Keeps what a person writes: a store of the page is bound to a record of the database, which follows every change. When
 * two windows hold the same record, each takes over what the other has written.
 */
import type { StoreApi } from 'zustand/vanilla'
import { createStore } from 'zustand/vanilla'
import type { Clock } from '#core/clock.ts'
import type { PageDatabase } from './database.ts'

/** How a store's state becomes a record and comes back. */
export interface Codec<State extends object, Saved> {
  /** The record if it is one of ours. What can't be read stays until the next change writes over it. */
  parse(value: unknown): Saved | null | false
  /** Null when there is nothing to keep. */
  encode(state: State): Saved | null
  /**
   * Puts what is stored into the state. `before` is the last record that both had in common (null: none yet): what
   * differs from it was changed here or there. No word of either may get lost.
   */
  restore(state: State, saved: Saved | null, before: Saved | null): Partial<State>
  /** Whether a change of the state is one of the record. */
  changed(next: State, previous: State): boolean
  /** Too much to be written at every key. */
  heavy?(state: State): boolean
}

const heavyMs = 1500

interface Binding {
  isDirty(): boolean
  flush(): Promise<boolean>
  look(): void
  /** Empties the store and forgets what wasn't written yet. Completes when nothing is under way any more. */
  empty(): Promise<void>
}

export function createRecords({ database, clock }: { database: PageDatabase; clock: Clock }) {
  const bindings = new Map<string, Binding>()
  /** Records of which the last reading or writing failed: what they hold may be on no disk. */
  const durableStatus = createStore<{ failed: ReadonlySet<string> }>(() => ({ failed: new Set() }))

  function setFailed(key: string, isFailed: boolean) {
    const { failed } = durableStatus.getState()
    if (failed.has(key) === isFailed) return
    const next = new Set(failed)
    if (isFailed) next.add(key)
    else next.delete(key)
    durableStatus.setState({ failed: next })
  }

  database.onChanged((keys) => {
    for (const key of keys) bindings.get(key)?.look()
  })

  /** Binds a store to a record, for as long as the page lives. */
  function keep<State extends object, Saved>(store: StoreApi<State>, key: string, codec: Codec<State, Saved>): void {
    /** The record as it was last seen, and what it said. */
    let seen: unknown
    let before: Saved | null = null
    let hasLooked = false
    /** The record is yet to be read: for the first time, or because the last try failed. */
    let mustRead = true
    let isUnreadable = false
    let edits = 0
    let written = 0
    let isTaking = false
    let writing: Promise<boolean> | null = null
    let cancelTimer: (() => void) | null = null

    const isDirty = () => edits !== written

    function put(saved: Saved | null, known: Saved | null) {
      isTaking = true
      try {
        store.setState(codec.restore(store.getState(), saved, known))
      } finally {
        isTaking = false
      }
    }

    /** Takes over what has changed in the record since it was last seen. */
    function take(record: unknown) {
      const isFirst = !hasLooked
      hasLooked = true
      mustRead = false
      if (isSame(record, seen)) return
      seen = record
      const saved = record === undefined ? null : codec.parse(record) || null
      isUnreadable = record !== undefined && saved === null
      if (isUnreadable) return
      // Somebody who has emptied the field before its old words came doesn't want them.
      const isUnwanted = isFirst && isDirty() && codec.encode(store.getState()) === null
      if (!isUnwanted) put(saved, before)
      before = saved
    }

    async function read(): Promise<boolean> {
      try {
        take(await database.readRecord(key))
        setFailed(key, isUnreadable)
        return true
      } catch {
        mustRead = true
        setFailed(key, true)
        return false
      }
    }

    async function write(): Promise<boolean> {
      while (isDirty()) {
        let upTo = edits
        let next: Saved | null = null
        const isWritten = await database.changeRecord(key, (record) => {
          take(record)
          upTo = edits
          next = codec.encode(store.getState())
          return next
        })
        if (!isWritten) {
          setFailed(key, true)
          return false
        }
        seen = next ?? undefined
        before = next
        written = upTo
      }
      setFailed(key, false)
      return true
    }

    function stopTimer() {
      cancelTimer?.()
      cancelTimer = null
    }

    /** Whether the record holds what the store does. */
    async function flush(): Promise<boolean> {
      stopTimer()
      if (writing) return (await writing) && (!isDirty() || flush())
      if (!isDirty()) return !mustRead || read()
      writing = write()
      try {
        return await writing
      } finally {
        writing = null
      }
    }

    store.subscribe((state, previous) => {
      if (isTaking || !codec.changed(state, previous)) return
      edits++
      if (!codec.heavy?.(state)) void flush()
      else cancelTimer ??= clock.after(heavyMs, () => void flush())
    })

    /** Somebody else has written. What wasn't written here yet meets it on its own way to the disk. */
    function look() {
      if (writing) void writing.then(look)
      else if (!isDirty()) void read()
    }

    bindings.set(key, {
      isDirty,
      flush,
      look,
      async empty() {
        stopTimer()
        put(null, codec.encode(store.getState()))
        written = edits
        await writing
        setFailed(key, false)
      },
    })
    void read()
  }

  const hasPendingRecords = () => [...bindings.values()].some((binding) => binding.isDirty())

  return {
    durableStatus,
    keep,
    /** Whether there is anything that the disk doesn't have. */
    hasPendingRecords,

    /** Writes the record now and answers whether the disk has what the store has. */
    flushRecord: async (key: string): Promise<boolean> => (await bindings.get(key)?.flush()) ?? true,

    /** Also tries again what couldn't be read; but where nothing was written, nothing can be lost. */
    async flushRecords(): Promise<boolean> {
      await Promise.all([...bindings.values()].map((binding) => binding.flush()))
      return !hasPendingRecords()
    },

    /** Deletes records and empties the stores that hold them, with whatever was about to be written. */
    async deleteRecords(...prefixes: string[]): Promise<boolean> {
      const held = [...bindings].filter(([key]) => prefixes.some((prefix) => key.startsWith(prefix)))
      await Promise.all(held.map(([, binding]) => binding.empty()))
      return database.deleteRecordsWithPrefix(...prefixes)
    },
  }
}

/** Of values that a database can hold. */
function isSame(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return false
  const keys = Object.keys(a)
  return (
    keys.length === Object.keys(b).length &&
    keys.every((key) => Object.hasOwn(b, key) && isSame(a[key as never], b[key as never]))
  )
}
