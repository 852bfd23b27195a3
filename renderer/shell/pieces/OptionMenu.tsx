/** Menus in which one thing of each group is the chosen one. */
import { Fragment, type KeyboardEvent, type ReactElement, type ReactNode, useState } from 'react'
import { chordsOf } from '#core/keys/press.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { CheckIcon, ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import { MenuDivider } from '#renderer/kit/menu/Menu.tsx'
import { menuClasses as look } from '#renderer/kit/menu/menuClasses.ts'
import {
  MenuGroupLabel,
  MenuItemIndicator,
  MenuPopup,
  MenuRadioGroup,
  MenuRadioItem,
  MenuTrigger,
} from '#renderer/kit/menu/menuParts.tsx'
import { MenuRoot } from '#renderer/kit/menu/MenuRoot.tsx'
import type { ContentProps } from '#renderer/kit/popup/types.ts'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'

/**
 * The value must be unique in its group: it is the key of the row and what `onChange` receives.
 */
export interface MenuOption {
  value: string
  label: ReactNode
  /** Lines below the label: what it means, and what to mind. */
  detail?: ReactNode
  note?: ReactNode
  /**
   * The option keeps its digit, but pressing that does nothing.
   */
  disabled?: boolean
  /**
   * Spread before the row's own attributes, so a mark can't replace `data-option` or
   * `data-detail`.
   */
  marks?: Readonly<Record<`data-${string}`, string>>
}

/**
 * The group doesn't remember a choice: the check moves only when the caller answers `onChange`
 * with a new `value`.
 */
export interface OptionGroup {
  label?: ReactNode
  /**
   * Null or nothing becomes an empty string, which checks no option unless one has that very
   * value.
   */
  value?: string | null
  options: readonly MenuOption[]
  /**
   * Called for a choice in the list and for one by digit. A digit calls it even for the option
   * that is already chosen.
   */
  onChange(value: string): void
}

export interface OptionMenuProps {
  trigger: ReactElement
  groups: readonly OptionGroup[]
  /** The menu's name. */
  label?: string
  tooltip?: { label: ReactNode; shortcut?: string }
  side?: ContentProps['side']
  align?: ContentProps['align']
  /**
   * When given, it decides alone, and the caller has to follow `onOpenChange`. When left out, the
   * menu keeps this itself.
   */
  open?: boolean
  onOpenChange?(open: boolean): void
  /** The first nine options can be picked by their digits. */
  compact?: boolean
  /** After a choice too, for one that a person tries out. */
  staysOpen?: boolean
  /** Further items, after the groups. */
  children?: ReactNode
  /** Of the open menu. */
  marks?: MenuOption['marks']
}

/**
 * Draws the groups with dividers between them and hands each choice to the group it was made in.
 * Clicks go through the radio group, digits through `pickByDigit`.
 */
export function OptionMenu(props: OptionMenuProps): ReactNode {
  const { trigger, groups, label, tooltip, side = 'bottom', align = 'end', compact = false, staysOpen = false } = props
  const [ownOpen, setOwnOpen] = useState(false)
  const open = props.open ?? ownOpen
  // Digits run on across the groups. With groups of four and seven options, 1 to 4 are in the
  // first, 5 to 9 are the first five of the second, and the last two have none. Rows find their
  // digit by the identity of group and option; one that isn't here gets -1 + 1, which is 0.
  const numbered = compact
    ? groups.flatMap((group) => group.options.map((option) => ({ group, option }))).slice(0, 9)
    : []

  // Opening and closing both pass through here, so the own state and the caller hear the same.
  function setOpen(next: boolean) {
    setOwnOpen(next)
    props.onOpenChange?.(next)
  }

  // Listens in the capture phase, before the items in the menu get the key.
  function pickByDigit(event: KeyboardEvent) {
    // One press can be read as several chords. The pattern takes the whole chord, so a digit
    // together with anything else doesn't count.
    const digit = chordsOf(event.nativeEvent, isMac).find((chord) => /^[1-9]$/.test(chord))
    // The digit 3 reads place 2. Without `compact` the list is empty, so every digit goes on to
    // the menu untouched.
    const picked = digit && numbered[Number(digit) - 1]
    if (!picked) return
    // Stopped before asking whether the option is disabled: its digit is used up too, and nothing
    // else in the menu acts on it.
    event.preventDefault()
    event.stopPropagation()
    if (picked.option.disabled) return
    // A digit closes the menu even with `staysOpen`, which only governs clicks. Closing comes
    // before the change is reported.
    setOpen(false)
    picked.group.onChange(picked.option.value)
  }

  // Read from the trigger element and handed to `MenuTrigger` too, so that both agree on the name
  // and on being disabled. The props of a `ReactElement` have no known type, hence the assertion.
  const { disabled, 'aria-label': name } = trigger.props as { disabled?: boolean; 'aria-label'?: string }
  const button = <MenuTrigger disabled={disabled} aria-label={name} render={trigger} />
  return (
    <MenuRoot open={open} onOpenChange={setOpen}>
      {tooltip ? <Tooltip {...tooltip}>{button}</Tooltip> : button}
      <MenuPopup
        {...props.marks}
        className={look.popup}
        aria-label={label}
        {...{ side, align }}
        sideOffset={6}
        collisionPadding={8}
        onKeyDownCapture={pickByDigit}
      >
        {groups.map((group, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: groups have no names, and keep their order
          <Fragment key={at}>
            {at > 0 && <MenuDivider />}
            <MenuRadioGroup value={group.value ?? ''} onValueChange={(value) => group.onChange(String(value))}>
              {group.label && <MenuGroupLabel className={look.label}>{group.label}</MenuGroupLabel>}
              {group.options.map((option) => (
                <Option
                  key={option.value}
                  option={option}
                  closes={!staysOpen}
                  digit={numbered.findIndex((one) => one.group === group && one.option === option) + 1}
                />
              ))}
            </MenuRadioGroup>
          </Fragment>
        ))}
        {props.children}
      </MenuPopup>
    </MenuRoot>
  )
}

/** `digit` is 0 for one that has none. */
function Option({ option, closes, digit }: { option: MenuOption; closes: boolean; digit: number }) {
  const { value, label, detail, note, disabled, marks } = option
  return (
    <MenuRadioItem
      {...marks}
      className={look.item}
      {...{ value, disabled }}
      closeOnClick={closes}
      data-option={value}
      data-detail={detail || note ? '' : undefined}
      aria-keyshortcuts={digit ? String(digit) : undefined}
    >
      <span className={look.check}>
        <MenuItemIndicator>
          <CheckIcon />
        </MenuItemIndicator>
      </span>
      <span className={look.text}>
        {label}
        {detail && <small>{detail}</small>}
        {note && <small>{note}</small>}
      </span>
      {digit > 0 && (
        <span className={look.shortcut} aria-hidden>
          {digit}
        </span>
      )}
    </MenuRadioItem>
  )
}

export interface SelectButtonProps {
  value?: string | null
  options: readonly { value: string; label: string }[]
  onChange(value: string): void
  label: string
  disabled?: boolean
}

/** Shows what is chosen, and opens the choice. */
export function SelectButton({ value, options, onChange, label, disabled }: SelectButtonProps): ReactNode {
  // A value that none of the options has, or no value, shows as a dash, in the button and in its
  // spoken name.
  const chosen = options.find((option) => option.value === value)?.label ?? '—'
  const button = (
    <Button data-select="" aria-label={`${label}: ${chosen}`} disabled={disabled} focusableWhenDisabled>
      {chosen}
      <ChevronDownIcon size={14} />
    </Button>
  )
  // While disabled there is no menu around the button at all; `focusableWhenDisabled` still lets
  // the focus reach it. Otherwise the options form a single group without a heading.
  return disabled ? button : <OptionMenu trigger={button} label={label} groups={[{ value, options, onChange }]} />
}
