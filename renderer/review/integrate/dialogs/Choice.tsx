/*
 * Shows a labelled select for a short list of string values and keeps no state of its own. The
 * caller holds the value: a pick goes out through onChange, and shows once it comes back as the
 * value prop.
 */
import type { ReactNode } from 'react'
import fields from '#renderer/kit/field/fields.module.css'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'

/**
 * NoInfer leaves options as the place that Value is inferred from, so a value outside the list is
 * a type error.
 */
interface ChoiceProps<Value extends string> {
  label: string
  value: NoInfer<Value>
  options: readonly Value[]
  nameOf?(value: NoInfer<Value>): string
  disabled?: boolean
  onChange(value: NoInfer<Value>): void
}

/** A choice among a few, with its name above it like any other field. */
export function Choice<Value extends string>(props: ChoiceProps<Value>): ReactNode {
  const { label, value, options, nameOf = (name) => name, disabled, onChange } = props
  return (
    <div className={fields.field}>
      <span className={fields.label} aria-hidden>
        {label}
      </span>
      <Select
        label={label}
        value={value}
        options={options.map((one) => ({ value: one, label: nameOf(one) }))}
        disabled={disabled}
        onValueChange={(next) => onChange(next as Value)}
      />
    </div>
  )
}
