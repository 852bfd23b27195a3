/**
 * What every list of the kit has in common: which rows there are, which of them is highlighted, and where a key or a typed
 * letter leads.
 */
import { activeElementDeep } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup, PrimitiveStore } from '#renderer/kit/core/types.ts'
import { createTypeahead } from '#renderer/kit/overlay/typeahead.ts'
import type { CollectionEntry } from './items.ts'
import { DEFAULT_MATCHING, type MatchingStrategy } from './matching.ts'
import { type Step, stepIndex } from './navigation.ts'
import { oncePerTask } from './once.ts'
import { createRows, type ItemMeta, type RowsConfig } from './rows.ts'
import { scrollIntoNearestView } from './scrolling.ts'

/** `real`: the highlighted row has the focus. `virtual`: a field keeps it and points at the row. */
export type ListFocus = 'real' | 'virtual'

export interface EngineConfig extends RowsConfig {
  store: PrimitiveStore<{ highlighted: string | null }>
  focus: ListFocus | (() => ListFocus)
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

export type CollectionEngine = ReturnType<typeof createCollectionEngine>

export function createCollectionEngine(config: EngineConfig, strategy: MatchingStrategy = DEFAULT_MATCHING) {
  const { store, skipDisabled } = config
  const { add, hasRendered, isKnown, ...rows } = createRows(config, strategy)
  const { entries, element } = rows
  const typeahead = createTypeahead()

  const hasRealFocus = () => (typeof config.focus === 'function' ? config.focus() : config.focus) === 'real'
  const isDisabled = (entry: CollectionEntry) => entry.disabled || Boolean(config.blocked?.(entry))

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

  // Rows that come and go ------------------------------------------------------------------------------------------------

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

  const fresh = new Set<HTMLElement>()
  const observeFresh = oncePerTask(() => {
    const parents = new Set([...fresh].map((el) => el.isConnected && el.parentElement))
    fresh.clear()
    for (const parent of parents) if (parent) observer.observe(parent, { childList: true })
  })

  function register(key: string, el: HTMLElement, meta: () => ItemMeta): Cleanup {
    const remove = add(key, el, meta)
    fresh.add(el)
    observeFresh()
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
      if (!remove()) return
      if (!hasRendered()) observer.disconnect()
      config.onRegister?.(key)
      if (!isHighlighted()) return
      queueMicrotask(() => {
        // Registered again in the same task: the row was only drawn anew.
        if (isKnown(key) || !isHighlighted()) return
        store.set({ highlighted: null })
        if (hasRealFocus() && config.active() && isFocusLost(el.ownerDocument)) {
          config.container?.()?.focus({ preventScroll: true })
        }
      })
    }
  }

  return {
    ...rows,
    disabled: isDisabled,
    firstEnabled: () => entries().find((entry) => !isDisabled(entry))?.key ?? null,
    highlight,
    move,
    stepKey,
    search,
    typing: typeahead.active,
    resetTyping: typeahead.reset,
    register,
  }
}
