/** Which row of a command list is highlighted, and how that follows typing, keys, and rows that come and go. */
import { createControlledSetter } from '#renderer/kit/core/state/change.ts'
import type { ChangeReason, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { announceResults } from '#renderer/kit/collection/announceResults.ts'
import { createCollectionEngine } from '#renderer/kit/collection/engine.ts'
import { createHover } from '#renderer/kit/collection/hover.ts'
import { itemKeyOf, itemsAtPath } from '#renderer/kit/collection/items.ts'
import { deriveListing } from '#renderer/kit/collection/listing.ts'
import { createLoadMore } from '#renderer/kit/collection/loadMore.ts'
import { type CollectionFilter, fuzzyScore } from '#renderer/kit/collection/matching.ts'
import { oncePerTask } from '#renderer/kit/collection/once.ts'
import type { CommandOptions, CommandState } from './commandState.ts'

export type Details = Partial<ChangeReason>

/**
 * Keeps `value`, which the page may control, in step with `highlighted`, which the engine moves.
 * Changes go through `setValue` into the store; `followState` hears of them there and moves the
 * highlight after them. Whoever changes the query or the pages leaves the reason in `causes`
 * beforehand.
 */
export function commandListController(ctx: PrimitiveContext<CommandOptions, CommandState>) {
  const { store, options } = ctx
  const set = createControlledSetter(ctx)

  /** Nothing while the page renders the rows itself. */
  const pageItems = () => {
    const { items, pages } = store.get()
    return itemsAtPath(items, pages)
  }

  const filter = (): CollectionFilter => options().filter ?? 'fuzzy'
  // "fuzzy" becomes the function `fuzzyScore`, while a name such as "contains" is passed on as it
  // is. `rank` goes by that type, so it is true for "fuzzy" and false for "contains".
  const scoring = () => (filter() === 'fuzzy' ? fuzzyScore : filter())

  // These are functions because `listbox` is declared further down and needs `loadMore` itself;
  // reading it here at once would throw.
  const loadMore = createLoadMore({
    count: () => listbox.count(),
    status: () => store.get().status,
    query: () => store.get().query,
    onLoadMore: () => options().onLoadMore,
  })

  const { hover, hovering } = createHover((key, event) => {
    if (key !== store.get().highlighted && !listbox.isItemDisabled(key)) setValue(key, { reason: 'item-hover', event })
  })

  const listbox = createCollectionEngine({
    store,
    focus: 'virtual',
    items: pageItems,
    // Suggestions belong to the first level and are left out as soon as a page is open.
    emptyItems: () => (store.get().pages.length ? undefined : options().emptyItems),
    toKey: itemKeyOf,
    filter: scoring,
    rank: () => typeof scoring() === 'function',
    query: () => store.get().query,
    loop: () => options().loop ?? true,
    skipDisabled: true,
    active: () => true,
    container: () => ctx.element('list', ''),
    keepInView: () => !hovering(),
    onLastReached: loadMore.reached,
    onRegister: oncePerTask(() => store.set({ mounts: store.get().mounts + 1 })),
  })
  deriveListing(ctx, listbox)
  announceResults({
    store,
    onDestroy: ctx.onDestroy,
    query: () => store.get().query,
    count: listbox.count,
    loading: () => store.get().status === 'loading',
    shown: () => true,
    silent: () => ctx.element('status') !== null,
    announcement: () => options().announcement,
  })

  // Highlight ------------------------------------------------------------------------------------------------------------

  const isAutomatic = () => options().autoHighlight !== false

  // `index` is the place among the rows listed now, or -1 for null and for a key that isn't
  // listed.
  function setValue(value: string | null, { reason = 'imperative', event }: Details = {}): boolean {
    const index = listbox.entries().findIndex(({ key }) => key === value)
    return set('value', value, { reason, event, index })
  }

  /**
   * Gives the highlight its place among the rows that are there now; with `reset` that is the first. Without a cause nobody
   * is told: the list has only just learned of its rows.
   */
  function settle(cause?: Details, reset = false) {
    const { highlighted, settled } = store.get()
    // Rows that the page renders must have had time to register; before that, a highlighted row
    // would look as if it had left.
    if (!pageItems() && !settled) return
    const stays = highlighted !== null && listbox.entry(highlighted) !== undefined
    // With c highlighted among a, b and c, a plain call changes nothing, while `reset` goes to a,
    // provided that autoHighlight is on.
    if (stays && !(reset && isAutomatic())) return
    const pick = isAutomatic() ? listbox.firstEnabled() : null
    if (pick === highlighted) return
    if (cause) setValue(pick, cause)
    else if (options().value === undefined) store.set({ value: pick })
  }

  /** Why query and pages are about to change. A page that controls them gives them back later. */
  const causes: Partial<Record<'query' | 'pages', Details>> = {}

  // A cause is removed as it is read, so it can't be given to a later change. The fallback `{}` is
  // truthy and still counts as a cause in `settle`, which then reports the change as "imperative".
  function takeCause(key: 'query' | 'pages'): Details {
    const cause = causes[key] ?? {}
    delete causes[key]
    return cause
  }

  /** Set while the rows of a page that was just opened are still to come. */
  let opened: Details | undefined
  let seen = store.get()

  function settleOpened() {
    const cause = opened
    opened = undefined
    settle(cause, true)
  }

  // `seen` moves on before anything is written: `settle` may change the store and lead back here,
  // and that inner call must not find the same change again.
  function followState() {
    const [before, now] = [seen, store.get()]
    seen = now
    const changed = (key: keyof CommandState) => now[key] !== before[key]
    if (changed('pages')) {
      opened = takeCause('pages')
      // Rows from `items` are known at once. Those the page renders arrive later, and the next
      // change of `mounts` settles them.
      if (pageItems()) settleOpened()
    }
    if (changed('query')) settle(takeCause('query'), true)
    else if (opened) {
      if (changed('mounts')) settleOpened()
    } else if (changed('items') || changed('settled') || changed('mounts')) {
      settle(before.highlighted === null ? undefined : { reason: 'item-removed' })
    }
    // Read anew, because `settle` may have changed the value since `now` was taken.
    const { value, highlighted } = store.get()
    if (value !== highlighted) listbox.highlight(value)
  }

  let automatic = isAutomatic()
  ctx.onOptions(() => {
    if (automatic === isAutomatic()) return
    automatic = isAutomatic()
    queueMicrotask(() => settle({}))
  })
  // Subscribed before the first `settle`, so that the value it writes is highlighted too.
  ctx.onDestroy(store.subscribe(followState))
  if (seen.value !== null) listbox.highlight(seen.value)
  settle()

  return { listbox, loadMore, filter, set, setValue, causes, hover }
}
