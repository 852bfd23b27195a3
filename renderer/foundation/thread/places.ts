import type { ThreadEntry, ThreadState } from './types.ts'

/**
 * Where each entry stands in a list, by its id. A list and those that follow it share one, because copying it for every
 * new entry would cost more than everything else together. It is right for the newest of them and knows every id of
 * the others; so `find` looks whether the entry there is the one, and searches where it isn't.
 */
export class Places {
  #known = new Map<string, number>()

  constructor(entries: readonly ThreadEntry[]) {
    this.moved(entries, 0)
  }

  /** The place, or -1. */
  find(entries: readonly ThreadEntry[], id: string): number {
    const place = this.#known.get(id)
    if (place === undefined || entries[place]?.id === id) return place ?? -1
    return entries.findIndex((entry) => entry.id === id)
  }

  /** Tells of the newest list, in which the entries before `from` stand where they stood. */
  moved(entries: readonly ThreadEntry[], from: number) {
    for (let place = from; place < entries.length; place++) this.#known.set(entries[place]!.id, place)
  }
}

/** Where the entry stands in the transcript, or -1. */
export const placeOf = ({ places, entries }: ThreadState, id: string) => places.find(entries, id)

export const entryOf = (state: ThreadState, id: string): ThreadEntry | undefined => state.entries[placeOf(state, id)]
