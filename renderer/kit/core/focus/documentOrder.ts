/** Elements in the order in which a person meets them. Lists ask at every key, so the order is kept, not made anew. */
import type { Cleanup } from '#renderer/kit/core/types.ts'

/**
 * Keeps entries by key and lists them in document order. Adding and removing only leave notes;
 * `list` does the work when asked. It drops the kept order if the observer saw children change,
 * else merges the noted entries into it, and sorts all anew where that is impossible or dearer.
 */
export interface DomOrderedEntry {
  readonly key: string
  readonly el: HTMLElement
}

export const follows = (a: Node, b: Node) => Boolean(a.compareDocumentPosition(b) & Node.DOCUMENT_POSITION_FOLLOWING)

export const compareDocumentOrder = (a: Node, b: Node) => (follows(a, b) ? -1 : 1)

export function sortByDocumentOrder<Entry extends { readonly el: HTMLElement }>(entries: Iterable<Entry>): Entry[] {
  const list = [...entries]
  // A walk that gives up returns null, and the sort by comparing pairs takes over.
  return (list.length >= 16 && walkInOrder(list)) || list.sort((a, b) => compareDocumentOrder(a.el, b.el))
}

/** One walk over the tree finds the order of many elements, unless far more lies between them. */
function walkInOrder<Entry extends { readonly el: HTMLElement }>(entries: Entry[]): Entry[] | null {
  let top = entries[0]!.el.parentElement
  while (top && !entries.every(({ el }) => top!.contains(el))) top = top.parentElement
  if (!top) return null
  const byElement = new Map<Node, Entry[]>()
  // Several entries may share one element; they stay in the order in which they were given.
  for (const entry of entries) byElement.set(entry.el, [...(byElement.get(entry.el) ?? []), entry])
  const walker = top.ownerDocument.createTreeWalker(top, NodeFilter.SHOW_ELEMENT)
  const found: Entry[] = []
  // The walk may visit 32 elements for each entry: 16 entries allow 512 before it gives up.
  let steps = entries.length * 32
  for (let at: Node | null = top; at && steps > 0; at = walker.nextNode(), steps--) {
    const here = byElement.get(at)
    if (here) found.push(...here)
    if (found.length === entries.length) return found
  }
  return null
}

export interface DomOrderedRegistry<Entry extends DomOrderedEntry> {
  add(entry: Entry): Cleanup
  list(): readonly Entry[]
  get(key: string): Entry | undefined
  size(): number
}

export function createDomOrderedRegistry<Entry extends DomOrderedEntry>(): DomOrderedRegistry<Entry> {
  const entries = new Map<string, Entry>()
  const observed = new Set<Node>()
  let observer: MutationObserver | null = null
  let ordered: Entry[] | null = null
  let added: Entry[] = []
  let someLeft = false

  const forgetOrder = () => {
    ordered = null
  }

  function forgetAncestors() {
    observer?.disconnect()
    observed.clear()
  }

  /** From each element up to what holds the whole list: only there can the order change. */
  function watchAncestors(of: Iterable<Entry>, all: readonly Entry[]) {
    const last = all.at(-1)?.el
    if (!last) return
    observer ??= new MutationObserver(forgetOrder)
    for (const { el } of of) {
      for (let at = el.parentNode; at && !observed.has(at); at = at.parentNode) {
        observed.add(at)
        // Without `subtree`, only direct children count, so changes deep inside a row do not cost
        // the order.
        observer.observe(at, { childList: true })
        if (at.contains(last)) break
      }
    }
  }

  function rebuild(): Entry[] {
    const connected = [...entries.values()].filter(({ el }) => el.isConnected)
    const list = sortByDocumentOrder(connected)
    // While some element is not in the document, the order is not kept, and the next call sorts
    // again.
    if (connected.length < entries.size) return list
    forgetAncestors()
    watchAncestors(list, list)
    ordered = list
    return list
  }

  /** The kept order with what came and went since; null when making it anew costs less. */
  function updated(): Entry[] | null {
    const isKept = (entry: Entry) => entries.get(entry.key) === entry
    const fresh = new Set(added.filter(isKept))
    for (const { el } of fresh) if (!el.isConnected) return null
    const list = ordered!.filter((entry) => isKept(entry) && !fresh.has(entry))
    // Each insertion costs a binary search. With 100 kept entries, 14 new ones are merged (about
    // 93), while 15 (just over 100) lead to a rebuild.
    if (fresh.size * Math.log2(list.length + 2) > list.length) return null
    for (const entry of fresh) {
      let [from, to] = [0, list.length]
      while (from < to) {
        const middle = (from + to) >> 1
        if (follows(list[middle]!.el, entry.el)) from = middle + 1
        else to = middle
      }
      list.splice(from, 0, entry)
    }
    watchAncestors(fresh, list)
    return list
  }

  return {
    add(entry) {
      if (ordered) {
        if (entries.has(entry.key)) someLeft = true
        added.push(entry)
      }
      entries.set(entry.key, entry)
      return () => {
        // An entry replaced under its key must not remove its successor when its own cleanup runs
        // late.
        if (entries.get(entry.key) !== entry) return
        entries.delete(entry.key)
        someLeft = true
        if (entries.size) return
        forgetAncestors()
        forgetOrder()
      }
    },
    list() {
      // Observer callbacks wait for the end of the task; taking the pending records here keeps a
      // call in the same task from returning a stale order.
      if (observer?.takeRecords().length) forgetOrder()
      if (ordered && (added.length || someLeft)) ordered = updated()
      added = []
      someLeft = false
      return ordered ?? rebuild()
    },
    get: (key) => entries.get(key),
    size: () => entries.size,
  }
}
