/** What is chosen in a list: one value, or several in the order in which they were chosen. */
import { deriveStateFromOptions } from '#renderer/kit/core/state/derivations.ts'
import { sameValue } from '#renderer/kit/core/state/equality.ts'
import type { Loose, PrimitiveContext } from '#renderer/kit/core/types.ts'
import type { CollectionEngine } from './engine.ts'
import type { ItemToValue } from './items.ts'
import { oncePerTask } from './once.ts'

/**
 * Keeps the chosen value in the store and answers questions about it by key, through one cached
 * snapshot of the value list, its keys and a set of them. Whether a row is chosen goes by key,
 * unless the options bring their own comparison. `toggled` and `without` only compute a new list:
 * writing it to the store is left to the caller. Labels come from `itemToLabel` or from the list's
 * engine, which `learn` can fill before any row is drawn.
 */
export interface SelectionOptions {
  value?: Loose
  defaultValue?: Loose
  multiple?: boolean
  itemToValue?: ItemToValue
  itemToLabel?(value: Loose): string
  isItemEqualToValue?(itemValue: Loose, value: Loose): boolean
}

export interface SelectionState {
  value: Loose
  /** What a form reset goes back to. */
  initial: Loose
  multiple: boolean
  /** Rises when a chosen value may have another label. */
  labels: number
}

export interface LearnedLabel {
  value: Loose
  label: string
}

/** Given the keys without a label, finds the labels of some. */
export type LabelProvider = (wanted: ReadonlySet<string>) => readonly LearnedLabel[]

export const emptySelection = (multiple: boolean | undefined): Loose => (multiple ? [] : null)

export const valueList = (value: Loose): readonly Loose[] =>
  Array.isArray(value) ? value : value === null || value === undefined ? [] : [value]

/**
 * To several, 'a' becomes ['a'] and null becomes []. To one, ['a', 'b'] keeps only 'a' and []
 * becomes null.
 */
const inForm = (value: Loose, multiple: boolean): Loose =>
  multiple ? valueList(value) : Array.isArray(value) ? (value[0] ?? null) : value

/** The first state of a component that holds a selection. */
export const initialSelection = ({ value, defaultValue, multiple }: SelectionOptions): SelectionState => {
  const initial = defaultValue ?? emptySelection(multiple)
  // Only undefined leaves the choice to `defaultValue`: a `value` of null counts as given and
  // means that nothing is chosen.
  return { value: value === undefined ? initial : value, initial, multiple: Boolean(multiple), labels: 0 }
}

/** What follows the options on every update. */
export const syncSelection = ({ value, defaultValue, multiple }: SelectionOptions): Partial<SelectionState> => ({
  multiple: Boolean(multiple),
  ...(defaultValue !== undefined && { initial: defaultValue }),
  ...(value !== undefined && { value }),
})

interface SelectionConfig<O extends SelectionOptions, S extends SelectionState>
  extends Pick<PrimitiveContext<O, S>, 'store' | 'options'> {
  listbox: CollectionEngine
  toKey(value: Loose): string
}

interface Snapshot {
  value: Loose
  options: SelectionOptions
  list: readonly Loose[]
  keys: readonly string[]
  chosen: ReadonlySet<string>
}

export type SelectionController = ReturnType<typeof createSelectionController>

export function createSelectionController<O extends SelectionOptions, S extends SelectionState>({
  store,
  options,
  listbox,
  toKey,
}: SelectionConfig<O, S>) {
  let snapshot: Snapshot | undefined

  deriveStateFromOptions({ store }, ['value', 'initial'], (patch, state, given: O) => {
    const { multiple } = patch
    if (multiple === undefined || multiple === state.multiple) return undefined
    const initial = inForm(patch.initial ?? state.initial, multiple)
    // A given `value` is the owner's to convert, so then only the reset value changes its form.
    // Otherwise a chosen 'a' becomes ['a'] when `multiple` turns on.
    const converted = given.value === undefined ? { initial, value: inForm(state.value, multiple) } : { initial }
    return converted as Partial<S>
  })

  function current(): Snapshot {
    const { value } = store.get()
    const now = options()
    if (snapshot) {
      if (snapshot.value === value && snapshot.options === now) return snapshot
      // An equal value in a new array keeps the old list, keys and set, so whoever compares them
      // by identity sees no change. Another `itemToValue` makes them anew even for an equal value.
      const isSame = snapshot.options.itemToValue === now.itemToValue && sameValue(snapshot.value, value)
      if (isSame) return (snapshot = { ...snapshot, value, options: now })
    }
    const list = valueList(value)
    const keys = list.map(toKey)
    return (snapshot = { value, options: now, list, keys, chosen: new Set(keys) })
  }

  const values = () => current().list
  const keys = () => current().keys

  /** Whether a chosen value is this row's. */
  const comparerOf = (value: Loose) => {
    const { isItemEqualToValue } = options()
    // Undefined tells the callers to compare keys instead, as they must when the row's value is
    // not known. The row's value goes first, the chosen one second.
    return isItemEqualToValue && value !== undefined ? (each: Loose) => isItemEqualToValue(value, each) : undefined
  }

  function isSelected(key: string, value?: Loose): boolean {
    const isRows = comparerOf(value)
    // The page's own comparison has to try the chosen values one by one, while a key is a single
    // lookup in the set.
    return isRows ? values().some(isRows) : current().chosen.has(key)
  }

  function labelOf(value: Loose): string {
    const { itemToLabel } = options()
    if (itemToLabel) return itemToLabel(value)
    const key = toKey(value)
    // An empty label counts as none: a string value then stands for itself, any other value shows
    // its key.
    return listbox.labelOf(key) || (typeof value === 'string' ? value : key)
  }

  let known: readonly string[] = []

  function labels(): readonly string[] {
    const now = values().map(labelOf)
    // The former array is handed out again while the texts are the same, so its identity changes
    // only with its content.
    if (!sameValue(known, now)) known = now
    return known
  }

  /** Who shows the chosen labels looks again. */
  const queueLabels = oncePerTask(() => store.set({ labels: listbox.labelsVersion() } as Partial<S>))

  const isNamed = (key: string) => Boolean(listbox.labelOf(key))

  let learned = false

  /** Names chosen values before their rows have ever been drawn. Only the first call counts. */
  function learn(provide: LabelProvider): boolean {
    // With `itemToLabel` the engine's labels are not used, and returning here does not use up the
    // one call that counts.
    if (learned || options().itemToLabel) return false
    // Set before the provider is asked: a call that finds nothing, or needs nothing, is also the
    // last.
    learned = true
    const wanted = new Set(keys().filter((key) => !isNamed(key)))
    const found = wanted.size ? provide(wanted) : []
    for (const { value, label } of found) listbox.remember(toKey(value), label, value)
    return found.length > 0
  }

  const without = (key: string): readonly Loose[] => values().filter((value) => toKey(value) !== key)

  function toggled(key: string, value: Loose): readonly Loose[] {
    // Appended at the end, which keeps the order of choosing. `multiple` is not looked at: with
    // 'a' chosen, toggling 'b' gives ['a', 'b'] in either mode.
    if (!isSelected(key, value)) return [...values(), value]
    const isRows = comparerOf(value)
    return isRows ? values().filter((each) => !isRows(each)) : without(key)
  }

  return {
    values,
    keys,
    keysOf: (value: Loose): readonly string[] => valueList(value).map(toKey),
    isSelected,
    labelOf,
    labels,
    queueLabels,
    learn,
    /** Whether a chosen value still waits for its label, or with `all` whether anything is chosen. */
    needsItems: (all = false) => (all ? keys().length > 0 : keys().some((key) => !isNamed(key))),
    toggled,
    without,
    empty: () => emptySelection(store.get().multiple),
  }
}
