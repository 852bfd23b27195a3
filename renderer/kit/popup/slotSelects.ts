/**
 * Lets each part of a list hear only of what concerns it: when the highlight moves from one row to the next, two rows look
 * again instead of all.
 *
 *     selects: slotSelects({
 *       highlighted: ({ key }) => [key],   // the part depends on its own entry
 *       query: [],                         // it doesn't depend on this key at all
 *     })
 *
 * Every key that isn't named concerns every part.
 */
import { viewOf } from '#renderer/kit/core/parts/view.ts'
import { isPlainObject } from '#renderer/kit/core/state/equality.ts'
import { addToMultimap, rawState, subscribeSkipping } from '#renderer/kit/core/state/store.ts'
import type {
  Cleanup,
  Loose,
  PartRecord,
  PartView,
  PrimitiveStore,
  SlotSelection,
  StoreListener,
} from '#renderer/kit/core/types.ts'

type EntryKeys = readonly unknown[]

/** Reports the entries that differ. The answer true concerns every part that uses this detector. */
export type ChangeDetector = (before: Loose, after: Loose, report: (entry: unknown) => void) => boolean | void

export type EntrySpec =
  EntryKeys | ((view: PartView) => EntryKeys) | { values(view: PartView): EntryKeys; moved: ChangeDetector }

/** Of two records the keys, of two lists the elements, and of anything else the values themselves. */
export const diffEntries: ChangeDetector = (before, after, report) => {
  const a = before ?? emptyLike(after)
  const b = after ?? emptyLike(before)
  if (Array.isArray(a) && Array.isArray(b)) {
    let start = 0
    while (start < a.length && start < b.length && a[start] === b[start]) start++
    let [endA, endB] = [a.length, b.length]
    while (endA > start && endB > start && a[endA - 1] === b[endB - 1]) [endA, endB] = [endA - 1, endB - 1]
    for (const entry of [...a.slice(start, endA), ...b.slice(start, endB)]) report(entry)
  } else if (isPlainObject(a) && isPlainObject(b)) {
    for (const key in a) if (!(key in b) || a[key] !== b[key]) report(key)
    for (const key in b) if (!(key in a)) report(key)
  } else {
    report(a)
    report(b)
  }
}

const emptyLike = (value: unknown) => (Array.isArray(value) ? [] : isPlainObject(value) ? {} : null)

interface Listeners {
  /** By "key:entry". */
  readonly entries: Map<string, Set<StoreListener>>
  readonly detectors: Map<string, Map<ChangeDetector, Set<StoreListener>>>
}

const listenersOfStores = new WeakMap<PrimitiveStore, Listeners>()

function listenersOf(store: PrimitiveStore): Listeners {
  const known = listenersOfStores.get(store)
  if (known) return known
  const { entries, detectors }: Listeners = { entries: new Map(), detectors: new Map() }
  store.setFanout((changed, before, notify) => {
    const after = rawState(store)
    const concerned = new Set<StoreListener>()
    const add = (listeners: Iterable<StoreListener> = []) => {
      for (const listener of listeners) concerned.add(listener)
    }
    for (const key of changed) {
      for (const [detect, users] of detectors.get(key) ?? []) {
        if (detect(before[key], after[key], (entry) => add(entries.get(`${key}:${entry}`)))) add(users)
      }
    }
    for (const listener of concerned) notify(listener)
  })
  const made = { entries, detectors }
  listenersOfStores.set(store, made)
  return made
}

function entryKeysOf(spec: EntrySpec, view: PartView): string[] {
  const keys = isFixed(spec) ? spec : typeof spec === 'function' ? spec(view) : spec.values(view)
  return [...new Set(keys.map(String))]
}

const isFixed = (spec: EntrySpec): spec is EntryKeys => Array.isArray(spec)

export function slotSelects(spec: Readonly<Record<string, EntrySpec>>): SlotSelection {
  const selecting = Object.entries(spec).filter(([, each]) => !isFixed(each) || each.length > 0)
  const selected = (part: PartRecord, props: Loose) => {
    const view = viewOf(part, props)
    return selecting.map(([key, each]) => ({ key, each, entries: entryKeysOf(each, view) }))
  }

  return {
    selection: (part, props) =>
      selecting.length ? JSON.stringify(selected(part, props).map(({ key, entries }) => [key, entries])) : '',

    subscribe(part, listener, props) {
      const { store } = part
      const stops: Cleanup[] = [subscribeSkipping(store, spec, listener)]
      if (!selecting.length) return stops[0]!
      const { entries: listeners, detectors } = listenersOf(store)
      for (const { key, each, entries } of selected(part, props)) {
        for (const entry of entries) stops.push(addToMultimap(listeners, `${key}:${entry}`, listener))
        let ofKey = detectors.get(key)
        if (!ofKey) detectors.set(key, (ofKey = new Map()))
        const detect = typeof each === 'object' && !isFixed(each) ? each.moved : diffEntries
        stops.push(addToMultimap(ofKey, detect, listener))
      }
      return () => {
        for (const stop of stops) stop()
      }
    },
  }
}
