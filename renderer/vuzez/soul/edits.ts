/**
 * What is being written into the soul. It lies in the page database, beside what it was made of, until it is saved or given
 * up. Each window writes a text of its own; that of a window which is gone is taken over by the next that looks.
 */
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { createStore, type StoreApi } from 'zustand/vanilla'
import { late, z } from '#core/schema.ts'
import type { Codec } from '#renderer/foundation/kept/binding.ts'
import { flushRecord, keep, readRecordsWithPrefix } from '#renderer/foundation/kept/records.ts'

const Edit = late(() =>
  z.object({
    text: z.string(),
    base: z.object({
      text: z.string(),
      path: z.string(),
      revision: z.string(),
      agent: z.object({ id: z.string(), person: z.string(), revision: z.number().nullable() }).optional(),
    }),
  }),
)
export type SoulEdit = z.infer<typeof Edit>

interface EditState {
  edit: SoulEdit | null
}

/** Too much to be written down at every key. */
const heavyLetters = 64 * 1024

const isSame = (a: SoulEdit | null, b: SoulEdit | null) => a?.text === b?.text && a?.base.revision === b?.base.revision

const codec: Codec<EditState, SoulEdit> = {
  parse: (value) => Edit.safeParse(value).data ?? false,
  encode: ({ edit }) => edit,
  restore: ({ edit }, saved, before) => ({ edit: isSame(edit, before) ? saved : edit }),
  changed: (next, previous) => next.edit !== previous.edit,
  heavy: ({ edit }) => (edit?.text.length ?? 0) > heavyLetters,
}

const stores = new Map<string, StoreApi<EditState>>()

function storeOf(key: string) {
  const store = stores.get(key) ?? createStore<EditState>(() => ({ edit: null }))
  if (!stores.has(key)) keep(store, key, codec)
  stores.set(key, store)
  return store
}

interface Seat {
  key: string
  store: StoreApi<EditState>
  leave(): void
}

/** Null when another window has it. */
const take = (key: string): Promise<Seat | null> =>
  new Promise((answer) => {
    void navigator.locks.request(`ridavuz.${key}`, { ifAvailable: true }, (lock) => {
      if (!lock) return answer(null)
      return new Promise<void>((leave) => answer({ key, store: storeOf(key), leave }))
    })
  })

/** This window's, by whose soul it is. */
const own = new Map<string, Seat>()

async function sitDown(whose: string): Promise<Seat> {
  const mine = own.get(whose)
  if (mine?.store.getState().edit) return mine
  const left = await readRecordsWithPrefix(whose).catch(() => [])
  let seat: Seat | null = null
  for (const { key } of left) seat ??= await take(key)
  if (seat) mine?.leave()
  else seat = mine ?? null
  for (let number = 0; !seat; number++) seat = await take(whose + number)
  own.set(whose, seat)
  await flushRecord(seat.key)
  return seat
}

const nobody = createStore<EditState>(() => ({ edit: null }))
let last: Promise<unknown> = Promise.resolve()

/** `person` is null for the soul that lies on this computer. `write` is null until it is known what was begun. */
export function useSoulEdit(person: string | null) {
  const [seat, setSeat] = useState<Seat | null>(null)
  useEffect(() => {
    let isOver = false
    const sat = last.then(() => sitDown(`soul:${JSON.stringify([person])}:`))
    last = sat.catch(() => {})
    void sat.then((seat) => isOver || setSeat(seat))
    return () => {
      isOver = true
      setSeat(null)
    }
  }, [person])
  const edit = useStore(seat?.store ?? nobody, ({ edit }) => edit)
  return { edit, write: seat && ((edit: SoulEdit | null) => seat.store.setState({ edit })) }
}
