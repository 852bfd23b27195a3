/**
 * What is being written about something that all windows show. Each window has a text of its own, which lies in the page
 * database until it is saved or given up; that of a window which is gone is taken over by the next that looks.
 */
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { createStore, type StoreApi } from 'zustand/vanilla'
import { read } from '#core/records/open.ts'
import type { z } from '#core/schema.ts'
import type { Codec } from '#renderer/foundation/kept/binding.ts'
import { flushRecord, keep, readRecordsWithPrefix } from '#renderer/foundation/kept/records.ts'

interface EditState<Edit> {
  edit: Edit | null
}

export interface Seat<Edit> {
  key: string
  store: StoreApi<EditState<Edit>>
  leave(): void
}

/** Too much to be written down at every key. */
const heavyLetters = 64 * 1024

const lockOf = (key: string) => `ridavuz.${key}`

let last: Promise<unknown> = Promise.resolve()

/** Edits of one kind, for `useOwnEdit`. */
export function createOwnEdits<Schema extends z.ZodType>(schema: Schema) {
  type Edit = z.output<Schema>

  const codec: Codec<EditState<Edit>, Edit> = {
    parse: (value) => read(schema, value) ?? false,
    encode: ({ edit }) => edit,
    restore: ({ edit }, saved, before) => ({ edit: JSON.stringify(edit) === JSON.stringify(before) ? saved : edit }),
    changed: (next, previous) => next.edit !== previous.edit,
    heavy: ({ edit }) => edit !== null && JSON.stringify(edit).length > heavyLetters,
  }

  const stores = new Map<string, StoreApi<EditState<Edit>>>()

  function storeOf(key: string) {
    const store = stores.get(key) ?? createStore<EditState<Edit>>(() => ({ edit: null }))
    if (!stores.has(key)) keep(store, key, codec)
    stores.set(key, store)
    return store
  }

  /** Null when another window has it. */
  const take = (key: string): Promise<Seat<Edit> | null> =>
    new Promise((answer) => {
      void navigator.locks.request(lockOf(key), { ifAvailable: true }, (lock) => {
        if (!lock) return answer(null)
        return new Promise<void>((leave) => answer({ key, store: storeOf(key), leave }))
      })
    })

  /** This window's, by what they are about. */
  const own = new Map<string, Seat<Edit>>()

  async function sitDown(about: string): Promise<Seat<Edit>> {
    const mine = own.get(about)
    if (mine?.store.getState().edit) return mine
    const left = await readRecordsWithPrefix(about).catch(() => [])
    let seat: Seat<Edit> | null = null
    for (const { key } of left) seat ??= await take(key)
    if (seat) mine?.leave()
    else seat = mine ?? null
    for (let number = 0; !seat; number++) seat = await take(about + number)
    own.set(about, seat)
    await flushRecord(seat.key)
    return seat
  }

  /** What this window would go on with: its own, and what windows have left that are gone. By what it is about. */
  async function left(family: string): Promise<Map<string, Edit>> {
    const mine = [...own.values()].map(({ key }) => key)
    await Promise.all(mine.map(flushRecord))
    const [records, locks] = await Promise.all([readRecordsWithPrefix(family), navigator.locks.query()])
    const others = (locks.held ?? []).flatMap(({ name }) => (mine.some((key) => lockOf(key) === name) ? [] : name))
    return new Map(
      records.flatMap(({ key, value }) => {
        const edit = others.includes(lockOf(key)) ? null : read(schema, value)
        return edit ? [[key.slice(0, key.lastIndexOf(':') + 1), edit]] : []
      }),
    )
  }

  return { sitDown, left }
}

const nobody = createStore(() => ({ edit: null }))

interface OwnEdits<Edit> {
  sitDown(about: string): Promise<Seat<Edit>>
}

/** `about` is how their records begin. `write` is null until it is known what was begun. */
export function useOwnEdit<Edit>({ sitDown }: OwnEdits<Edit>, about: string) {
  const [seat, setSeat] = useState<Seat<Edit> | null>(null)
  useEffect(() => {
    let isOver = false
    const sat = last.then(() => sitDown(about))
    last = sat.catch(() => {})
    void sat.then((seat) => isOver || setSeat(seat))
    return () => {
      isOver = true
      setSeat(null)
    }
  }, [sitDown, about])
  const edit = useStore(seat?.store ?? (nobody as StoreApi<EditState<Edit>>), ({ edit }) => edit)
  return { edit, write: seat && ((edit: Edit | null) => seat.store.setState({ edit })) }
}
