/** What the elements of a component write into its store while they are on the page. */
import { isApplePlatform } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup, Loose, PrimitiveStore } from '#renderer/kit/core/types.ts'

type Mutation = (patch: Record<string, Loose>) => void

const batches = new WeakMap<PrimitiveStore, Mutation[]>()

/** Many parts mount at once: their changes reach the store in one write, a moment later. */
export function batchStoreWrite(store: PrimitiveStore, mutate: Mutation): void {
  const batch = batches.get(store)
  if (batch) {
    batch.push(mutate)
    return
  }
  const mine = [mutate]
  batches.set(store, mine)
  queueMicrotask(() => {
    batches.delete(store)
    const patch = {}
    for (const each of mine) each(patch)
    store.set(patch)
  })
}

/** The key is true until the release is called. */
export function raiseStoreFlag(store: PrimitiveStore, key: string, { now = false } = {}): Cleanup {
  const write = (value: boolean) => {
    if (now) store.set({ [key]: value })
    else batchStoreWrite(store, (patch) => (patch[key] = value))
  }
  write(true)
  return () => write(false)
}

/** Adds an entry to a list until the release is called. */
export function pushStoreListEntry(store: PrimitiveStore, key: string, entry: unknown): Cleanup {
  let bound = true
  let added = false
  const listIn = (patch: Record<string, Loose>): readonly unknown[] => patch[key] ?? store.get()[key] ?? []
  batchStoreWrite(store, (patch) => {
    if (!bound) return
    added = true
    patch[key] = [...listIn(patch), entry]
  })
  return () => {
    bound = false
    batchStoreWrite(store, (patch) => {
      const list = listIn(patch)
      const at = added ? list.indexOf(entry) : -1
      if (at >= 0) patch[key] = list.toSpliced(at, 1)
    })
  }
}

/** Nobody has said yet whether there is a title: if none comes with the other parts, there is none. */
export function settleTitledFlag(store: PrimitiveStore, key: string): void {
  batchStoreWrite(store, (patch) => {
    if ((patch[key] ?? store.get()[key] ?? null) === null) patch[key] = false
  })
}

/** Keys are written in the way of the person's system, which the first render doesn't know. */
export function syncApplePlatform(store: PrimitiveStore<Loose>): void {
  queueMicrotask(() => store.set({ apple: isApplePlatform() }))
}
