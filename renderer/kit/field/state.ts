/** What a field knows, and what its parts show of it. */
import { isDisabledState } from '#renderer/kit/collection/forms.ts'
import { controlIdOf } from '#renderer/kit/collection/labels.ts'
import type { Attributes } from '#renderer/kit/core/types.ts'
import { type FieldValidity, VALID, VALIDITY_KEYS, type ValidityKey } from './validity.ts'

export interface FieldOptions {
  /** For a control that has no name of its own. */
  name?: string
  disabled?: boolean
  /** True shows the errors, false hides them; without it the browser's own validation decides. */
  invalid?: boolean
}

export interface FieldState {
  disabled: boolean
  formDisabled: boolean
  name: string | undefined
  external: boolean | undefined
  focused: boolean
  /** Errors may be shown: somebody has tried to submit. */
  revealed: boolean
  validity: FieldValidity
  required: boolean
  /** Ids of the parts that are there. */
  labels: readonly string[]
  descriptions: readonly string[]
  errors: readonly string[]
  /** Before, nobody knows which parts there are. */
  bound: boolean
  controlId: string | null
  /** Whether the browser's `label` knows the control. */
  labelable: boolean
  /** The control is a button whose words are part of its name. */
  namedByContent: boolean
}

export const settingsOf = ({ name, disabled, invalid }: FieldOptions) => ({
  name,
  disabled: Boolean(disabled),
  external: invalid,
})

export const initialFieldState = (options: FieldOptions): FieldState => ({
  ...settingsOf(options),
  formDisabled: false,
  focused: false,
  revealed: false,
  validity: VALID,
  required: false,
  labels: [],
  descriptions: [],
  errors: [],
  bound: false,
  controlId: null,
  labelable: true,
  namedByContent: false,
})

// Worked out ---------------------------------------------------------------------------------------------------------------

export const isShown = ({ external, revealed }: FieldState) => external ?? revealed
export const isInvalid = ({ external, validity }: FieldState) => external ?? !validity.valid

export const partState = (state: FieldState) => ({
  disabled: isDisabledState(state),
  required: state.required,
  focused: state.focused,
  invalid: isShown(state) && isInvalid(state),
  valid: state.external === undefined && state.revealed && state.validity.valid,
})

export function fieldAttrs(state: FieldState): Attributes {
  const attrs: Attributes = {}
  for (const [name, on] of Object.entries(partState(state))) attrs[`data-${name}`] = on ? '' : null
  return attrs
}

/** True: always. A key: while the control fails just so. */
export type ErrorMatch = boolean | ValidityKey

export function parseMatch(text: string | null): ErrorMatch | undefined {
  if (text === null) return undefined
  if (text === '' || text === 'true') return true
  return VALIDITY_KEYS.find((key) => key === text) ?? false
}

export function isErrorPresent(state: FieldState, match: ErrorMatch | undefined): boolean {
  if (typeof match === 'boolean') return match
  const { disabled, invalid } = partState(state)
  if (disabled || !invalid) return false
  return !match || (state.external === undefined && state.validity.flags.includes(match))
}

// The control --------------------------------------------------------------------------------------------------------------

export interface ControlIds {
  id?: string | null
  /** What describes the control without the field. */
  describedBy?: string | null
}

/** Before the parts are known, those that there usually are. */
function partIds(state: FieldState, id: string) {
  if (state.bound) return state
  const errors = isErrorPresent(state, undefined) ? [`${id}-error`] : []
  return { labels: [`${id}-label`], descriptions: [`${id}-description`], errors }
}

const joined = (...ids: (string | null | undefined)[]) => ids.filter(Boolean).join(' ') || null

export function controlAttrs(state: FieldState, fieldId: string, own: ControlIds): Attributes {
  const { labels, descriptions, errors } = partIds(state, fieldId)
  const id = own.id ?? controlIdOf(fieldId)
  return {
    id,
    'aria-labelledby': joined(...labels, state.namedByContent && labels.length ? id : null),
    'aria-describedby': joined(own.describedBy, ...descriptions, ...errors),
    'aria-invalid': partState(state).invalid ? 'true' : null,
    disabled: state.disabled ? '' : null,
    ...fieldAttrs(state),
  }
}
