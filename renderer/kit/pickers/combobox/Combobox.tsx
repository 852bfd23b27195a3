import { type ReactNode, useRef } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import fields from '#renderer/kit/field/fields.module.css'
import { ChevronsUpDownIcon } from '#renderer/kit/icons/icons.ts'
import { OptionContent, optionClass, type PickerOption, popupClass } from '#renderer/kit/pickers/OptionContent.tsx'
import options from '#renderer/kit/pickers/options.module.css'
import styles from './combobox.module.css'
import {
  ComboboxEmpty,
  ComboboxInput,
  ComboboxItem,
  ComboboxItemIndicator,
  ComboboxList,
  ComboboxPopup,
  ComboboxRoot,
  ComboboxTrigger,
} from './comboboxParts.tsx'

export interface ComboboxProps {
  /** What is chosen here, for screen readers. */
  label: string
  value?: string | null
  options: readonly PickerOption[]
  /** Null: the person has emptied the field. */
  onValueChange?(value: string | null): void
  placeholder?: string
  /** Said when nothing matches. */
  empty: string
  /** Names the button that shows all. */
  openLabel: string
  disabled?: boolean
  className?: string
}

/** A choice among many things with names: one types a few letters of the name. */
export function Combobox(props: ComboboxProps): ReactNode {
  const { label, value, options: choices, onValueChange, placeholder, empty, openLabel, disabled, className } = props
  const box = useRef<HTMLDivElement>(null)
  return (
    <ComboboxRoot value={value} disabled={disabled} onValueChange={(next) => onValueChange?.(next)}>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would bring its own name and borders */}
      <div
        ref={box}
        role="group"
        className={joinClasses(fields.box, className)}
        data-disabled={disabled ? '' : undefined}
      >
        <ComboboxInput aria-label={label} placeholder={placeholder} />
        <ComboboxTrigger aria-label={openLabel} className={styles.trigger}>
          <ChevronsUpDownIcon size={13} />
        </ComboboxTrigger>
      </div>
      <ComboboxPopup aria-label={label} className={popupClass} anchor={box} sideOffset={6}>
        <ComboboxEmpty className={options.empty}>{empty}</ComboboxEmpty>
        <ComboboxList aria-label={label}>
          {choices.map((option) => (
            <ComboboxItem
              key={option.value}
              value={option.value}
              label={option.label}
              disabled={option.disabled}
              className={optionClass}
            >
              <OptionContent
                indicator={(check) => <ComboboxItemIndicator>{check}</ComboboxItemIndicator>}
                text={option.label}
                detail={option.detail}
              />
            </ComboboxItem>
          ))}
        </ComboboxList>
      </ComboboxPopup>
    </ComboboxRoot>
  )
}
