/*
 * Draws a ready-made select for one value out of a plain array of options, on top of the parts in
 * selectParts.tsx. The caller owns the value: a choice goes out through `onValueChange`, and comes
 * back as `value` to be shown. Each option becomes a row with its name, an indicator and perhaps a
 * detail, while props that aren't the select's own land on the trigger button.
 */
import type { ComponentPropsWithRef, ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import fields from '#renderer/kit/field/fields.module.css'
import { ChevronsUpDownIcon } from '#renderer/kit/icons/icons.ts'
import { OptionContent, optionClass, type PickerOption, popupClass } from '#renderer/kit/pickers/OptionContent.tsx'
import type { PresentationOption } from '#renderer/kit/popup/types.ts'
import styles from './select.module.css'
import {
  SelectItem,
  SelectItemIndicator,
  SelectItemText,
  SelectList,
  SelectPopup,
  SelectRoot,
  SelectTrigger,
  SelectValue,
} from './selectParts.tsx'

export interface SelectProps extends Omit<ComponentPropsWithRef<'button'>, 'value' | 'children'> {
  /** What is chosen here, for screen readers. */
  label: string
  value?: string
  /**
   * Values serve as React keys and to find the chosen option, so they have to be unique; of two
   * alike, `find` takes the first.
   */
  options: readonly PickerOption[]
  onValueChange?(value: string): void
  placeholder?: string
  presentation?: PresentationOption
}

/** A choice among a few things with names, where there is no room to show them all. */
export function Select(props: SelectProps): ReactNode {
  const { label, value, options, onValueChange, placeholder, presentation, disabled, className, ...trigger } = props
  // Only null is held back. The empty string is a value like any other and is passed on, so an
  // option such as "Never" may use it.
  const change = (next: string | null) => next !== null && onValueChange?.(next)
  // The select keeps the name that it once learned; the options know the name of now.
  const chosen = options.find((option) => option.value === value)
  // `aria-label` comes after the spread, so `label` wins over one among the trigger's props; popup
  // and list carry the same name.
  return (
    <SelectRoot value={value} disabled={disabled} onValueChange={change} presentation={presentation}>
      <SelectTrigger {...trigger} aria-label={label} className={joinClasses(fields.box, styles.trigger, className)}>
        <SelectValue className={styles.value} placeholder={placeholder}>
          {chosen?.label}
        </SelectValue>
        <span className={styles.chevron}>
          <ChevronsUpDownIcon size={13} />
        </span>
      </SelectTrigger>
      <SelectPopup aria-label={label} className={popupClass} sideOffset={6} alignItemWithTrigger={false}>
        <SelectList aria-label={label}>
          {options.map((option) => (
            <SelectItem
              key={option.value}
              value={option.value}
              label={option.label}
              disabled={option.disabled}
              className={optionClass}
              data-option={option.value}
            >
              <OptionContent
                indicator={(check) => <SelectItemIndicator>{check}</SelectItemIndicator>}
                text={<SelectItemText>{option.label}</SelectItemText>}
                detail={option.detail}
              />
            </SelectItem>
          ))}
        </SelectList>
      </SelectPopup>
    </SelectRoot>
  )
}
