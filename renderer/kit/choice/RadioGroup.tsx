/*
 * Builds a radio group as a `Field` with the legend as its label, and two kinds of option to put
 * in it. The value and its changes go through `RadioGroup` alone; an option knows just its own
 * `value` and has no callback. `RadioOption` puts a label beside the radio, and `OptionCard` makes
 * a label of the whole card. Each option opens a `Field` of its own inside the group's, so its
 * description and disabled state concern that option and not the set.
 */
import { type ReactNode, useId } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { Field, FieldDescription, FieldError, FieldLabel } from '#renderer/kit/field/Field.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import styles from './choice.module.css'
import { Radio, RadioGroupRoot, RadioIndicator } from './choiceParts.tsx'

export interface RadioGroupProps {
  legend: ReactNode
  description?: ReactNode
  error?: ReactNode
  value?: string
  defaultValue?: string
  onValueChange?(value: string): void
  disabled?: boolean
  name?: string
  /** A list of `RadioOption`, or cards: `OptionCard`. */
  layout?: 'list' | 'cards'
  children?: ReactNode
  className?: string
}

/**
 * `layout` goes no further than the `data-layout` attribute: the children aren't changed by it, so
 * the caller has to pass the kind of option that fits.
 */
export function RadioGroup({
  legend,
  description,
  error,
  onValueChange,
  disabled,
  name,
  layout = 'list',
  className,
  ...group
}: RadioGroupProps): ReactNode {
  // The root's callback can carry null, which `onValueChange` has no type for. Such a change is
  // dropped here, so callers get strings only.
  return (
    <Field
      className={joinClasses(fields.field, className)}
      name={name}
      disabled={disabled}
      invalid={error ? true : undefined}
    >
      <div className={fields.field}>
        <FieldLabel className={fields.label}>{legend}</FieldLabel>
        {description && <FieldDescription className={fields.description}>{description}</FieldDescription>}
        <RadioGroupRoot
          {...group}
          {...{ disabled, name }}
          data-layout={layout}
          className={styles.options}
          onValueChange={onValueChange && ((value) => value !== null && onValueChange(value))}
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

interface OptionProps {
  value: string
  description?: ReactNode
  /** Disables the option, and stands in place of its description. */
  disabledReason?: ReactNode
  disabled?: boolean
  className?: string
}

/**
 * `aria-labelledby` is passed by the card alone; in `RadioOption` the `FieldLabel` beside the
 * radio is its label.
 */
const Dot = (props: { value: string; disabled: boolean; 'aria-labelledby'?: string }) => (
  <Radio {...props} className={styles.radio}>
    <RadioIndicator className={styles.dot} />
  </Radio>
)

export interface RadioOptionProps extends OptionProps {
  label: ReactNode
}

export function RadioOption({
  value,
  label,
  description,
  disabledReason,
  disabled: isDisabled,
  className,
}: RadioOptionProps): ReactNode {
  // With the reason "Needs a microphone" and the description "Records your voice", the option is
  // disabled and shows the reason only.
  const disabled = isDisabled || Boolean(disabledReason)
  const text = disabledReason || description
  return (
    <Field className={joinClasses(styles.choice, className)} disabled={disabled}>
      <div className={styles.option}>
        <Dot {...{ value, disabled }} />
        <FieldLabel>{label}</FieldLabel>
      </div>
      {text && <FieldDescription className={joinClasses(fields.description, styles.below)}>{text}</FieldDescription>}
    </Field>
  )
}

export interface OptionCardProps extends OptionProps {
  title: ReactNode
  /** A picture of what one gets. */
  thumbnail?: ReactNode
}

/** All of the card is its label: a press anywhere chooses it. */
export function OptionCard({
  value,
  title,
  description,
  thumbnail,
  disabledReason,
  disabled: isDisabled,
  className,
}: OptionCardProps): ReactNode {
  // For an element's name, `aria-labelledby` goes before a label wrapped around it. So the radio
  // is called by its title, while the label still takes presses on the whole card.
  const titleId = useId()
  const disabled = isDisabled || Boolean(disabledReason)
  const text = disabledReason || description
  // The thumbnail is hidden from assistive technology, so whatever it shows has to be said by the
  // title or the description as well.
  return (
    <Field className={className} disabled={disabled}>
      <FieldLabel className={styles.card}>
        {thumbnail && (
          <span aria-hidden className={styles.thumbnail}>
            {thumbnail}
          </span>
        )}
        <div className={styles.body}>
          <div className={styles.option}>
            {/* The label holds the description too, which isn't part of the name. */}
            <Dot {...{ value, disabled }} aria-labelledby={titleId} />
            <span id={titleId}>{title}</span>
          </div>
          {text && (
            <FieldDescription className={joinClasses(fields.description, styles.below)}>{text}</FieldDescription>
          )}
        </div>
      </FieldLabel>
    </Field>
  )
}
