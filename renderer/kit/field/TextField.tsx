/*
 * Draws one labelled text field from the parts of the kit. Props it doesn't name go through to
 * Input, but they are spread before the fixed ones, so a caller can't replace the box's class, the
 * mono mark or the change handler.
 */
import type { ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { Field, FieldDescription, FieldError, FieldLabel } from './Field.tsx'
import styles from './fields.module.css'
import { Input, type InputProps } from './Input.tsx'

export interface TextFieldProps extends Omit<InputProps, 'onValueChange' | 'className'> {
  label: ReactNode
  description?: ReactNode
  /** What is wrong. Without it the browser's own validation speaks. */
  error?: ReactNode
  /** For what a machine reads: a path, a key, a command. */
  mono?: boolean
  /**
   * Gets the text alone; whatever else Input hands over is dropped.
   */
  onValueChange?(value: string): void
  className?: string
}

export function TextField({
  label,
  description,
  error,
  mono = false,
  disabled,
  onValueChange,
  className,
  ...props
}: TextFieldProps): ReactNode {
  // Without an error, invalid stays undefined and not false, since false would be a verdict of its
  // own that overrules the input's validity.
  return (
    <Field className={joinClasses(styles.field, className)} disabled={disabled} invalid={error ? true : undefined}>
      <FieldLabel className={styles.label}>{label}</FieldLabel>
      <Input
        {...props}
        className={styles.box}
        data-mono={mono ? '' : undefined}
        onValueChange={onValueChange && ((value) => onValueChange(value))}
      />
      {description && <FieldDescription className={styles.description}>{description}</FieldDescription>}
      {error && (
        <FieldError match className={styles.error}>
          {error}
        </FieldError>
      )}
    </Field>
  )
}
