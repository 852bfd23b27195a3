/** The menus of the pages. */
import { type ReactElement, type ReactNode, useId } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { type ElementProps, renderElement } from '#renderer/kit/core/react/elementProps.ts'
import { CheckIcon, ChevronRightIcon } from '#renderer/kit/icons/icons.ts'
import type { ContentProps, PresentationOption } from '#renderer/kit/popup/types.ts'
import { Tooltip, type TooltipSide } from '#renderer/kit/tooltip/Tooltip.tsx'
import { menuClasses as look } from './menuClasses.ts'
import {
  MenuCheckboxItemPart,
  type MenuCheckboxItemPartProps,
  MenuContextTrigger,
  MenuGroup,
  MenuGroupLabel,
  MenuItemIndicator,
  MenuItemPart,
  type MenuItemPartProps,
  MenuPopup,
  MenuSeparator,
  MenuSubmenuRoot,
  MenuSubmenuTrigger,
  MenuTrigger,
} from './menuParts.tsx'
import { MenuRoot } from './MenuRoot.tsx'

// Menus ------------------------------------------------------------------------------------------------------------------

export interface MenuProps {
  /**
   * Its `disabled` and `aria-label` are read as well and given to the trigger part.
   */
  trigger: ReactElement
  children?: ReactNode
  /** False while there is nothing to choose from: the trigger is a plain button then, and stays the same one. */
  isOn?: boolean
  /**
   * Where the popup stands by the trigger: below it and aligned with its start unless said
   * otherwise.
   */
  side?: ContentProps['side']
  align?: ContentProps['align']
  /**
   * Counts only while `isOn` holds; otherwise the menu is held closed, whatever is given here.
   */
  open?: boolean
  onOpenChange?(open: boolean): void
  /** What the trigger means. */
  tooltip?: ReactNode
  /**
   * This and the other settings of the tooltip do nothing without `tooltip`, as no tooltip is
   * drawn around the button then.
   */
  tooltipSide?: TooltipSide
  tooltipShouldOpen?(): boolean
  /** As `isHeard` of a tooltip. */
  tooltipIsHeard?: boolean
  /**
   * Taken from the popup's own props, so the two types can't drift apart.
   */
  finalFocus?: Parameters<typeof MenuPopup>[0]['finalFocus']
  presentation?: PresentationOption
}

/** Things to do, below a button. */
export function Menu({
  trigger,
  children,
  isOn = true,
  side = 'bottom',
  align = 'start',
  open,
  onOpenChange,
  tooltip,
  tooltipSide,
  tooltipShouldOpen,
  tooltipIsHeard,
  finalFocus,
  presentation,
}: MenuProps) {
  // Taken off the page's element, because the trigger part gets its props from `Opener` and not
  // from that element.
  const { disabled, 'aria-label': name } = trigger.props as ElementProps
  // Made once and placed with or without a tooltip around it. Adding or removing `tooltip` while
  // the page is up changes the tree, so React mounts the button anew.
  const button = <Opener disabled={disabled} aria-label={name} trigger={trigger} isOn={isOn} />
  return (
    <MenuRoot open={isOn ? open : false} onOpenChange={onOpenChange} presentation={presentation}>
      {tooltip ? (
        <Tooltip label={tooltip} side={tooltipSide} shouldOpen={tooltipShouldOpen} isHeard={tooltipIsHeard}>
          {button}
        </Tooltip>
      ) : (
        button
      )}
      <MenuPopup
        className={look.popup}
        side={side}
        align={align}
        sideOffset={6}
        collisionPadding={8}
        finalFocus={finalFocus}
      >
        {children}
      </MenuPopup>
    </MenuRoot>
  )
}

/**
 * Besides its own two props it takes any that an element can have, as they may come from whatever
 * is wrapped around it.
 */
type OpenerProps = ElementProps & Pick<MenuProps, 'trigger' | 'isOn'>

/**
 * Whatever comes besides `trigger` and `isOn` is passed on, so a wrapper's props aren't lost.
 * While off, `render` is a function that ignores what the trigger part hands it and draws the
 * page's element with the given props alone: nothing of the menu reaches the button. `MenuTrigger`
 * stays in the tree either way, which is why switching `isOn` doesn't replace it.
 */
const Opener = ({ trigger, isOn, ...given }: OpenerProps) => (
  <MenuTrigger {...given} render={isOn ? trigger : () => renderElement('button', given, trigger, {})} />
)

/**
 * `render` is closed to callers because the child fills that place; all other props go to the
 * trigger part.
 */
type ContextMenuProps = Omit<Parameters<typeof MenuContextTrigger>[0], 'children' | 'render'> & {
  menu: ReactNode
  /** The element whose menu it is. */
  children: ReactElement
}

/** Things to do with what lies under the pointer. */
export const ContextMenu = ({ menu, children, ...props }: ContextMenuProps) => (
  <MenuRoot>
    <MenuContextTrigger {...props} render={children} />
    <MenuPopup className={look.popup}>{menu}</MenuPopup>
  </MenuRoot>
)

// Entries ----------------------------------------------------------------------------------------------------------------

const Shortcut = ({ children }: { children?: ReactNode }) =>
  children ? <span className={look.shortcut}>{children}</span> : null

/**
 * The props of the part without those that the items here set or name in their own way, such as
 * `onClick` for `onSelect`.
 */
type ItemProps = Omit<MenuItemPartProps, 'onClick' | 'onSelect' | 'closeOnSelect' | 'destructive' | 'shortcut'>

interface Styled {
  className?: string
}

/**
 * How a page hears of a choice; `selecting` and `closeOnSelect` carry it over to the parts.
 */
interface Clickable {
  /** Preventing the event's default keeps the menu open. */
  onClick?(event: Event): void
  /**
   * Left undefined, the part decides for itself whether a choice closes the menu.
   */
  closeOnClick?: boolean
}

/** What the page does with a click may take its time: the menu doesn't wait for it. */
const selecting = (onClick: Clickable['onClick']) => (event: Event) => void onClick?.(event)

/**
 * `label` and `children` are taken out of the part's props: the label may be any node here, and
 * the item builds its own content from it.
 */
export interface MenuItemProps extends Omit<ItemProps, 'label' | 'children' | 'className'>, Clickable, Styled {
  label: ReactNode
  /** A second line that says more. */
  detail?: ReactNode
  icon?: ReactNode
  /** Keys, as a person reads them. */
  shortcut?: string
  /**
   * "danger" does two things: it sets `data-tone` for the styles and tells the part that the item
   * is destructive.
   */
  tone?: 'default' | 'danger'
}

/**
 * `props` is spread first, so what the item sets itself wins over a prop of the same name. The
 * detail stands inside the text, beneath the label, and `data-detail` lets the styles know of the
 * second line.
 */
export function MenuItem({
  label,
  detail,
  icon,
  shortcut,
  tone = 'default',
  onClick,
  closeOnClick,
  className,
  ...props
}: MenuItemProps) {
  return (
    <MenuItemPart
      {...props}
      className={joinClasses(look.item, className)}
      data-tone={tone}
      data-detail={detail ? '' : undefined}
      destructive={tone === 'danger'}
      closeOnSelect={closeOnClick}
      onSelect={selecting(onClick)}
    >
      {icon}
      <span className={look.text}>
        {label}
        {detail && <small>{detail}</small>}
      </span>
      <Shortcut>{shortcut}</Shortcut>
    </MenuItemPart>
  )
}

/** An item that the page draws itself. */
export const PlainMenuItem = ({ onClick, closeOnClick, ...props }: ItemProps & Clickable) => (
  <MenuItemPart {...props} closeOnSelect={closeOnClick} onSelect={selecting(onClick)} />
)

/**
 * `value` is left out because `MenuCheckboxItem` makes one.
 */
type CheckboxProps = Omit<MenuCheckboxItemPartProps, 'label' | 'children' | 'value' | 'closeOnSelect' | 'className'>

export interface MenuCheckboxItemProps extends Omit<CheckboxProps, 'onCheckedChange'>, Styled {
  label: ReactNode
  shortcut?: string
  /**
   * Told of the new state alone; anything else the part passes along is dropped.
   */
  onCheckedChange?(checked: boolean): void
  closeOnClick?: boolean
}

/**
 * The value comes from `useId`, so several of these in one menu stay apart without the page naming
 * them. The box around the indicator is drawn in both states, and the check mark is left to the
 * indicator part.
 */
export function MenuCheckboxItem({
  label,
  shortcut,
  onCheckedChange,
  closeOnClick,
  className,
  ...props
}: MenuCheckboxItemProps) {
  return (
    <MenuCheckboxItemPart
      {...props}
      className={joinClasses(look.item, className)}
      value={useId()}
      closeOnSelect={closeOnClick}
      onCheckedChange={(checked) => onCheckedChange?.(checked)}
    >
      <span className={look.check}>
        <MenuItemIndicator>
          <CheckIcon />
        </MenuItemIndicator>
      </span>
      <span className={look.text}>{label}</span>
      <Shortcut>{shortcut}</Shortcut>
    </MenuCheckboxItemPart>
  )
}

/**
 * `children` are the entries of the inner menu, not of the item that opens it.
 */
export interface SubmenuProps {
  label: ReactNode
  icon?: ReactNode
  shortcut?: string
  children?: ReactNode
}

/**
 * A single capital such as "R" also goes into `data-letter`; "r", "F2" or "Ctrl+R" are just shown
 * as text. The shortcut's place is filled even without a shortcut, since the arrow stands in it.
 */
export function Submenu({ label, icon, shortcut, children }: SubmenuProps) {
  // Whoever presses menu letters looks for them here: the arrow stands where other items have theirs.
  const letter = shortcut && /^[A-Z]$/.test(shortcut) ? shortcut : undefined
  return (
    <MenuSubmenuRoot delay={150}>
      <MenuSubmenuTrigger className={look.item} data-letter={letter}>
        {icon}
        <span className={look.text}>{label}</span>
        <Shortcut>
          {shortcut}
          <ChevronRightIcon size={14} />
        </Shortcut>
      </MenuSubmenuTrigger>
      <MenuPopup className={look.popup} sideOffset={4} alignOffset={-5}>
        {children}
      </MenuPopup>
    </MenuSubmenuRoot>
  )
}

/**
 * Without a label the entries are still grouped, with no heading drawn.
 */
export const MenuSection = ({ label, children }: { label?: ReactNode; children?: ReactNode }) => (
  <MenuGroup>
    {label && <MenuGroupLabel className={look.label}>{label}</MenuGroupLabel>}
    {children}
  </MenuGroup>
)

/** Says what the menu is about. It can't be chosen. */
export const MenuHeader = ({ children }: { children?: ReactNode }) => <div className={look.header}>{children}</div>

export const MenuDivider = () => <MenuSeparator className={look.separator} />
