/** The parts of a combobox, for pages that lay it out themselves. */
import { type ReactNode, useContext, useState } from 'react'
import { createParts, type PartElementProps } from '#renderer/kit/core/react/createParts.ts'
import { useRootHandle } from '#renderer/kit/core/react/handle.ts'
import { PopupHeaderContext } from '#renderer/kit/core/react/popupPieces.ts'
import { portalTo } from '#renderer/kit/core/react/portal.ts'
import { renderPart } from '#renderer/kit/core/react/renderPart.ts'
import { renderFieldControl, useFieldControl } from '#renderer/kit/collection/fieldControl.ts'
import type { CollectionItem } from '#renderer/kit/collection/items.ts'
import { DataItemList } from '#renderer/kit/pickers/DataItemList.tsx'
import { type ItemProps, renderItemPart } from '#renderer/kit/pickers/itemPart.ts'
import { ListPopup, type ListPopupProps, PopupListRoot } from '#renderer/kit/pickers/popupList/popupListParts.tsx'
import { combobox } from './comboboxDefinition.ts'
import type { ComboboxOptions } from './comboboxState.ts'

/**
 * Each key names a part as the definition knows it, and each value is the element drawn unless the
 * page renders another. Input, list, item and empty are missing here because they need more than
 * an element, and are written out below.
 */
export const {
  Label: ComboboxLabel,
  Trigger: ComboboxTrigger,
  ItemIndicator: ComboboxItemIndicator,
  Group: ComboboxGroup,
  GroupLabel: ComboboxGroupLabel,
  Separator: ComboboxSeparator,
  Status: ComboboxStatus,
  Clear: ComboboxClear,
  Arrow: ComboboxArrow,
} = createParts(combobox, {
  label: 'label',
  trigger: 'button',
  'item-indicator': 'span',
  group: 'div',
  'group-label': 'div',
  separator: 'div',
  status: 'div',
  clear: 'button',
  arrow: 'div',
})

export const ComboboxItem = (props: ItemProps): ReactNode => renderItemPart(combobox, props)

export interface ComboboxRootProps extends ComboboxOptions {
  children?: ReactNode
}

/**
 * Built once for the module, so each root hands over the same set at each render.
 */
const notInLabels = new Set([ComboboxItemIndicator])

/**
 * The context holds the whole pair of element and setter. The element starts as null, and
 * `ComboboxInput` reads it to learn where to stand. `primitive`, `popup` and `notInLabels` come
 * after the spread, so props of the page can't replace them.
 */
export const ComboboxRoot = (props: ComboboxRootProps): ReactNode => (
  <PopupHeaderContext value={useState<Element | null>(null)}>
    <PopupListRoot {...props} primitive={combobox} popup={ComboboxPopup} notInLabels={notInLabels} />
  </PopupHeaderContext>
)

/** While the list is a sheet, it stands there. */
export function ComboboxInput({ render, ...props }: PartElementProps<'input'>): ReactNode {
  // Both hooks run before anything is drawn, so their order is the same whether there is a header
  // or not.
  const field = useFieldControl()
  const [header] = useContext(PopupHeaderContext)
  const draw = renderFieldControl(field, 'input', render)
  // `render` has to follow the spread: it already wraps the page's own `render` with what the
  // field control adds. `header` is null until an element has been put into the context, and
  // putting it there draws the input anew.
  return portalTo(renderPart(combobox, 'input', {}, { ...props, render: draw }, 'input'), header)
}

/** Without children: the rows that were given as data. */
export const ComboboxPopup = ({ children = drawList, ...props }: ListPopupProps): ReactNode => (
  <ListPopup {...props} primitive={combobox}>
    {children}
  </ListPopup>
)

/**
 * Without rows this is false, which React draws as nothing, so no empty list is left in the popup.
 */
const drawList = ({ items }: { items: readonly CollectionItem[] }) => items.length > 0 && <ComboboxList />

export function ComboboxList({ children, ...props }: PartElementProps<'div'>): ReactNode {
  // Null counts as no children here, while `false` is kept and leaves the list without rows.
  return renderPart(combobox, 'list', {}, { ...props, children: children ?? drawItems })
}

const drawItems = ({ items }: { items: readonly CollectionItem[] }) => <ComboboxItems items={items} />

const parts = {
  Item: ComboboxItem,
  Group: ComboboxGroup,
  GroupLabel: ComboboxGroupLabel,
  Separator: ComboboxSeparator,
}

export function ComboboxItems({ items }: { items: readonly CollectionItem[] }): ReactNode {
  const { api } = useRootHandle(combobox)
  // The key function is the controller's own, so a drawn row and the value it stands for meet
  // under the same key.
  return <DataItemList items={items} keyOf={api.internal.keyOf} {...parts} />
}

/** What is said in place of rows, beside the list. A function is called whether there are any or not. */
export function ComboboxEmpty({ children, ...props }: PartElementProps<'div'>): ReactNode {
  // With rows present this gives false, so a plain message goes away by itself; a function given
  // by the page decides that on its own.
  const whenEmpty = ({ empty }: { empty: boolean }) => empty && (children as ReactNode)
  const drawn = typeof children === 'function' ? children : whenEmpty
  return renderPart(combobox, 'empty', {}, { ...props, children: drawn })
}
