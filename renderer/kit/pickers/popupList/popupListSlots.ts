/** The popup of a list: where it stands, and what a screen reader is told of it. */
import { onPartProps } from '#renderer/kit/core/parts/registry.ts'
import type { Attributes, Cleanup, PartRecord, PopupAnchor, PropKinds } from '#renderer/kit/core/types.ts'
import type { PopupWiring } from '#renderer/kit/popup/types.ts'
import type { PopupList } from './createPopupList.ts'
import { LIST_SHEET_SNAP_POINTS } from '#renderer/kit/popup/presentation.ts'
import type { PopupListState } from './popupListState.ts'

/**
 * The same nine names that `Content` in popupListParts.tsx takes out of the element's props; a new
 * one has to be added in both places.
 */
export const listContentProps = {
  side: 'string',
  align: 'string',
  sideOffset: 'number',
  alignOffset: 'number',
  collisionPadding: 'number',
  arrowPadding: 'number',
  container: 'value',
  anchor: 'value',
  keepMounted: 'boolean',
} as const satisfies PropKinds

export type ListPopupInternal = Pick<PopupWiring, 'popup' | 'presentation' | 'preset' | 'contentProps' | 'element'> &
  PopupList

interface ListContentConfig {
  anchor(): HTMLElement | null
  /** A place that takes precedence: a chosen row lies over its trigger. */
  aligned?(): PopupAnchor | null
  initialFocus(): HTMLElement | null | undefined
}

/**
 * Binds the popup's element for as long as it is on the page; the returned cleanup takes all of it
 * back.
 */
export function bindListContent(
  el: HTMLElement,
  part: PartRecord,
  internal: ListPopupInternal,
  { anchor, aligned = () => null, initialFocus }: ListContentConfig,
): Cleanup {
  const { store } = part
  const { popup, presentation, preset, contentProps, element, loadMore } = internal
  const { placement } = preset
  const props = () => contentProps(part.key)
  // The microtask below can come after the cleanup; without this flag it would mark a list as
  // settled that has already gone.
  let bound = true
  // Put off by a microtask so that rows mounted together with the popup can register first;
  // `isEmpty` relies on that.
  queueMicrotask(() => bound && store.set({ settled: true }))
  const stopLoading = loadMore.bind(el)
  const unbind = (presentation ?? popup).bind(el, {
    anchor: () => aligned() ?? (placement?.anchor(el, props().anchor, anchor) as PopupAnchor | null),
    // Without offset, the popup's top lands on the flat rectangle from `alignItemWithTrigger`.
    // Trigger at 200, 30 high, row's middle 60 below the popup's top: 200 + 15 - 60 = 155, and the
    // row's middle lies at 215, like the trigger's.
    position: () =>
      aligned()
        ? { side: 'bottom', align: 'start', sideOffset: 0 }
        : (placement?.options(props(), { align: 'start' }, element('arrow')) ?? {}),
    rendered: (follow) => onPartProps(part, follow),
    initialFocus,
    snapPoints: LIST_SHEET_SNAP_POINTS,
  })
  return () => {
    bound = false
    unbind()
    stopLoading()
    store.set({ settled: false })
  }
}

/** For whichever element is the list: the popup, or a list within it. */
export const listAttrs = ({ multiple, status }: PopupListState, labelledBy: string): Attributes => ({
  'aria-multiselectable': multiple ? 'true' : null,
  'aria-labelledby': labelledBy,
  'aria-busy': status === 'loading' ? 'true' : null,
})
