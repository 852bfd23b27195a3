/** The parts of a select, for pages that lay it out themselves. */
import type { ComponentPropsWithRef, ReactNode } from 'react'
import { ControllerRoot } from '#renderer/kit/core/react/controllers.ts'
import { createParts, type PartElementProps } from '#renderer/kit/core/react/createParts.ts'
import { type RenderProp, renderElement } from '#renderer/kit/core/react/elementProps.ts'
import { useEnclosingPart, useOptionalRootHandle, useRootHandle } from '#renderer/kit/core/react/handle.ts'
import { renderPart } from '#renderer/kit/core/react/renderPart.ts'
import type { Loose } from '#renderer/kit/core/types.ts'
import { renderFieldControl, useFieldControl } from '#renderer/kit/collection/fieldControl.ts'
import type { CollectionItem } from '#renderer/kit/collection/items.ts'
import type { TextSegment } from '#renderer/kit/collection/itemText.ts'
import type { ValueLabelsOptions } from '#renderer/kit/collection/valueLabels.ts'
import { DataItemList } from '#renderer/kit/pickers/DataItemList.tsx'
import { type ItemProps, renderItemPart } from '#renderer/kit/pickers/itemPart.ts'
import { ListPopup, type ListPopupProps, PopupListRoot } from '#renderer/kit/pickers/popupList/popupListParts.tsx'
import { select } from './selectDefinition.ts'
import type { SelectOptions } from './selectState.ts'

/**
 * Parts that need nothing beyond their slot. Each is drawn as the element given here, and its name
 * follows from the slot's, so 'item-indicator' becomes ItemIndicator.
 */
export const {
  Label: SelectLabel,
  Input: SelectInput,
  Status: SelectStatus,
  ItemIndicator: SelectItemIndicator,
  Group: SelectGroup,
  GroupLabel: SelectGroupLabel,
  Separator: SelectSeparator,
  Clear: SelectClear,
  Arrow: SelectArrow,
} = createParts(select, {
  label: 'div',
  input: 'input',
  status: 'div',
  'item-indicator': 'span',
  group: 'div',
  'group-label': 'div',
  separator: 'div',
  clear: 'button',
  arrow: 'div',
})

export const SelectItem = (props: ItemProps): ReactNode => renderItemPart(select, props)

type StateChildren = ReactNode | ((state: Loose) => ReactNode)

// Root -------------------------------------------------------------------------------------------------------------------

export interface SelectRootProps extends SelectOptions {
  children?: ReactNode
}

/**
 * Handed to the root so that a mark drawn inside a row does not count as part of the row's label.
 * It holds the component itself, so a page that wraps the indicator in its own component is not
 * matched by this entry.
 */
const notInLabels = new Set([SelectItemIndicator])

/**
 * SelectPopup is declared further down. That works because it is read when the root renders, after
 * the module has loaded.
 */
export const SelectRoot = (props: SelectRootProps): ReactNode => (
  <PopupListRoot {...props} primitive={select} popup={SelectPopup} notInLabels={notInLabels} />
)

// Trigger ----------------------------------------------------------------------------------------------------------------

export interface SelectTriggerProps extends PartElementProps<'button'> {
  controller?: object | null
}

/**
 * The controller is split off from the props, so it never reaches the button as an attribute. The
 * fallback draws the idle button when there is no select to bind to.
 */
export function SelectTrigger({ controller, ...props }: SelectTriggerProps): ReactNode {
  return (
    <ControllerRoot primitive={select} controller={controller} fallback={() => idleTrigger(props)}>
      <TriggerPart {...props} />
    </ControllerRoot>
  )
}

function TriggerPart({ disabled, render, ...props }: PartElementProps<'button'>): ReactNode {
  const field = useFieldControl()
  // Tells the trigger slot that a field or the page already names the button. The slot then does
  // not assume a label part while it is still unknown whether one exists.
  const named = Boolean(field || props['aria-labelledby'])
  const draw = renderFieldControl(field, 'button', render)
  // Disabled and named go in as props of the part, not of the element, and the slot works out the
  // attributes from them.
  return renderPart(select, 'trigger', { disabled, named }, { ...props, render: draw }, 'button')
}

/** Without a select to open, it is a button that does nothing. */
function idleTrigger({ render, ...props }: PartElementProps<'button'>): ReactNode {
  const disabled = Boolean(props.disabled)
  // Has the same keys as the state of the real trigger, so one render function serves both. The
  // placeholder is true because nothing can be chosen here.
  const state = { open: false, disabled, readOnly: false, required: false, placeholder: true }
  // The type comes before the props and can be replaced by them. Disabled comes after and always
  // is a boolean.
  return renderElement('button', { type: 'button', ...props, disabled }, render, state)
}

export interface SelectValueProps extends ValueLabelsOptions, PartElementProps<'span'> {
  placeholder?: string
}

/** What is chosen, in words. */
export function SelectValue({ placeholder, maxLabels, getMoreLabel, children, ...props }: SelectValueProps): ReactNode {
  // Outside a select this draws a plain span with the children or the placeholder. The label
  // options are already taken out of the props, so they don't end up on the element.
  const handle = useOptionalRootHandle(select)
  if (!handle)
    return <span {...(props as ComponentPropsWithRef<'span'>)}>{(children as ReactNode) ?? placeholder}</span>
  return <ValuePart {...{ placeholder, maxLabels, getMoreLabel, children }} {...props} />
}

function ValuePart({ placeholder, maxLabels, getMoreLabel, children, ...props }: SelectValueProps): ReactNode {
  const { state } = useRootHandle(select)
  // The slot's placeholder is a boolean that says nothing is chosen, hence the new name beside the
  // text prop. With nothing chosen, the text given here wins over the one on the root: without one
  // here, a root placeholder of "Pick one" is shown.
  const text = ({ label, placeholder: nothing }: { label: string; placeholder: boolean }) =>
    nothing ? (placeholder ?? state.placeholder) : label
  return renderPart(select, 'value', { maxLabels, getMoreLabel }, { ...props, children: children ?? text }, 'span')
}

// Popup ------------------------------------------------------------------------------------------------------------------

export interface SelectPopupProps extends ListPopupProps {
  /** Opens with the chosen row over the trigger, where there is room. */
  alignItemWithTrigger?: boolean
}

/**
 * Without children the popup draws the rows from the select's items. The alignment is passed as
 * the part's own prop, which the content slot reads when it is positioned.
 */
export const SelectPopup = ({ alignItemWithTrigger, children = drawItems, ...props }: SelectPopupProps): ReactNode => (
  <ListPopup {...props} primitive={select} own={{ alignItemWithTrigger }}>
    {children}
  </ListPopup>
)

/**
 * The content and the list slots both give items in their state, so this serves as the default for
 * either. Without items it draws nothing.
 */
const drawItems = ({ items }: { items?: readonly CollectionItem[] }) => items && <SelectItems items={items} />

/**
 * Kept outside the component, so the rows get the same component types on each render and are not
 * mounted anew.
 */
const parts = { Item: SelectItem, Group: SelectGroup, GroupLabel: SelectGroupLabel, Separator: SelectSeparator }

export function SelectItems({ items }: { items: readonly CollectionItem[] }): ReactNode {
  const { api } = useRootHandle(select)
  // Keys come from the controller, so the drawn rows go by the same keys as the select itself.
  return <DataItemList items={items} keyOf={api.internal.keyOf} {...parts} />
}

/** The list alone, where the popup holds more than it. */
export function SelectList({ children, ...props }: PartElementProps<'div'>): ReactNode {
  return renderPart(select, 'list', {}, { ...props, children: children ?? drawItems })
}

export interface SelectItemTextProps extends Omit<ComponentPropsWithRef<'span'>, 'children'> {
  children?: StateChildren
  render?: RenderProp
}

/** The words of a row, with what was searched for marked in them. */
export function SelectItemText({ children, ...props }: SelectItemTextProps): ReactNode {
  // The text and the id come from the enclosing row, so there is nothing to draw without one, and
  // the error names the mistake at once.
  const item = useEnclosingPart(select, 'item')
  if (!item) throw new Error('<SelectItemText> must be used inside <SelectItem>.')
  // Text given as children wins, then the row's label, then its value. A row with value "no" and
  // label "Norway" shows "Norway". Children that are a function replace only the drawing, and the
  // text still comes from the label or value.
  const text = typeof children === 'string' ? children : (item.label ?? item.value)
  const draw = typeof children === 'function' ? children : drawSegments
  return renderPart(select, 'item-text', { text, id: item.value }, { ...props, children: draw }, 'span')
}

/**
 * Puts the segments back together in order and marks those that match. The segments "N", "or" and
 * "way", with the second one matching, read "Norway" with "or" marked.
 */
const drawSegments = ({ segments }: { segments: readonly TextSegment[] }) =>
  // biome-ignore lint/suspicious/noArrayIndexKey: a segment is nothing but its place
  segments.map(({ text, match }, at) => (match ? <mark key={at}>{text}</mark> : text))
