/** What choosing an item does: actions that may take a while, checks, and the values of radio items. */
import { changeSourceOf, withChangeSource } from '#renderer/kit/core/state/source.ts'
import type { ChangeDetails, PrimitiveContext, PrimitiveStore } from '#renderer/kit/core/types.ts'
import type { MenuActions, MenuApi, MenuOptions, MenuState } from './types.ts'

type Store = PrimitiveStore<Pick<MenuState, 'pending' | 'error'>>

/** Keeps the key among the busy ones until the promise has settled. A failure is kept for the item to show. */
export function trackPendingAction(store: Store, key: string, promise: PromiseLike<unknown>, onDone?: () => void) {
  // A key may be in the list more than once, one entry for each promise still running.
  store.set({ pending: [...store.get().pending, key] })
  const settle = () => {
    // Read when the promise settles, since others may have come or gone by then. From a, b, a the
    // end of one a leaves b, a: the item is still busy.
    const { pending } = store.get()
    return pending.toSpliced(pending.indexOf(key), 1)
  }
  // `onDone` runs on success alone, and only after the key has left the list.
  promise.then(
    () => {
      store.set({ pending: settle() })
      onDone?.()
    },
    (reason) => store.set({ pending: settle(), error: { key, reason } }),
  )
}

/**
 * Checkboxes and radio groups share one `values` object. The prefix keeps a group named size,
 * stored as "radio:size", apart from a checkbox of that name.
 */
export const radioKey = (group: string) => `radio:${group}`

interface ActionNeeds {
  root(): MenuApi
  /** Rises with every close. */
  generation(): number
}

export function createMenuActions(
  { store, options, props }: PrimitiveContext<MenuOptions, MenuState>,
  { root, generation }: ActionNeeds,
): MenuActions {
  const detailsOf = (reason: string, event: Event | undefined, extra: object = {}): ChangeDetails =>
    withChangeSource({ reason, event, ...extra }, changeSourceOf(reason, event))

  const keep = (key: string, value: boolean | string) => store.set({ values: { ...store.get().values, [key]: value } })

  /** The one who is asked first may spare the other the question. */
  function agreed(asks: (() => ChangeDetails)[]): boolean {
    return asks.every((ask) => !ask().canceled)
  }

  const actions: MenuActions = {
    // A value given from outside wins, then the one kept here, then the default. A kept false
    // therefore beats a default of true.
    checkboxValue: ({ checked, value = '', defaultChecked = false }) =>
      checked ?? (store.get().values[value] as boolean | undefined) ?? defaultChecked,

    radioValue(group) {
      const { value, defaultValue } = props('radio-group', group) ?? {}
      return value ?? store.get().values[radioKey(group)] ?? defaultValue ?? null
    },

    setCheckbox(item, event, reason = 'item-press') {
      const { value = '', checked, onCheckedChange } = item
      const next = !actions.checkboxValue(item)
      // The callback runs before the details are returned, so `agreed` sees whether it has
      // cancelled them.
      const ask = (callback: MenuOptions['onCheckedChange'], extra?: object) => () => {
        const details = detailsOf(reason, event, extra)
        callback?.(next, details)
        return details
      }
      if (!agreed([ask(onCheckedChange), ask(root().options().onCheckedChange, { value })])) return false
      // A controlled item keeps nothing here; its owner has to pass the new value back.
      if (checked === undefined) keep(value, next)
      return true
    },

    setRadio(group, value, event, reason = 'item-press') {
      // Choosing the value that is already set asks nobody and reports no change.
      if (actions.radioValue(group) === value) return false
      const own = props('radio-group', group) ?? {}
      const ask = (callback: MenuOptions['onValueChange'], extra?: object) => () => {
        const details = detailsOf(reason, event, extra)
        callback?.(value, details)
        return details
      }
      if (!agreed([ask(own.onValueChange), ask(root().options().onValueChange, { group })])) return false
      if (own.value === undefined) keep(radioKey(group), value)
      return true
    },

    action(value, event) {
      // An item without a value still closes the whole tree, just without calling `onAction`.
      if (value !== undefined) root().runAction(value, event)
      root().hide({ reason: 'item-press', event, focus: 'unless-moved' })
    },
    runAction: (value, event) => options().onAction?.(value, { event }),

    wait(key, promise, done) {
      // If the menu closes while the promise runs, say from generation 2 to 3, `done` is skipped,
      // even if the menu is open again by then. The key still leaves the pending list.
      const before = generation()
      trackPendingAction(store, key, promise, () => {
        if (generation() === before) done()
      })
    },
    isPending: (key) => store.get().pending.includes(key),
    // An item clears only its own error, never one that another has reported since.
    clearError(key) {
      if (store.get().error?.key === key) store.set({ error: null })
    },
  }
  return actions
}
