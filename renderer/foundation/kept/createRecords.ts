/**
 * Keeps what a person writes: a store of the page is bound to a record of the database, which follows every change. When
 * two windows hold the same record, each takes over what the other has written.
 */
import type { StoreApi } from 'zustand/vanilla'
import { createStore } from 'zustand/vanilla'
import type { Clock } from '#core/clock.ts'
import { type Binding, bind, type Codec, writeTogether } from './binding.ts'
import type { PageDatabase } from './database.ts'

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

  database.onLost(() => {
    for (const binding of bindings.values()) binding.writeAnew()
  })

  /** Binds a store to a record, for as long as the page lives. */
  function keep<State extends object, Saved>(store: StoreApi<State>, key: string, codec: Codec<State, Saved>): void {
    bindings.set(key, bind({ store, key, codec, database, clock, setFailed }))
  }

  /** Lets a store go on with another record, to which the first is on its way. */
  function moveBinding(from: string, to: string): void {
    const binding = bindings.get(from)
    if (!binding) return
    bindings.delete(from)
    bindings.set(to, binding)
    binding.moveTo(to)
  }

  const hasPendingRecords = () => [...bindings.values()].some((binding) => binding.isDirty())

  return {
    durableStatus,
    keep,
    moveBinding,
    /** Whether there is anything that the disk doesn't have. */
    hasPendingRecords,

    /** Writes the record now and answers whether the disk has what the store has. */
    flushRecord: async (key: string): Promise<boolean> => (await bindings.get(key)?.flush()) ?? true,

    /**
     * For what goes from one record to another: whenever this page ends, it is in one of them. Answers whether the disk has
     * what `change` does to their stores; if not, it is the caller's to undo.
     */
    async changeTogether(keys: readonly string[], change: () => void): Promise<boolean> {
      const held = keys.map((key) => bindings.get(key)!)
      while (held.some((binding) => binding.isWriting())) await Promise.all(held.map((binding) => binding.flush()))
      // The records are made when the database gets to them. By then all is changed.
      const work = writeTogether(database, held)
      const ends = held.map((binding) => binding.during(work))
      change()
      await Promise.all(ends)
      return work
    },

    /** Takes what is large out of a store that nobody looks at, until its record is flushed or it is edited. */
    restRecord: (key: string): void => bindings.get(key)?.rest(),

    /** Also tries again what couldn't be read; but where nothing was written, nothing can be lost. */
    async flushRecords(): Promise<boolean> {
      // Once more for what somebody has written meanwhile, in a record that was done.
      for (let isWritten = true; isWritten; ) {
        const flushed = [...bindings.values()].map(
          async (binding) => binding.isResting() || (await binding.flush()) || !binding.isDirty(),
        )
        isWritten = (await Promise.all(flushed)).every(Boolean)
        if (!hasPendingRecords()) return true
      }
      return false
    },

    /** Deletes records and empties the stores that hold them, with whatever was about to be written. */
    async deleteRecords(...prefixes: string[]): Promise<boolean> {
      const held = [...bindings].filter(([key]) => prefixes.some((prefix) => key.startsWith(prefix)))
      await Promise.all(held.map(([, binding]) => binding.empty()))
      return database.deleteRecordsWithPrefix(...prefixes)
    },
  }
}
