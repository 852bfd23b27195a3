/** What a command list does: it runs the highlighted row, and opens pages of further rows. */
import { announceWhilePending } from '#renderer/kit/core/parts/pending.ts'
import { isApplePlatform, newSelectEvent } from '#renderer/kit/core/page/dom.ts'
import { isThenable } from '#renderer/kit/core/state/action.ts'
import type { Cleanup, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { collectShortcuts, findCollectionItem, itemKeyOf } from '#renderer/kit/collection/items.ts'
import { clickLink } from '#renderer/kit/collection/listKeys.ts'
import { optionIdOf } from '#renderer/kit/collection/listParts.ts'
import { matchModeOf } from '#renderer/kit/collection/matching.ts'
import { listNavigationStep } from '#renderer/kit/collection/navigation.ts'
import { registerShortcut } from '#renderer/kit/overlay/shortcuts.ts'
import { bindShortcut, findPartShortcut } from '#renderer/kit/popup/partShortcuts.ts'
import { commandListController, type Details } from './commandList.ts'
import type { CommandItemProps, CommandOptions, CommandState } from './commandState.ts'

export type CommandApi = ReturnType<typeof createCommandController>

export function createCommandController(ctx: PrimitiveContext<CommandOptions, CommandState>) {
  // `store` holds the state; `options` is called at each use, so the latest props are read and not
  // those of the first render.
  const { store, options } = ctx
  const list = commandListController(ctx)
  const { listbox, set, setValue, causes } = list

  // Query and pages --------------------------------------------------------------------------------------------------------

  function setQuery(query: string, { reason = 'imperative', event }: Details = {}): boolean {
    // The cause is noted before the change, so whoever reacts to the change can already read it.
    // If nothing changed, the former cause is put back, as it still explains the current query.
    const before = causes.query
    causes.query = { reason, event }
    const changed = set('query', query, { reason, event })
    if (!changed) causes.query = before
    return changed
  }

  function setPages(pages: readonly string[], { reason = 'imperative', event }: Details = {}): boolean {
    // Same order as in `setQuery`: cause first, and undone when the pages stay as they are.
    const before = causes.pages
    causes.pages = { reason, event }
    const changed = set('pages', pages, { reason, event })
    if (!changed) causes.pages = before
    return changed
  }

  /** Each page begins with an empty search, and going back brings back what was typed there. */
  function push(page: string, details: Details = {}): boolean {
    // Read before the pages change, since the query that belongs to the current level has to be
    // kept.
    const { pages, query, queries } = store.get()
    if (!setPages([...pages, page], details)) return false
    // `queries[n]` is what was typed at depth n. Pushing "theme" with "th" typed at the top gives
    // pages ["theme"], queries ["th"] and an empty query. The slice drops entries deeper than the
    // page being left.
    store.set({ queries: [...queries.slice(0, pages.length), query] })
    setQuery('', details)
    return true
  }

  function pop(details: Details = {}): boolean {
    const { pages, queries } = store.get()
    // At the top there is nothing to go back to, and the caller learns so from false.
    if (!pages.length || !setPages(pages.slice(0, -1), details)) return false
    const depth = pages.length - 1
    store.set({ queries: queries.slice(0, depth) })
    // With pages ["theme"] and queries ["th"] the depth is 0, so "th" returns and `queries`
    // becomes empty. The fallback serves pages that were not opened through `push` and have no
    // stored query.
    setQuery(queries[depth] ?? '', details)
    return true
  }

  // Running ----------------------------------------------------------------------------------------------------------------

  const dataItem = (key: string) =>
    findCollectionItem(store.get().items ?? [], key) ?? findCollectionItem(options().emptyItems ?? [], key)

  function run(key: string, { event, reason = 'item-press' }: Details = {}): void {
    // A row may be known by its mounted part, by its data or by both. Data alone is enough, which
    // lets a shortcut run a row that isn't drawn. A key that neither knows is ignored.
    const part: CommandItemProps | undefined = ctx.props('item', key)
    const data = dataItem(key)
    if (!part && !data) return
    // A row that is still pending is refused like a disabled one, so pressing twice starts its
    // work once. Only a click is prevented: otherwise the browser would follow the link of a
    // refused row.
    if (part?.disabled || data?.disabled || store.get().pending.includes(key)) {
      if (event?.type === 'click') event.preventDefault()
      return
    }
    // A new run clears the row's own error; that of another row stays.
    if (store.get().error?.key === key) store.set({ error: null })
    // `onInputKeyDown` has already prevented its event, which would look as if the row had
    // refused. Such an event is replaced by a fresh one, so `defaultPrevented` below speaks for
    // `onSelect` alone.
    const select = event && !event.defaultPrevented ? event : newSelectEvent()
    const results = [part?.onSelect?.(select)]
    if (!select.defaultPrevented) {
      // The page named by the part comes first. Otherwise a data row with `items` opens a page
      // under its own key, and `onAction` isn't called for a row that opens a page.
      const page = part?.page ?? (data?.items && itemKeyOf(data.value))
      if (page !== undefined) push(page, { reason, event })
      else results.push(options().onAction?.(key, { event }))
    }
    // Only results that can be waited for make the row busy; `onSelect` and `onAction` may both
    // return one.
    const waiting = results.filter(isThenable)
    if (waiting.length) follow(key, waiting)
  }

  function follow(key: string, results: PromiseLike<unknown>[]) {
    // Reads the store when the work ends, as other rows may have started or finished since.
    const done = () => store.set({ pending: store.get().pending.filter((other) => other !== key) })
    store.set({ pending: [...store.get().pending, key] })
    // The first failure ends the wait, even if the other promise is still open. The row stops
    // being busy before its error is set.
    Promise.all(results).then(done, (reason) => {
      done()
      store.set({ error: { key, reason } })
    })
  }

  announceWhilePending(ctx, () => store.get().pending.length > 0)

  // Keys -------------------------------------------------------------------------------------------------------------------

  function onInputKeyDown(event: KeyboardEvent) {
    const { value, query, pages } = store.get()
    // Alt+ArrowUp is not taken as a step in the list.
    const step = event.altKey && event.key === 'ArrowUp' ? undefined : listNavigationStep(event, isApplePlatform())
    // Asks the field itself and not the state, so Backspace goes back only if there is no
    // character left to delete.
    const isEmpty = !(event.target as HTMLInputElement).value
    if (step !== undefined) {
      // Prevented even when there is no row to go to, so the caret doesn't jump within the text.
      event.preventDefault()
      const key = listbox.stepKey(step)
      if (key === null) return
      // The step led to the row that is already highlighted, as in a list with one row. Its value
      // wouldn't change, so the highlight is renewed directly.
      if (key === value) listbox.highlight(key, { event })
      else setValue(key, { reason: 'list-navigation', event })
    } else if (event.key === 'Enter' && value !== null) {
      event.preventDefault()
      // A link gets a real click, which runs the row by way of `press`. Calling `run` here as well
      // would do its work twice.
      if (!clickLink(listbox.element(value))) run(value, { event })
    } else if (event.key === 'Escape' && (query || pages.length)) {
      // Takes one thing back per press, the text before the page. With neither, the event is left
      // alone for whatever surrounds the list, such as a dialog.
      event.preventDefault()
      const details = { reason: 'escape-key', event }
      if (query) setQuery('', details)
      else pop(details)
    } else if (event.key === 'Backspace' && isEmpty && pages.length) {
      event.preventDefault()
      pop({ reason: 'back', event })
    }
  }

  // Shortcuts --------------------------------------------------------------------------------------------------------------

  const runByKeys = (key: string) => (event: KeyboardEvent) => run(key, { reason: 'shortcut', event })

  /** Rows given as data have their keys also while they are filtered away, or on a page that isn't open. */
  function bindDataShortcuts(root: HTMLElement): Cleanup {
    // The rows whose shortcuts are bound at present, compared by identity.
    let items: CommandState['items']
    let unregister: Cleanup[] = []
    const release = () => {
      for (const each of unregister) each()
    }
    const update = () => {
      // The store tells of each change, also of each typed letter. Shortcuts are bound anew only
      // when the page gives another array.
      if (store.get().items === items) return
      items = store.get().items
      // The old keys go first, or a row that is in both arrays would be registered twice.
      release()
      unregister = collectShortcuts(items ?? []).map(({ value, shortcut }) =>
        registerShortcut(shortcut, runByKeys(itemKeyOf(value)), { layer: root }),
      )
    }
    update()
    const stop = store.subscribe(update)
    // Stops listening before releasing, so no later change can register keys again.
    return () => {
      stop()
      release()
    }
  }

  const bindItemShortcut = (el: HTMLElement, key: string, subscribe: (listener: () => void) => Cleanup): Cleanup => {
    // Asked for again on changes, through `subscribe`. A row from data gives no chord, because
    // `bindDataShortcuts` has bound it and one press would run it twice.
    const chord = () => {
      const props: CommandItemProps | undefined = ctx.props('item', key)
      return props?.data || dataItem(key)?.shortcut ? undefined : props?.shortcut
    }
    return bindShortcut(chord, runByKeys(key), { layer: el }, subscribe)
  }

  return {
    id: ctx.id,
    getValue: () => store.get().value,
    setValue,
    getQuery: () => store.get().query,
    setQuery,
    getPages: () => store.get().pages,
    setPages,
    push,
    pop,
    /** The highlighted row, unless another is named. */
    run(key = store.get().highlighted) {
      // This calls the function `run` from above, not the method itself. With nothing highlighted,
      // nothing runs.
      if (key !== null) run(key)
    },
    focus: () => ctx.element('input')?.focus({ preventScroll: true }),
    internal: {
      ...list,
      keyOf: itemKeyOf,
      run,
      // Hands the click on, so that `run` can keep the link of a refused row from being followed.
      press: (key: string, event: MouseEvent) => run(key, { event }),
      typed: (input: HTMLInputElement, event: Event) => setQuery(input.value, { reason: 'input-change', event }),
      onInputKeyDown,
      bindDataShortcuts,
      bindItemShortcut,
      shortcutOf: (el: Element) => findPartShortcut(ctx, 'item', el),
      /** What belongs to no page is on all of them. */
      onCurrentPage: ({ pages }: CommandState, page: string | undefined) => page === undefined || page === pages.at(-1),
      filterQuery: () => store.get().query,
      matchQuery: () => store.get().query,
      matchMode: () => matchModeOf(list.filter()),
      // Rows written by the page aren't counted until they have registered. Before `settled`, a
      // count of zero therefore doesn't mean that the list is empty, unless `items` says what
      // there is.
      isEmpty: ({ items, settled }: CommandState) => Boolean(items || settled) && !listbox.count(),
      itemCount: listbox.count,
      activeDescendant({ highlighted }: CommandState): string | null {
        // A highlighted row may have no element in the document, for instance while it isn't
        // drawn. The field then names no row instead of an id that leads nowhere.
        return highlighted !== null && listbox.element(highlighted)?.isConnected
          ? optionIdOf(ctx.id, highlighted)
          : null
      },
    },
  }
}
