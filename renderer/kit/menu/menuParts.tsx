/** The parts of menus. Pages mostly use the ready ones of `Menu.tsx`; these are for a menu that they lack. */
import { type ReactNode, type RefObject, useId } from 'react'
import { useAnnounceMount } from '#renderer/kit/collection/childMount.tsx'
import { chordHint } from '#renderer/kit/core/page/chords.ts'
import { isApplePlatform } from '#renderer/kit/core/page/dom.ts'
import { ControllerRoot } from '#renderer/kit/core/react/controllers.ts'
import { createParts, type PartElementProps } from '#renderer/kit/core/react/createParts.ts'
import { type ElementProps, type RenderProp, renderElement } from '#renderer/kit/core/react/elementProps.ts'
import {
  markProvidingSlot,
  PrimitiveProvider,
  useEnclosingPart,
  useRootHandle,
} from '#renderer/kit/core/react/handle.ts'
import { renderPart } from '#renderer/kit/core/react/renderPart.ts'
import { usePrimitive } from '#renderer/kit/core/react/usePrimitive.ts'
import type { Loose } from '#renderer/kit/core/types.ts'
import { focusOption, PopupContent, PopupTrigger, type PopupTriggerProps } from '#renderer/kit/popup/popupParts.tsx'
import type { ContentProps } from '#renderer/kit/popup/types.ts'
import { MENU_CHOICE_EXTENSION } from './choiceSlots.ts'
import { MENU_CONTEXT_EXTENSION } from './contextTrigger.ts'
import { menu } from './definition.ts'
import type { MenuCheckboxProps, MenuOptions, MenuRadioProps } from './types.ts'

// What is inside sees the props around it: an indicator whether its item is on, an item which one of its group is.
for (const slot of ['group', 'radio-group', 'checkbox-item', 'radio-item']) markProvidingSlot(menu, slot)

/**
 * These tags are just the defaults: `render` can put another element in place, such as a link for
 * an item.
 */
const Parts = createParts(menu, {
  trigger: 'button',
  content: 'div',
  shortcut: 'span',
  item: 'div',
  group: 'div',
  separator: 'div',
})

/** In a form a button would send it. */
const { Trigger: EntryTrigger } = createParts(menu, { trigger: 'div' })

export const useMenuHandle = () => useRootHandle(menu)

// Triggers ---------------------------------------------------------------------------------------------------------------

export const MenuTrigger = (props: PartElementProps<'button', PopupTriggerProps>) => (
  <PopupTrigger primitive={menu} component={Parts.Trigger} {...props} />
)

export interface ContextTriggerProps {
  disabled?: boolean
  payload?: unknown
  controller?: object | null
}

type ContextTriggerElementProps = PartElementProps<'div', ContextTriggerProps>

/**
 * `controller` is taken out here, so it reaches neither the area nor its fallback.
 */
export function MenuContextTrigger({ controller, ...props }: ContextTriggerElementProps) {
  return (
    <ControllerRoot primitive={menu} controller={controller} fallback={() => plainArea(props)}>
      <ContextTrigger {...props} />
    </ControllerRoot>
  )
}

/**
 * The area without a menu behind it, always in the closed state. `payload` is picked out only to
 * keep it off the element.
 */
const plainArea = ({ disabled = false, payload, render, ...props }: ContextTriggerElementProps) =>
  renderElement('div', props, render, { open: false, disabled })

/**
 * An id from the page wins over the generated one, and the part and its element then share it.
 */
function ContextTrigger({ disabled, payload, ...props }: ContextTriggerElementProps) {
  const id = useId()
  const handle = useMenuHandle()
  // Asked for here and not in the menu's definition, so only menus with such an area take it on.
  // It has to come before the part is rendered.
  handle.instance.use(MENU_CONTEXT_EXTENSION)
  return renderPart(handle, 'context-trigger', { id: props.id ?? id, disabled, payload }, props)
}

// Popup ------------------------------------------------------------------------------------------------------------------

type FocusRef = RefObject<HTMLElement | null>

/**
 * Pages may give a ref for `finalFocus`, which `focusOption` turns into what the content takes.
 * `initialFocus` isn't offered.
 */
interface PopupProps extends Omit<ContentProps, 'initialFocus' | 'finalFocus'> {
  finalFocus?: ContentProps['finalFocus'] | FocusRef
}

/** A submenu stays within its parent, which is what makes it a part of that one for the pointer. */
export function MenuPopup({ finalFocus, container, ...props }: PartElementProps<'div', PopupProps>): ReactNode {
  const { api } = useMenuHandle()
  useAnnounceMount()
  const given = { ...props, finalFocus: focusOption(finalFocus) }
  // A submenu is drawn in place, so `container` has no effect on it.
  if (api.parentMenu) return <Parts.Content {...given} />
  return <PopupContent primitive={menu} component={Parts.Content} container={container} {...given} />
}

// Items ------------------------------------------------------------------------------------------------------------------

export const MenuShortcut = Parts.Shortcut
export const MenuSeparator = Parts.Separator

type OfState = ReactNode | ((state: Loose) => ReactNode)

/**
 * Puts the keys after the content. Children that are a function stay one, so they still get the
 * item's state each time it is drawn, for instance to show an error.
 */
function withShortcut(children: OfState, shortcut: string | undefined): OfState {
  if (!shortcut) return children
  const keys = <MenuShortcut>{chordHint(shortcut, isApplePlatform())}</MenuShortcut>
  const draw = (content: ReactNode) => (
    <>
      {content}
      {keys}
    </>
  )
  return typeof children === 'function' ? (state) => draw(children(state)) : draw(children)
}

export type MenuItemPartProps = Parameters<typeof Parts.Item>[0]

/**
 * `shortcut` is used twice: to draw the hint, and still among the props, so the item itself knows
 * its keys.
 */
export const MenuItemPart = ({ children, ...props }: MenuItemPartProps) => (
  <Parts.Item {...props}>{withShortcut(children, props.shortcut)}</Parts.Item>
)

/**
 * `partProps` tell the slot how to behave, while the remaining props go to the element. `tag` is
 * for parts that don't use the default element.
 */
interface ChoiceNeeds {
  slot: string
  partProps: ElementProps
  render?: RenderProp
  tag?: 'div' | 'span'
}

/** Menus without choices never carry what these need. */
function ChoicePart({ slot, partProps, tag, ...props }: ChoiceNeeds): ReactNode {
  const handle = useMenuHandle()
  handle.instance.use(MENU_CHOICE_EXTENSION)
  return renderPart(handle, slot, partProps, props, tag)
}

export interface MenuCheckboxItemPartProps
  extends Omit<PartElementProps<'div', MenuCheckboxProps>, 'value' | 'defaultChecked'> {
  /** Tells it from the other checkboxes of the menu. */
  value?: string
  defaultChecked?: boolean
  label?: string
}

/**
 * Sorts the props: those named here go to the slot, while the rest, such as children and a class
 * name, go to the element.
 */
export function MenuCheckboxItemPart({
  value,
  label,
  disabled,
  checked,
  defaultChecked,
  onCheckedChange,
  closeOnSelect,
  ...props
}: MenuCheckboxItemPartProps) {
  const partProps = { value, label, disabled, checked, defaultChecked, onCheckedChange, closeOnSelect }
  return <ChoicePart slot="checkbox-item" partProps={partProps} {...props} />
}

interface RadioGroupProps {
  name?: string
  value?: string
  defaultValue?: string
  onValueChange?(value: string): void
}

/**
 * The name ties the items, the label and the reported changes of a group together, so there has to
 * be one even when the page gives none.
 */
export function MenuRadioGroup({
  name,
  value,
  defaultValue,
  onValueChange,
  ...props
}: PartElementProps<'div', RadioGroupProps>) {
  const fresh = useId()
  // A given name like "Effort" is also what the menu's handler sees as the group. Without one, the
  // generated id keeps two groups apart.
  const id = name ?? fresh
  // Passes on the value alone. It stays undefined when the page gives no handler.
  const told = onValueChange && ((next: string) => onValueChange(next))
  const partProps = { id, name: id, value, defaultValue, onValueChange: told }
  return <ChoicePart slot="radio-group" partProps={partProps} {...props} />
}

/**
 * `group` isn't for the page to give: it comes from the group around the item.
 */
interface RadioItemProps extends Omit<MenuRadioProps, 'group' | 'closeOnSelect'> {
  label?: string
  /** Radio items leave the menu open unless they are told otherwise. */
  closeOnClick?: boolean
}

export function MenuRadioItem({
  value,
  label,
  disabled,
  closeOnClick: closeOnSelect,
  ...props
}: PartElementProps<'div', RadioItemProps>) {
  // Taken from the enclosing group at each render, so the item follows when the group's name
  // changes.
  const group = useEnclosingPart(menu, 'radio-group')?.name
  if (group === undefined) throw new Error('<MenuRadioItem> must be used inside <MenuRadioGroup>.')
  // Two groups may offer the same value.
  const partProps = { id: `${group}:${value}`, group, value, label, disabled, closeOnSelect }
  // "low" in the group "Effort" gets the id "Effort:low", which differs from "Speed:low".
  return <ChoicePart slot="radio-item" partProps={partProps} {...props} />
}

/** There while the item that it stands in is on. */
export function MenuItemIndicator({ keepMounted, ...props }: PartElementProps<'span', { keepMounted?: boolean }>) {
  const id = useId()
  const checkbox = useEnclosingPart(menu, 'checkbox-item')
  const radio = useEnclosingPart(menu, 'radio-item')
  if (!checkbox && !radio) throw new Error('<MenuItemIndicator> must be used inside a checkbox or radio item.')
  // A radio item is found by its id, which includes the group, since its value alone may occur
  // twice. A checkbox is found by its value. The radio item wins if both enclose the indicator.
  const item = radio
    ? { item: 'radio-item', itemKey: radio.id, group: radio.group }
    : { item: 'checkbox-item', itemKey: checkbox!.value }
  // `itemKey` must match the key that the item was given, or the indicator would follow none.
  return <ChoicePart slot="item-indicator" tag="span" partProps={{ id, keepMounted, ...item }} {...props} />
}

// Groups and submenus ----------------------------------------------------------------------------------------------------

export const MenuGroup = Parts.Group

export function MenuGroupLabel(props: PartElementProps<'div'>) {
  const radioGroup = useEnclosingPart(menu, 'radio-group')
  const group = useEnclosingPart(menu, 'group')
  // A radio group is known by its name and a plain one by its id. The radio group comes first if
  // the label is in both.
  const of = radioGroup?.name ?? group?.id
  if (of === undefined) throw new Error('<MenuGroupLabel> must be used inside <MenuGroup> or <MenuRadioGroup>.')
  // The label has the group's own key, which is how the group can find its name.
  return renderPart(menu, 'group-label', { id: of, group: of }, props)
}

type SubmenuRootProps = Omit<MenuOptions, 'parent' | 'onOpenChange'> & {
  onOpenChange?(open: boolean): void
  children?: ReactNode
}

/**
 * Makes a menu of its own that is linked to the one around it. That link is what MenuPopup and the
 * keys go by when they treat it as a submenu.
 */
export function MenuSubmenuRoot({ children, onOpenChange, ...options }: SubmenuRootProps) {
  // Read above the provider below, so this is the enclosing menu and not the new one.
  const parent = useMenuHandle().api
  const told = onOpenChange && ((open: boolean) => onOpenChange(open))
  const handle = usePrimitive(menu, { ...options, onOpenChange: told, parent })
  // From here on, triggers, popups and items belong to the submenu.
  return <PrimitiveProvider handle={handle}>{children}</PrimitiveProvider>
}

/**
 * Goes inside MenuSubmenuRoot, where the nearest menu is the submenu that it opens.
 */
export const MenuSubmenuTrigger = EntryTrigger
