/*
 * Puts a check box together with its label, description and error. `Checkbox` first looks for a
 * group around it: inside one it renders a plain label and ties the description on by id, while
 * alone it is a `Field` with the field's own parts. Both ways draw the box through `Box`, which
 * translates between the two booleans callers use and the primitive's three-valued `checked`.
 * `CheckboxGroup` is the one `Field` of a whole set, with the legend as its label.
 */
import { type ReactNode, useId } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useOptionalRootHandle } from '#renderer/kit/core/react/handle.ts'
import { Field, FieldDescription, FieldError, FieldLabel } from '#renderer/kit/field/Field.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { CheckIcon, MinusIcon } from '#renderer/kit/icons/icons.ts'
import { checkboxGroup } from './checkboxGroup.ts'
import styles from './choice.module.css'
import { CheckboxGroupRoot, CheckboxIndicator, CheckboxRoot } from './choiceParts.tsx'

export interface CheckboxProps {
  label: ReactNode
  description?: ReactNode
  error?: ReactNode
  /** Disables the box, and stands in place of its description. */
  disabledReason?: ReactNode
  checked?: boolean
  defaultChecked?: boolean
  onCheckedChange?(checked: boolean): void
  /** Neither on nor off: some of what it stands for is. */
  indeterminate?: boolean
  disabled?: boolean
  /** In a group: what the group's value then holds. */
  value?: string
  name?: string
  /** Stands for the whole group. */
  parent?: boolean
  className?: string
}

interface BoxProps extends Omit<CheckboxProps, 'label' | 'description' | 'error' | 'disabledReason' | 'className'> {
  'aria-describedby'?: string
}

/**
 * `indeterminate` wins over `checked`: with both true, the root gets 'indeterminate'. On the way
 * back `now === true` makes a plain boolean of the three values. The mark follows the prop
 * whenever it is given, even as false, and otherwise the state, which is how a box with `parent`
 * gets its minus from the group.
 */
const Box = ({ indeterminate, checked, onCheckedChange, ...props }: BoxProps) => (
  <CheckboxRoot
    {...props}
    className={styles.check}
    checked={indeterminate ? 'indeterminate' : checked}
    onCheckedChange={onCheckedChange && ((now) => onCheckedChange(now === true))}
  >
    <CheckboxIndicator className={styles.mark}>
      {(state: { indeterminate: boolean }) =>
        (indeterminate ?? state.indeterminate) ? <MinusIcon size={16} /> : <CheckIcon size={12} />
      }
    </CheckboxIndicator>
  </CheckboxRoot>
)

export function Checkbox({
  label,
  description,
  error,
  disabledReason,
  disabled: isDisabled,
  className,
  ...box
}: CheckboxProps): ReactNode {
  // Null means that no group is around. The hooks run before the branch below, as React wants the
  // same ones on each render, though only the group's branch uses `textId`.
  const isMember = useOptionalRootHandle(checkboxGroup) !== null
  const textId = useId()
  // A reason disables the box by itself, even when `disabled` is false.
  const disabled = isDisabled || Boolean(disabledReason)
  const text = disabledReason || description

  // No `Field` is opened for a member, since the one around it belongs to the whole set, so the
  // description has to be tied to the box by hand. The error is the group's to show.
  if (isMember) {
    return (
      <div className={joinClasses(styles.choice, className)} data-disabled={disabled ? '' : undefined}>
        {/* biome-ignore lint/a11y/noLabelWithoutControl: the box is its control */}
        <label className={styles.option}>
          <Box {...box} disabled={disabled} aria-describedby={text ? textId : undefined} />
          {label}
        </label>
        {text && (
          <p id={textId} className={joinClasses(fields.description, styles.below)}>
            {text}
          </p>
        )}
      </div>
    )
  }
  return (
    <Field className={joinClasses(styles.choice, className)} disabled={disabled} invalid={error ? true : undefined}>
      <div className={styles.option}>
        <Box {...box} disabled={disabled} />
        <FieldLabel>{label}</FieldLabel>
      </div>
      {text && <FieldDescription className={joinClasses(fields.description, styles.below)}>{text}</FieldDescription>}
      {error && (
        <FieldError match className={joinClasses(fields.error, styles.below)}>
          {error}
        </FieldError>
      )}
    </Field>
  )
}

export interface CheckboxGroupProps {
  legend: ReactNode
  description?: ReactNode
  error?: ReactNode
  value?: readonly string[]
  defaultValue?: readonly string[]
  onValueChange?(value: readonly string[]): void
  /** What a box with `parent` stands for. */
  allValues?: readonly string[]
  disabled?: boolean
  children?: ReactNode
  className?: string
}

export function CheckboxGroup({
  legend,
  description,
  error,
  disabled,
  onValueChange,
  className,
  ...group
}: CheckboxGroupProps): ReactNode {
  // `value`, `allValues` and the children reach the root through `group`. The callback is wrapped
  // so that callers get the new value and no further arguments.
  return (
    <Field className={joinClasses(fields.field, className)} disabled={disabled} invalid={error ? true : undefined}>
      <div className={fields.field}>
        <FieldLabel className={fields.label}>{legend}</FieldLabel>
        {description && <FieldDescription className={fields.description}>{description}</FieldDescription>}
        <CheckboxGroupRoot
          {...group}
          disabled={disabled}
          onValueChange={onValueChange && ((now) => onValueChange(now))}
        />
      </div>
      {error && (
        <FieldError match className={fields.error}>
          {error}
        </FieldError>
      )}
    </Field>
  )
}
