import type { ThreadEntry } from './entryTypes.ts'

/**
 * A transcript's entries, in order. Like everything in a state, a list never changes: a change makes the next one.
 *
 * While a reply is being written, thousands of lists follow each other that differ in one entry, and hardly any of them
 * is ever read. So a list only notes that entry, and makes its array when somebody asks for it. Where each id stands is
 * known to a list and its successors together: it is right for the newest, which is why `placeOf` looks again.
 */
export class EntryList {
  #all: readonly ThreadEntry[]
  #changed: { place: number; entry: ThreadEntry } | null = null
  #places: Map<string, number> | null = null
  #outline: object

  constructor(entries: readonly ThreadEntry[] = [], outline = {}) {
    this.#all = entries
    this.#outline = outline
  }

  /** The same array every time, so it can be compared and memoised by. */
  get all(): readonly ThreadEntry[] {
    if (this.#changed) this.#all = this.#all.with(this.#changed.place, this.#changed.entry)
    this.#changed = null
    return this.#all
  }

  /** The same object for lists that differ only in what is still being written. */
  get outline(): object {
    return this.#outline
  }

  get(id: string): ThreadEntry | undefined {
    return this.#at(this.placeOf(id))
  }

  has(id: string) {
    return this.placeOf(id) >= 0
  }

  /** -1 when there is no such entry. */
  placeOf(id: string): number {
    const place = this.#known().get(id)
    if (place === undefined || this.#at(place)?.id === id) return place ?? -1
    return this.#all.findIndex((entry) => entry.id === id)
  }

  /** With the entry in the place of the one that has its id; a new one after `anchor`, or at the end. */
  put(entry: ThreadEntry, anchor: string | null = null): EntryList {
    const place = this.placeOf(entry.id)
    if (place >= 0) {
      const next = new EntryList(this.#changed?.place === place ? this.#all : this.all)
      next.#changed = { place, entry }
      next.#places = this.#places
      if (isStreaming(entry) && isStreaming(this.#at(place))) next.#outline = this.#outline
      return next
    }
    const before = anchor === null ? -1 : this.placeOf(anchor)
    const at = before < 0 ? this.#all.length : before + 1
    return this.#follow(this.all.toSpliced(at, 0, entry), at)
  }

  without(id: string): EntryList {
    const place = this.placeOf(id)
    return place < 0 ? this : this.#follow(this.all.toSpliced(place, 1), place)
  }

  /** `change` answers the entry itself where it leaves it as it is. */
  map(change: (entry: ThreadEntry) => ThreadEntry): EntryList {
    const all = this.all.map(change)
    return all.some((entry, place) => entry !== this.#all[place]) ? this.#follow(all, all.length) : this
  }

  /** The entries before `from` stand where they stood. */
  #follow(entries: readonly ThreadEntry[], from: number) {
    const next = new EntryList(entries)
    next.#places = this.#known()
    for (let place = from; place < entries.length; place++) next.#places.set(entries[place]!.id, place)
    return next
  }

  #at(place: number) {
    return this.#changed?.place === place ? this.#changed.entry : this.#all[place]
  }

  #known() {
    this.#places ??= new Map(this.#all.map((entry, place) => [entry.id, place]))
    return this.#places
  }
}

const isStreaming = (entry: ThreadEntry | undefined) =>
  (entry?.kind === 'reply' || entry?.kind === 'reasoning') && entry.streaming

/** `read`, for what doesn't depend on words that stream: it goes through the entries again only when more has happened. */
export function byOutline<Read>(read: (entries: readonly ThreadEntry[]) => Read): (list: EntryList) => Read {
  const memory = new WeakMap<object, Read>()
  return (list) => {
    if (!memory.has(list.outline)) memory.set(list.outline, read(list.all))
    return memory.get(list.outline)!
  }
}
