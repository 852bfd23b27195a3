import { type ComponentProps, type ReactNode, useContext, useRef } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { PopupHeaderContext } from '#renderer/kit/core/react/popupPieces.ts'
import fields from '#renderer/kit/field/fields.module.css'
import { ChevronsUpDownIcon } from '#renderer/kit/icons/icons.ts'
import { OptionContent, optionClass, type PickerOption, popupClass } from '#renderer/kit/pickers/OptionContent.tsx'
import options from '#renderer/kit/pickers/options.module.css'
import type { PresentationOption } from '#renderer/kit/popup/types.ts'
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
  presentation?: PresentationOption
}

/** In a sheet it has left the box on the page, and is one itself. */
function Field(props: ComponentProps<typeof ComboboxInput>) {
  const [header] = useContext(PopupHeaderContext)
  return <ComboboxInput {...props} className={header ? fields.box : undefined} />
}

/** A choice among many things with names: one types a few letters of the name. */
export function Combobox(props: ComboboxProps): ReactNode {
  const { label, value, options: choices, onValueChange, presentation, disabled, className } = props
  const { placeholder, empty, openLabel } = props
  const box = useRef<HTMLDivElement>(null)
  return (
    <ComboboxRoot {...{ value, disabled, presentation }} onValueChange={(next) => onValueChange?.(next)}>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would bring its own name and borders */}
      <div
        ref={box}
        role="group"
        className={joinClasses(fields.box, className)}
        data-disabled={disabled ? '' : undefined}
      >
        <Field aria-label={label} placeholder={placeholder} />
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
