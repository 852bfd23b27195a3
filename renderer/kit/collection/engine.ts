/**
 * What every list of the kit has in common: which rows there are, which of them is highlighted, and where a key or a typed
 * letter leads. Rows are data, or elements that the page has rendered and that register here.
 */
import { createDomOrderedRegistry, type DomOrderedEntry } from '#renderer/kit/core/focus/documentOrder.ts'
import { activeElementDeep } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup, Loose, PrimitiveStore } from '#renderer/kit/core/types.ts'
import { createTypeahead, textLabel } from '#renderer/kit/overlay/typeahead.ts'
import { type CollectionEntry, type CollectionItem, flattenCollection } from './items.ts'
import { type CollectionFilter, DEFAULT_MATCHING, type MatchingStrategy } from './matching.ts'
import { type Step, stepIndex } from './navigation.ts'
import { oncePerTask } from './once.ts'
import { scrollIntoNearestView } from './scrolling.ts'

/** `real`: the highlighted row has the focus. `virtual`: a field keeps it and points at the row. */
export type ListFocus = 'real' | 'virtual'

export interface EngineConfig {
  store: PrimitiveStore<{ highlighted: string | null }>
  focus: ListFocus | (() => ListFocus)
  /** Nothing when the page renders the rows itself. */
  items(): readonly CollectionItem[] | undefined
  /** Rows that stand in for `items` as long as nothing is searched. */
  emptyItems?(): readonly CollectionItem[] | undefined
  showEmpty?(): boolean
  toKey(value: Loose): string
  filter(): CollectionFilter
  rank?(): boolean
  query(): string
  loop(): boolean
  /** Whether a step passes over disabled rows. */
  skipDisabled: boolean
  /** Whether the list is open, or has the focus. */
  active(): boolean
  /** Rows that can't be chosen now although they are enabled. Keys still reach them. */
  blocked?(entry: CollectionEntry): boolean
  onHighlight?(key: string | null, index: number, event?: Event): void
  onLastReached?(): void
  container?(): HTMLElement | null
  /** Nothing outside it is scrolled. */
  scrollRoot?(): HTMLElement | null
  keepInView?(): boolean
  /** A row has come or gone. */
  onRegister?(key: string): void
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

export type CollectionEngine = ReturnType<typeof createCollectionEngine>

export function createCollectionEngine(config: EngineConfig, strategy: MatchingStrategy = DEFAULT_MATCHING) {
  const { store, toKey, skipDisabled } = config
  const rendered = createDomOrderedRegistry<RenderedItem>()
  const typeahead = createTypeahead()
  /** Longer than the elements live: a chosen value keeps its name while the list is closed. */
  const memory = new Map<string, Remembered>()
  let labels = 0
  let registrations = 0

  const hasRealFocus = () => (typeof config.focus === 'function' ? config.focus() : config.focus) === 'real'
  const isRendered = (item: RenderedItem) => rendered.get(item.key) === item

  // Rows -----------------------------------------------------------------------------------------------------------------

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

  const isDisabled = (entry: CollectionEntry) => entry.disabled || Boolean(config.blocked?.(entry))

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

  // Highlight ------------------------------------------------------------------------------------------------------------

  const isReachable = (entry: CollectionEntry) => !skipDisabled || !entry.disabled

  const showRow = (el: HTMLElement) => scrollIntoNearestView(el, config.scrollRoot?.() ?? config.container?.())

  const focusRow = (el: HTMLElement) => {
    if (hasRealFocus() && config.active()) el.focus({ preventScroll: true })
  }

  function highlight(key: string | null, { focus = true, event }: { focus?: boolean; event?: Event } = {}) {
    store.set({ highlighted: key })
    const all = entries()
    const index = all.findIndex((entry) => entry.key === key)
    config.onHighlight?.(key, index, event)
    if (index >= 0 && index === Math.max(0, all.findLastIndex(isReachable))) config.onLastReached?.()
    const el = element(key)
    if (!el?.isConnected) return
    if (focus) focusRow(el)
    if (config.keepInView?.() !== false) showRow(el)
  }

  function stepKey(step: Step, { loop = config.loop() }: { loop?: boolean } = {}): string | null {
    const all = entries()
    const candidates = all.filter(isReachable)
    if (!candidates.length) return null
    const to = (index: number) => candidates[stepIndex(index, step, candidates.length, loop)]!.key
    const { highlighted } = store.get()
    const index = candidates.findIndex(({ key }) => key === highlighted)
    if (index >= 0 || typeof step === 'string') return to(index)
    const place = all.findIndex(({ key }) => key === highlighted)
    if (place < 0) return candidates.at(step > 0 ? 0 : -1)!.key
    // From a row that has become disabled, the next one is a step away in either direction.
    const before = all.slice(0, place).filter(isReachable).length
    return to(step > 0 ? before - 1 : before)
  }

  function move(step: Step, event?: Event) {
    const key = stepKey(step)
    if (key !== null) highlight(key, { event })
  }

  function search(character: string, current: string | null): CollectionEntry | undefined {
    const all = entries()
    const texts = all.map((entry) => (isDisabled(entry) ? '' : entry.label))
    const from = all.findIndex(({ key }) => key === current)
    return all[typeahead(character, texts, from)]
  }

  // Rendered rows --------------------------------------------------------------------------------------------------------

  const isFocusLost = (doc: Document) => {
    const active = activeElementDeep(doc)
    return !active || active === doc.body
  }

  /** A list that is drawn anew gives the person's place back. */
  const observer = new MutationObserver(() => {
    const row = element(store.get().highlighted)
    if (!row?.isConnected || !isFocusLost(row.ownerDocument)) return
    focusRow(row)
    showRow(row)
  })

  /** Thousands of rows may come at once: what can wait is done for all of them together. */
  const fresh: RenderedItem[] = []
  const meetFresh = oncePerTask(() => {
    const parents = new Set<HTMLElement>()
    for (const item of fresh.splice(0)) {
      if (!isRendered(item) || !item.el.isConnected) continue
      labelOfRendered(item)
      parents.add(item.el.parentElement!)
    }
    for (const parent of parents) observer.observe(parent, { childList: true })
  })

  function register(key: string, el: HTMLElement, meta: () => ItemMeta): Cleanup {
    const item: RenderedItem = { key, el, meta, entry: new RenderedEntry(key, meta, () => labelOfRendered(item)) }
    registrations++
    const remove = rendered.add(item)
    const { value, label = memory.get(key)?.label ?? '', keywords, group } = meta()
    remember(key, label, value, keywords, group)
    fresh.push(item)
    meetFresh()
    config.onRegister?.(key)
    const isHighlighted = () => store.get().highlighted === key
    if (hasRealFocus() && isHighlighted() && config.active() && activeElementDeep(el.ownerDocument) !== el) {
      queueMicrotask(() => {
        if (!isHighlighted() || !config.active() || !el.isConnected) return
        focusRow(el)
        showRow(el)
      })
    }

    return () => {
      if (!isRendered(item)) return
      remove()
      registrations++
      if (!rendered.size()) observer.disconnect()
      config.onRegister?.(key)
      if (!isHighlighted()) return
      queueMicrotask(() => {
        // Registered again in the same task: the row was only drawn anew.
        if (rendered.get(key) || dataEntry(key) || !isHighlighted()) return
        store.set({ highlighted: null })
        if (hasRealFocus() && config.active() && isFocusLost(el.ownerDocument)) {
          config.container?.()?.focus({ preventScroll: true })
        }
      })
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
    disabled: isDisabled,
    isItemDisabled: (key: string) => Boolean(find(key)?.disabled),
    highlight,
    move,
    stepKey,
    firstEnabled: () => entries().find((entry) => !isDisabled(entry))?.key ?? null,
    search,
    register,
    typing: typeahead.active,
    resetTyping: typeahead.reset,
    labelOf,
    valueOf: valueOfKey,
    matches,
    listing,
    listingInputs,
    count: () => entries().length,
    groupMatches,
    element,
    labelsVersion: () => labels,
    remember,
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
