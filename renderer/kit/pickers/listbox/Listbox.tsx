/*
 * Draws a listbox in React on top of the `listbox` primitive. The root component separates options
 * from element props, lets an enclosing field supply what is missing, creates the handle and
 * provides it to everything below. Rows are either written as children or made from `items`, and
 * both ways end in the same row and group components. Next to the root element stand the inputs
 * that carry the value into a form.
 */
import type { ComponentPropsWithRef, ReactNode } from 'react'
import { publishControllerHandle } from '#renderer/kit/core/react/controllers.ts'
import { createParts } from '#renderer/kit/core/react/createParts.ts'
import type { RenderProp } from '#renderer/kit/core/react/elementProps.ts'
import { type PrimitiveHandle, PrimitiveProvider, useRootHandle } from '#renderer/kit/core/react/handle.ts'
import { renderPart } from '#renderer/kit/core/react/renderPart.ts'
import { usePrimitive } from '#renderer/kit/core/react/usePrimitive.ts'
import type { Loose } from '#renderer/kit/core/types.ts'
import { renderFieldControl, useFieldControl } from '#renderer/kit/collection/fieldControl.ts'
import type { CollectionItem } from '#renderer/kit/collection/items.ts'
import { DataItemList } from '#renderer/kit/pickers/DataItemList.tsx'
import { type ItemProps, renderItemPart } from '#renderer/kit/pickers/itemPart.ts'
import { HiddenFormInputs } from '#renderer/kit/pickers/HiddenFormInputs.tsx'
import { splitRootProps } from '#renderer/kit/pickers/rootProps.ts'
import type { ListboxOptions } from './listboxController.ts'
import { listbox } from './listboxDefinition.ts'

export const {
  ItemIndicator: ListboxItemIndicator,
  ItemIcon: ListboxItemIcon,
  Group: ListboxGroup,
  GroupLabel: ListboxGroupLabel,
  Separator: ListboxSeparator,
} = createParts(listbox, {
  'item-indicator': 'span',
  'item-icon': 'span',
  group: 'div',
  'group-label': 'div',
  separator: 'div',
})

/**
 * `renderItemPart` is a hook despite its name, so it has to run unconditionally in a component of
 * its own for each row.
 */
export const ListboxItem = (props: ItemProps): ReactNode => renderItemPart(listbox, props)

const parts = { Item: ListboxItem, Group: ListboxGroup, GroupLabel: ListboxGroupLabel, Separator: ListboxSeparator }

/**
 * Works only below the provider that `Listbox` sets up, from which it takes the handle. `keyOf` is
 * the one that `renderItemPart` uses too, so a value leads to the same key whichever way its row
 * was made.
 */
export function ListboxItems({ items }: { items: readonly CollectionItem[] }): ReactNode {
  const { api } = useRootHandle(listbox)
  return <DataItemList items={items} keyOf={api.internal.keyOf} {...parts} />
}

export interface ListboxProps
  extends ListboxOptions,
    Omit<ComponentPropsWithRef<'div'>, keyof ListboxOptions | 'children'> {
  /** Without them: the `items`. */
  children?: ReactNode | ((state: Loose) => ReactNode)
  render?: RenderProp
}

export function Listbox(props: ListboxProps): ReactNode {
  const field = useFieldControl()
  const [options, { render, ...elementProps }] = splitRootProps(listbox, props)
  // The list's own name wins over the field's, but either of them can disable: `disabled={false}`
  // does not free a list whose field is disabled.
  const handle = usePrimitive(listbox, {
    ...options,
    name: options.name ?? field?.name,
    disabled: options.disabled || field?.disabled,
  })
  publishControllerHandle(options.controller, handle)
  // Null and undefined children give way to the items; `false` does not, and leaves the list
  // empty.
  const children = elementProps.children ?? (handle.state.items && <ListboxItems items={handle.state.items} />)
  return (
    <PrimitiveProvider handle={handle}>
      <ListboxRoot {...elementProps} handle={handle} render={renderFieldControl(field, 'div', render)}>
        {children}
      </ListboxRoot>
      <HiddenFormInputs handle={handle} />
    </PrimitiveProvider>
  )
}

/**
 * `renderPart` is a hook, and being in a component of its own lets it run beneath the provider
 * rather than in `Listbox`, which creates it.
 */
function ListboxRoot({ handle, ...props }: { handle: PrimitiveHandle } & Omit<ListboxProps, keyof ListboxOptions>) {
  return renderPart(handle, 'root', {}, props)
}
