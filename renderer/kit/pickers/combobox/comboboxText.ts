/** What stands in the field: the label of what is chosen, until the person types. */
import { createControlledSetter, PrimitiveObserver } from '#renderer/kit/core/state/change.ts'
import { deriveStateFromOptions } from '#renderer/kit/core/state/derivations.ts'
import { changeSourceOf, withChangeSource } from '#renderer/kit/core/state/source.ts'
import type { Loose, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { itemKeyOf, walkCollection } from '#renderer/kit/collection/items.ts'
import { valueList } from '#renderer/kit/collection/selection.ts'
import type { Details } from '#renderer/kit/pickers/popupList/createPopupList.ts'
import type { ComboboxOptions, ComboboxState } from './comboboxState.ts'

/** Nothing with several values: they are shown beside the field. */
export function queryTextOf(
  { multiple, itemToLabel, itemToValue, items = [] }: ComboboxOptions,
  value: Loose,
  labelOf: (key: string) => string | undefined = () => undefined,
): string {
  const [first] = valueList(value)
  if (multiple || first === undefined) return ''
  if (itemToLabel) return itemToLabel(first)
  const key = itemKeyOf(first, itemToValue)
  const row = [...walkCollection(items)].find((each) => itemKeyOf(each.value, itemToValue) === key)
  return row?.label ?? (labelOf(key) || (typeof first === 'string' ? first : key))
}

interface TextNeeds {
  keyOf(value: Loose): string
  labelOf(key: string): string | undefined
}

export function createComboboxText(
  ctx: PrimitiveContext<ComboboxOptions, ComboboxState>,
  { keyOf, labelOf }: TextNeeds,
) {
  const { id, store, options } = ctx
  const set = createControlledSetter(ctx)
  /** While a chosen value is on its way, the text waits for it. */
  let choosing = false
  /** A text that has come with a value from the page, and that the page hasn't heard of yet. */
  let rewritten: string | undefined

  const textOf = (value: Loose, given = options()) => queryTextOf(given, value, labelOf)
  const textOfValue = () => textOf(store.get().value)
  const followsValue = ({ dirty, multiple }: ComboboxState) => !dirty && !multiple && !choosing

  /** Its label wasn't known yet. */
  const isCalledByKey = (state: ComboboxState) =>
    options().query === undefined &&
    followsValue(state) &&
    valueList(state.value).length > 0 &&
    state.query === keyOf(state.value)

  /** `dirty`: typed, and not yet settled into a value. */
  function write(query: string, { reason = 'imperative', event }: Details, dirty = false): boolean {
    store.set({ dirty })
    return set('query', query, { reason, event })
  }

  deriveStateFromOptions(ctx, ['query'], (patch, state, given: ComboboxOptions) => {
    if (given.query !== undefined || !followsValue(state)) return undefined
    if (patch.value !== undefined && keyOf(patch.value) !== keyOf(state.value)) {
      const query = textOf(patch.value, given)
      rewritten = query === state.query ? undefined : query
      return { query }
    }
    const hasNewRows = patch.items !== state.items && isCalledByKey(state)
    return hasNewRows ? { query: textOf(state.value, given) } : undefined
  })

  function report(query: string) {
    const reason = 'imperative'
    const details = withChangeSource({ reason }, changeSourceOf(reason))
    options().onQueryChange?.(query, details)
    PrimitiveObserver.change?.(id, 'query', query, details, query)
  }

  let seen = store.get()
  ctx.onDestroy(
    store.subscribe(() => {
      const [before, now] = [seen, store.get()]
      seen = now
      if (now.value !== before.value) {
        const text = rewritten
        rewritten = undefined
        if (text !== undefined && text === now.query) report(text)
        else if (followsValue(now)) write(textOfValue(), {})
      } else if (now.labels !== before.labels && isCalledByKey(now)) write(textOfValue(), {})
    }),
  )

  return {
    write,
    textOf,
    /** Before the field is drawn for the first time: nobody needs to be told. */
    nameValue() {
      if (isCalledByKey(store.get())) store.set({ query: textOfValue() }, true)
    },
    textOfValue,
    whileChoosing<Result>(run: () => Result): Result {
      choosing = true
      try {
        return run()
      } finally {
        choosing = false
      }
    },
  }
}
