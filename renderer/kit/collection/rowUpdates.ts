/**
 * Keeps the rows of a long list current. What changes often about a row (the highlight, whether it is chosen or hidden) is
 * written straight to its element, and a row draws itself anew only when the page has read its state and that has changed.
 *
 * It does for rows what `slotSelects` and `directAttrs` do for any part, in one step for all rows of a list: with thousands
 * of them, the person would notice the difference.
 */
import { leasePart } from '#renderer/kit/core/parts/registry.ts'
import { rawState } from '#renderer/kit/core/state/store.ts'
import type {
  Attributes,
  Cleanup,
  DirectAttributes,
  Loose,
  PartRecord,
  PrimitiveStore,
  SlotSelection,
  StoreListener,
} from '#renderer/kit/core/types.ts'
import { type ChangeDetector, diffEntries } from '#renderer/kit/popup/slotSelects.ts'
import type { Listing } from './engine.ts'

interface RowSpec {
  /** Keys of the state whose entries are rows: a row hears of its own. */
  own: readonly string[]
  /** Keys that no row depends on. All others concern every row. */
  ignored: Readonly<Record<string, unknown>>
  names: readonly string[]
  /** The attributes of these names. */
  attrs(state: Loose, part: PartRecord): Attributes
}

/** Having no code and having an empty one are the same. */
const diffListings: ChangeDetector = (before: Listing, after: Listing, report) => {
  for (const key in after) if ((before[key] ?? '') !== after[key]) report(key)
  for (const key in before) if (before[key] && !(key in after)) report(key)
}

const detectorOf = (key: string) => (key === 'listing' ? diffListings : diffEntries)

export function rowUpdates({ own, ignored, names, attrs }: RowSpec): {
  selects: SlotSelection
  direct: DirectAttributes
} {
  const lists = new WeakMap<PrimitiveStore, Map<string, Set<StoreListener>>>()

  /** The rows of one list, by key. */
  function rowsOf(store: PrimitiveStore) {
    const known = lists.get(store)
    if (known) return known
    const rows = new Map<string, Set<StoreListener>>()
    lists.set(store, rows)
    let seen = rawState(store)
    store.subscribe((liveOnly, internal, changed) => {
      const [before, after] = [seen, rawState(store)]
      seen = after
      const notify = (listeners: Set<StoreListener> | undefined) => {
        for (const listener of listeners ?? []) listener(liveOnly, internal, changed)
      }
      if (!changed.length || changed.some((key) => !own.includes(key) && !(key in ignored))) {
        for (const listeners of [...rows.values()]) notify(listeners)
        return
      }
      for (const key of own) {
        if (before[key] === after[key]) continue
        detectorOf(key)(before[key], after[key], (row) => notify(rows.get(row as string)))
      }
    })
    return rows
  }

  function subscribe({ store, key }: PartRecord, listener: StoreListener): Cleanup {
    const rows = rowsOf(store)
    const listeners = rows.get(key)
    if (listeners) listeners.add(listener)
    else rows.set(key, new Set([listener]))
    return () => {
      const left = rows.get(key)
      left?.delete(listener)
      if (!left?.size) rows.delete(key)
    }
  }

  /** What was written to an element since React last drew it. */
  const written = new WeakMap<HTMLElement, Attributes>()

  function attach(part: PartRecord, el: HTMLElement): Cleanup {
    let before = written.get(el) ?? attrs(rawState(part.store), part)
    const write = () => {
      const now = attrs(rawState(part.store), part)
      for (const name of names) {
        const value = now[name] ?? null
        if (value === (before[name] ?? null)) continue
        if (value === null) el.removeAttribute(name)
        else el.setAttribute(name, value)
      }
      written.set(el, (before = now))
    }
    // The element was another row's.
    if (written.has(el)) write()
    const release = leasePart(part)
    const stop = subscribe(part, write)
    return () => {
      stop()
      release()
    }
  }

  return { selects: { selection: () => '', subscribe }, direct: { names, attach } }
}
