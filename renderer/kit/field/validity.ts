/** What the browser says about the controls of a field. */
import { ownElements } from './controls.ts'

export const VALIDITY_KEYS = [
  'valueMissing',
  'typeMismatch',
  'patternMismatch',
  'tooLong',
  'tooShort',
  'rangeUnderflow',
  'rangeOverflow',
  'stepMismatch',
  'badInput',
  'customError',
] as const

export type ValidityKey = (typeof VALIDITY_KEYS)[number]

export interface FieldValidity {
  readonly valid: boolean
  /** What is wrong with the first control that fails. */
  readonly flags: readonly ValidityKey[]
  /** In the words and the language of the browser. */
  readonly message: string
}

export const VALID: FieldValidity = { valid: true, flags: [], message: '' }

/** The browser's own controls, and custom elements that take part in forms. */
export type ValidatableControl = HTMLInputElement

const isValidatable = (el: Element): el is ValidatableControl =>
  el.matches('input:not([type="hidden"]), select, textarea') || (el.localName.includes('-') && 'validity' in el)

export const validatableControls = (field: Element): ValidatableControl[] =>
  ownElements(field, '*').filter(isValidatable)

export function validityOf(controls: readonly ValidatableControl[]): FieldValidity {
  const failing = controls.find(({ willValidate, validity }) => willValidate && !validity.valid)
  if (!failing) return VALID
  const { validity, validationMessage: message } = failing
  return { valid: false, flags: VALIDITY_KEYS.filter((key) => validity[key]), message }
}

export const isRequired = (control: Element) => control.matches('[required], [aria-required="true"]')

export const sameValidity = (a: FieldValidity, b: FieldValidity) =>
  a.valid === b.valid && a.message === b.message && a.flags.join() === b.flags.join()
