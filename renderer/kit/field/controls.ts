/** The control that a field is about: where it is, and what a press on its label does to it. */

const FIELD = '[data-slot="field"]'

/** What belongs to the field itself, in document order: a field inside it has its own. */
export const ownElements = (field: Element, selector: string): HTMLElement[] =>
  [field, ...field.querySelectorAll(selector)].filter(
    (el): el is HTMLElement => el.matches(selector) && el.closest(FIELD) === field,
  )

const CONTROLS = [
  '[data-slot="slider"]',
  '[data-slot="color-picker"]',
  '[data-slot="date-input"]',
  '[data-slot="time-input"]',
  'input:not([type="hidden"]):not([aria-hidden="true"])',
  'select',
  'textarea',
  '[data-slot="checkbox-group"]',
  '[role="checkbox"]',
  '[role="switch"]',
  '[role="radiogroup"]',
  '[role="radio"]',
  '[role="combobox"]',
  '[role="slider"]',
  '[role="spinbutton"]',
  '[role="textbox"]',
  '[role="listbox"]',
  '[data-slot="file-input-trigger"]',
].join()

/** Of a slider with one thumb the thumb is the control, of one with several the whole. */
const isSingleSlider = (el: Element) =>
  el.matches('[data-slot="slider"]') && !el.querySelector('[data-slot="slider-thumb"][data-index="1"]')

export const findControl = (field: Element): HTMLElement | undefined =>
  ownElements(field, CONTROLS).find((el) => !isSingleSlider(el))

/** A button that is called by what is in it. */
export const isPlainButton = (el: Element) => el.matches('button:not([role])')

const TAKES_CLICK =
  'button:not([role]), [role="checkbox"], [role="switch"], [role="radio"], [role="radiogroup"], ' +
  'input[type="checkbox"], input[type="radio"]'

export function activateControl(control: HTMLElement): void {
  if (control.matches(TAKES_CLICK)) control.click()
  else if (control.matches('[role="group"]')) {
    const first = control.querySelector<HTMLElement>('input:not([type="hidden"]):not([aria-hidden="true"])')
    const target = first ?? control.querySelector<HTMLElement>('[tabindex="0"]')
    target?.focus()
  } else control.focus()
}
