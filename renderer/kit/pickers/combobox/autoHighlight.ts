/** Highlights a row before the person has, so that Enter takes it: the first that matches, or always one. */
import type { PrimitiveContext } from '#renderer/kit/core/types.ts'
import { oncePerTask } from '#renderer/kit/collection/once.ts'
import type { PopupList } from '#renderer/kit/pickers/popupList/createPopupList.ts'
import type { ComboboxOptions, ComboboxState } from './comboboxState.ts'

interface AutoHighlightNeeds extends Pick<PopupList, 'listbox' | 'isSelected'> {
  filterQuery(): string
}

export function createAutoHighlight(
  { store, options, onOptions, onDestroy }: PrimitiveContext<ComboboxOptions, ComboboxState>,
  { listbox, isSelected, filterQuery }: AutoHighlightNeeds,
) {
  /** The row that was last highlighted here, as long as nobody has moved on from it. */
  let last: string | null = null
  let highlighting = false

  function findKey(): string | null {
    const { autoHighlight } = options()
    if (!autoHighlight) return null
    if (filterQuery()) return listbox.firstEnabled()
    if (autoHighlight !== 'always') return null
    const chosen = listbox.entries().find((entry) => !listbox.disabled(entry) && isSelected(entry.key, entry.value))
    return chosen?.key ?? listbox.firstEnabled()
  }

  /** `forced`: the person has typed, so that what was highlighted before no longer counts. */
  function settle(forced = false) {
    const { highlighted } = store.get()
    const isThere = highlighted !== null && listbox.entry(highlighted) !== undefined
    const key = findKey()
    highlighting = true
    if (key !== null && (forced || !isThere || highlighted === last)) {
      if (key !== highlighted) listbox.highlight(key)
      last = key
    } else if (!isThere && highlighted !== null) listbox.highlight(null)
    highlighting = false
  }

  const settleSoon = oncePerTask(() => {
    if (store.get().open) settle()
  })

  let option = options().autoHighlight
  onOptions(({ autoHighlight }) => {
    if (autoHighlight !== option) settleSoon()
    option = autoHighlight
  })

  let seen = store.get()
  onDestroy(
    store.subscribe(() => {
      const [before, now] = [seen, store.get()]
      seen = now
      if (now.highlighted !== before.highlighted && !highlighting) last = null
      if (now.items !== before.items || now.mounts !== before.mounts) settleSoon()
    }),
  )

  return {
    settle,
    forget() {
      last = null
    },
  }
}
