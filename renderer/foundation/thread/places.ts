import type { ThreadEntry } from './types.ts'

/**
 * Where each entry stands in a list, by its id. Lists that grow at their end share one, because copying it for every
 * new entry would cost more than everything else together. It then also knows ids that an older list doesn't have, or
 * has elsewhere, so `find` looks whether the entry there is the one.
 */
export class Places {
  #known: Map<string, number> | null = null

  /** The place, or -1. */
  find(entries: readonly ThreadEntry[], id: string): number {
    const place = this.#in(entries).get(id)
    if (place === undefined || entries[place]?.id === id) return place ?? -1
    return entries.findIndex((entry) => entry.id === id)
  }

  /** Says that the list which follows `entries` has one more, with this id. */
  append(entries: readonly ThreadEntry[], id: string) {
    this.#in(entries).set(id, entries.length)
  }

  #in(entries: readonly ThreadEntry[]) {
    this.#known ??= new Map(entries.map((entry, place) => [entry.id, place]))
    return this.#known
  }
}
