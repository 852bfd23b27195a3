/** The rows of a list: given as data, or elements that the page has rendered and that register here. */
import { createDomOrderedRegistry, type DomOrderedEntry } from '#renderer/kit/core/focus/documentOrder.ts'
import type { Loose } from '#renderer/kit/core/types.ts'
import { textLabel } from '#renderer/kit/overlay/typeahead.ts'
import { type CollectionEntry, type CollectionItem, flattenCollection } from './items.ts'
import type { CollectionFilter, MatchingStrategy } from './matching.ts'
import { oncePerTask } from './once.ts'

export interface RowsConfig {
  /** Nothing when the page renders the rows itself. */
  items(): readonly CollectionItem[] | undefined
  /** Rows that stand in for `items` as long as nothing is searched. */
  emptyItems?(): readonly CollectionItem[] | undefined
  showEmpty?(): boolean
  toKey(value: Loose): string
  filter(): CollectionFilter
  rank?(): boolean
  query(): string
}

/** What a rendered row says about itself. */
export interface ItemMeta {
  value?: Loose
  label?: string
  keywords?: readonly string[]
  disabled?: boolean
  group?: string
  /** Its place among all rows, where only some of them are rendered. */
  index?: number
}

interface RenderedItem extends DomOrderedEntry {
  meta(): ItemMeta
  readonly entry: CollectionEntry
}

type Remembered = Pick<CollectionEntry, 'label' | 'value' | 'keywords' | 'group'>

export interface VisibleData {
  readonly data: readonly CollectionItem[]
  readonly query: string
  readonly filter: CollectionFilter
  readonly rank: boolean
  readonly list: readonly CollectionItem[]
  readonly flat: readonly CollectionEntry[]
}

export type Listing = ReadonlyMap<string, string>

export const NOTHING_LISTED: Listing = new Map()

export function createRows(config: RowsConfig, strategy: MatchingStrategy) {
  const { toKey } = config
  const rendered = createDomOrderedRegistry<RenderedItem>()
  /** Longer than the elements live: a chosen value keeps its name while the list is closed. */
  const memory = new Map<string, Remembered>()
  let labels = 0
  let registrations = 0

  const flattened = new WeakMap<readonly CollectionItem[], readonly CollectionEntry[]>()
  const byKeys = new WeakMap<readonly CollectionEntry[], Map<string, CollectionEntry>>()

  function flatten(items: readonly CollectionItem[]) {
    let entries = flattened.get(items)
    if (!entries) flattened.set(items, (entries = flattenCollection(items, toKey)))
    return entries
  }

  function byKey(entries: readonly CollectionEntry[]) {
    let map = byKeys.get(entries)
    if (!map) byKeys.set(entries, (map = new Map(entries.toReversed().map((entry) => [entry.key, entry]))))
    return map
  }

  const showsEmpty = () => (config.showEmpty ? config.showEmpty() : !config.query().trim())

  let visible: VisibleData | undefined

  function visibleData(): VisibleData | undefined {
    const items = config.items()
    if (!items) return undefined
    const data = (showsEmpty() && config.emptyItems?.()) || items
    const [query, filter, rank] = [config.query(), config.filter(), config.rank?.() ?? false]
    if (visible?.data !== data || visible.query !== query || visible.filter !== filter || visible.rank !== rank) {
      const list = strategy.data(data, query, filter, rank)
      visible = { data, query, filter, rank, list, flat: flatten(list) }
    }
    return visible
  }

  const dataItems = () => {
    const items = config.items()
    return items && flatten(items)
  }

  const dataEntry = (key: string): CollectionEntry | undefined => {
    for (const items of [config.items(), config.emptyItems?.()]) {
      const found = items && byKey(flatten(items)).get(key)
      if (found) return found
    }
    return undefined
  }

  let matching: { of: readonly unknown[]; entries: readonly CollectionEntry[] } | undefined

  function renderedEntries(): readonly CollectionEntry[] {
    const [list, query, filter] = [rendered.list(), config.query(), config.filter()]
    const isCurrent = (of: readonly unknown[]) =>
      of[0] === list && of[1] === query && of[2] === filter && of[3] === labels
    if (!matching || !isCurrent(matching.of)) {
      const all = list.map(({ entry }) => entry)
      const entries = isFiltering() ? all.filter((entry) => strategy.matches(entry, query, filter)) : all
      // Asking for a label may have been the first time that it was read.
      matching = { of: [list, query, filter, labels], entries }
    }
    return matching.entries
  }

  const isFiltering = () => Boolean(config.filter() && config.query().trim())

  /** Rows that the page has rendered stay there and are hidden. Data is filtered before it is rendered. */
  const hides = () => !config.items() && isFiltering()

  const entries = (): readonly CollectionEntry[] => visibleData()?.flat ?? renderedEntries()

  /** The row of that key, if it is one of those that are shown. */
  const entry = (key: string) => byKey(entries()).get(key)

  function find(key: string | null): CollectionEntry | undefined {
    if (key === null) return undefined
    const known = dataEntry(key) ?? rendered.get(key)?.entry
    if (known) return known
    const remembered = memory.get(key)
    return remembered && { key, disabled: false, ...remembered }
  }

  const element = (key: string | null) => (key === null ? undefined : rendered.get(key)?.el)

  // Labels ---------------------------------------------------------------------------------------------------------------

  function remember(key: string, label: string, value: Loose, keywords?: readonly string[], group?: string) {
    if (memory.get(key)?.label !== label) labels++
    memory.set(key, { label, value, keywords, group })
  }

  function labelOfRendered({ key, el, meta }: Pick<RenderedItem, 'key' | 'el' | 'meta'>): string {
    const { label, value, keywords, group } = meta()
    if (label !== undefined) return label
    const text = textLabel(el)
    if (memory.get(key)?.label !== text) remember(key, text, value, keywords, group)
    return text
  }

  const labelOf = (key: string): string | undefined => find(key)?.label

  const valueOfKey = (key: string): Loose => find(key)?.value

  /** Whether a rendered row is to be seen. It may ask before its element is there. */
  function matches(key: string, meta: ItemMeta): boolean {
    if (!hides()) return true
    const { value, keywords } = meta
    const label = meta.label ?? labelOf(key) ?? (typeof value === 'string' ? value : '')
    return strategy.matches({ value, label, keywords }, config.query(), config.filter())
  }

  const groupsOf = new WeakMap<readonly CollectionEntry[], Set<string | undefined>>()

  function groupMatches(group: string): boolean {
    if (!hides()) return true
    const left = entries()
    let groups = groupsOf.get(left)
    if (!groups) groupsOf.set(left, (groups = new Set(left.map((entry) => entry.group))))
    return groups.has(group)
  }

  // Rendered rows --------------------------------------------------------------------------------------------------------

  const isRendered = (item: RenderedItem) => rendered.get(item.key) === item

  /** Thousands of rows may come at once: what can wait is done for all of them together. */
  const fresh: RenderedItem[] = []
  const learnLabels = oncePerTask(() => {
    for (const item of fresh.splice(0)) if (isRendered(item) && item.el.isConnected) labelOfRendered(item)
  })

  /** What it returns answers whether the row was still there. */
  function add(key: string, el: HTMLElement, meta: () => ItemMeta): () => boolean {
    const item: RenderedItem = { key, el, meta, entry: new RenderedEntry(key, meta, () => labelOfRendered(item)) }
    const { value, label = memory.get(key)?.label ?? '', keywords, group } = meta()
    const remove = rendered.add(item)
    registrations++
    remember(key, label, value, keywords, group)
    fresh.push(item)
    learnLabels()
    return () => {
      if (!isRendered(item)) return false
      remove()
      registrations++
      return true
    }
  }

  // Listing --------------------------------------------------------------------------------------------------------------

  /**
   * A short code for each row that there is something to say of, which is all that the row looks at: "-" when it is hidden,
   * the number of rows when it tells its place among them, and what the component adds.
   */
  function listing(codeOf: (key: string, value: Loose) => string = () => ''): Listing {
    const all = entries()
    const hiding = hides()
    const shown = byKey(all)
    const codes = new Map<string, string>()
    const add = (key: string, value: Loose) => {
      const item = rendered.get(key)
      const isShown = !hiding || shown.has(key) || (!item?.el.isConnected && matches(key, memory.get(key) ?? { value }))
      const setSize = item?.meta().index === undefined ? '' : all.length
      const code = `${isShown ? '' : '-'}${setSize}${codeOf(key, value)}`
      if (code || hiding) codes.set(key, code)
    }
    for (const [key, { value }] of memory) add(key, value)
    for (const items of [config.items(), config.emptyItems?.()]) {
      if (items) for (const { key, value } of flatten(items)) if (!memory.has(key)) add(key, value)
    }
    return codes
  }

  const listingInputs = (): readonly unknown[] => {
    const items = config.items()
    const ofRendered = items ? [] : [registrations, labels]
    return [config.query(), config.filter(), items, config.emptyItems?.(), showsEmpty(), config.rank?.(), ...ofRendered]
  }

  return {
    entries,
    entry,
    visibleData,
    dataItems,
    find,
    isItemDisabled: (key: string) => Boolean(find(key)?.disabled),
    labelOf,
    valueOf: valueOfKey,
    remember,
    labelsVersion: () => labels,
    matches,
    groupMatches,
    count: () => entries().length,
    element,
    add,
    hasRendered: () => rendered.size() > 0,
    isKnown: (key: string) => Boolean(rendered.get(key) || dataEntry(key)),
    listing,
    listingInputs,
  }
}

/** Reads what the row says now: its props change without its registering again. */
class RenderedEntry implements CollectionEntry {
  readonly key: string
  private readonly meta: () => ItemMeta
  private readonly readLabel: () => string

  constructor(key: string, meta: () => ItemMeta, readLabel: () => string) {
    this.key = key
    this.meta = meta
    this.readLabel = readLabel
  }

  get value() {
    return this.meta().value
  }

  get label() {
    return this.readLabel()
  }

  get keywords() {
    return this.meta().keywords
  }

  get disabled() {
    return Boolean(this.meta().disabled)
  }

  get group() {
    return this.meta().group
  }
}
