/**
 * Keeps the rows of a long list current. What changes often about a row (the highlight, whether it is chosen or hidden) is
 * written straight to its element, and a row draws itself anew only when the page has read its state and that has changed.
 *
 * It does for rows what `slotSelects` and `directAttrs` do for any part, in one step for all rows of a list: with thousands
 * of them, a person notices the difference.
 */
import { leasePart } from '#renderer/kit/core/parts/registry.ts'
import { rawState } from '#renderer/kit/core/state/store.ts'
import type { Attributes, Cleanup, Loose, PartRecord, PartView, StoreListener } from '#renderer/kit/core/types.ts'
import { diffEntries } from '#renderer/kit/popup/slotSelects.ts'
import { diffListings } from './listing.ts'

type RowView = PartView<Loose>

interface RowSpec<S extends object, View> {
  /** Keys of the state whose entries are rows: a row hears of its own. */
  own: readonly (keyof S & string)[]
  /** Keys that no row depends on. All others concern every row. */
  ignored: Readonly<Record<string, unknown>>
  /** The attributes that follow the `own` keys, all of them. */
  names: readonly string[]
  attrs(state: S, row: View): Attributes
  /** What a page may draw the row from. */
  state(state: S, row: View): object
}

/** The rows of one list, by key. */
interface Rows {
  writers: Map<string, StoreListener>
  renderers: Map<string, Set<StoreListener>>
  /** Rows whose state a page has read. */
  read: Set<string>
}

export function rowUpdates<S extends object, View>(spec: RowSpec<S, View>) {
  const { own, ignored, names } = spec
  const attrsOf = (state: object, row: RowView) => spec.attrs(state as S, row as View)
  const lists = new WeakMap<object, Rows>()

  function rowsOf(api: object): Rows {
    let rows = lists.get(api)
    if (!rows) lists.set(api, (rows = { writers: new Map(), renderers: new Map(), read: new Set() }))
    return rows
  }

  const followed = new WeakSet<Rows>()

  function follow({ api, store }: PartRecord): Rows {
    const rows = rowsOf(api)
    if (followed.has(rows)) return rows
    followed.add(rows)
    const { writers, renderers, read } = rows
    let seen = rawState(store)
    store.subscribe((...change) => {
      const [before, after, changed] = [seen, rawState(store), change[2]]
      seen = after
      const render = (key: string) => {
        for (const listener of [...(renderers.get(key) ?? [])]) listener(...change)
      }
      if (!changed.length || changed.some((key) => !own.includes(key as never) && !(key in ignored))) {
        for (const write of [...writers.values()]) write(...change)
        for (const key of [...renderers.keys()]) render(key)
        return
      }
      const look = (entry: unknown) => {
        const key = entry as string
        writers.get(key)?.(...change)
        if (read.has(key)) render(key)
      }
      for (const key of own) {
        if (before[key] !== after[key]) (key === 'listing' ? diffListings : diffEntries)(before[key], after[key], look)
      }
    })
    return rows
  }

  function subscribe(part: PartRecord, listener: StoreListener): Cleanup {
    const { renderers } = follow(part)
    const { key } = part
    const listeners = renderers.get(key) ?? new Set()
    renderers.set(key, listeners.add(listener))
    return () => {
      listeners.delete(listener)
      if (!listeners.size && renderers.get(key) === listeners) renderers.delete(key)
    }
  }

  /** What was written to an element since React last drew it. */
  const written = new WeakMap<HTMLElement, Attributes>()

  function attach(part: PartRecord, el: HTMLElement): Cleanup {
    const { key, store } = part
    const { writers } = follow(part)
    let before = written.get(el) ?? attrsOf(rawState(store), part)
    const write = () => {
      const now = attrsOf(rawState(store), part)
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
    writers.set(key, write)
    const release = leasePart(part)
    return () => {
      if (writers.get(key) === write) writers.delete(key)
      release()
    }
  }

  return {
    selects: { selection: () => '', subscribe },
    direct: { names, attach },
    state: (state: S, row: View): object => {
      const { api, key } = row as RowView
      return new Proxy<Loose>(spec.state(state, row), {
        get(values, name) {
          rowsOf(api).read.add(key)
          return values[name]
        },
      })
    },
  }
}
