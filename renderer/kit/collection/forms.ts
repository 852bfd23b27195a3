/** Makes a component of the kit behave in a form as the browser's own controls do. */
import { HAS_DOM } from '#renderer/kit/core/page/dom.ts'
import { afterTask, inMicrotask } from '#renderer/kit/core/page/timing.ts'
import type { Attributes, Cleanup, PrimitiveStore } from '#renderer/kit/core/types.ts'

// State ------------------------------------------------------------------------------------------------------------------

export interface FormState {
  disabled?: boolean
  /** Inside a disabled `fieldset`. */
  formDisabled?: boolean
  readOnly?: boolean
  required?: boolean
}

export const isDisabledState = ({ disabled, formDisabled }: FormState): boolean => Boolean(disabled || formDisabled)

/** Nobody may change it. */
export const isLockedState = (state: FormState): boolean => isDisabledState(state) || Boolean(state.readOnly)

const flag = (on: boolean | undefined) => (on ? '' : null)

export const stateAttrs = (state: FormState): Attributes => ({
  'data-disabled': flag(isDisabledState(state)),
  'data-readonly': flag(state.readOnly),
  'data-required': flag(state.required),
})

// Fieldsets --------------------------------------------------------------------------------------------------------------

/** What stands in the legend of a disabled `fieldset` stays usable: there is the switch that enables it again. */
export function inDisabledFieldset(el: Element): boolean {
  for (let set = el.parentElement?.closest('fieldset'); set; set = set.parentElement?.closest('fieldset')) {
    const legend = [...set.children].find((child) => child.localName === 'legend')
    if (set.disabled && !legend?.contains(el)) return true
  }
  return false
}

/** Tells at first, and then whenever it changes. Outside any `fieldset` there is nothing to watch. */
export function watchFieldsetDisabled(el: Element, callback: (disabled: boolean) => void): Cleanup {
  let observer: MutationObserver | undefined
  let last: boolean | undefined

  function check() {
    observer?.disconnect()
    for (let at = el.parentElement; at?.closest('fieldset'); at = at.parentElement) {
      observer ??= new MutationObserver(check)
      observer.observe(at, { childList: true, attributeFilter: ['disabled'] })
    }
    const disabled = inDisabledFieldset(el)
    if (disabled === last) return
    last = disabled
    callback(disabled)
  }

  const cancel = el.isConnected ? check() : inMicrotask(check)
  return () => {
    cancel?.()
    observer?.disconnect()
  }
}

export const bindFormDisabled = (el: Element, store: PrimitiveStore<{ formDisabled: boolean }>): Cleanup =>
  watchFieldsetDisabled(el, (formDisabled) => store.set({ formDisabled }))

// Events -----------------------------------------------------------------------------------------------------------------

/** The browser puts its own inputs back only after the event, and not when somebody prevents it. */
export function afterFormReset(event: Event, callback: () => void): Cleanup {
  return afterTask(() => {
    if (!event.defaultPrevented) callback()
  })
}

/** So that who listens to a form hears of the change, as with the browser's own inputs. */
export function dispatchInputAndChange(
  el: Element | null | undefined,
  events: readonly ('input' | 'change')[] = ['input', 'change'],
): void {
  queueMicrotask(() => {
    if (!el?.isConnected) return
    for (const type of events) el.dispatchEvent(new Event(type, { bubbles: true, composed: type === 'input' }))
  })
}

const TEXT_ENTRY_TYPES = new Set(
  'text search url tel email password date month week time datetime-local number'.split(' '),
)

/** What Enter in one of the browser's own inputs does. */
export function submitImplicitly(form: HTMLFormElement): void {
  const controls = (form.getRootNode() as ParentNode).querySelectorAll<HTMLButtonElement | HTMLInputElement>(
    'button, input',
  )
  const own = [...controls].filter((control) => control.form === form)
  const button = own.find(({ type }) => type === 'submit' || type === 'image')
  if (button) {
    if (!button.matches(':disabled')) button.click()
  } else if (own.filter(({ localName, type }) => localName === 'input' && TEXT_ENTRY_TYPES.has(type)).length < 2) {
    form.requestSubmit()
  }
}

// Validation -------------------------------------------------------------------------------------------------------------

const messages = new Map<string, string>()

/** What the browser says, in its language, about a required control of this type that is empty. */
export function requiredMessage(type: string): string {
  if (!HAS_DOM) return ''
  let message = messages.get(type)
  if (message === undefined) {
    const control = document.createElement(type === 'select' ? 'select' : 'input')
    if (control instanceof HTMLInputElement) control.type = type
    control.name = 'message'
    control.required = true
    messages.set(type, (message = control.validationMessage))
  }
  return message
}

/** Forms whose first invalid control has taken the focus in this task. */
const taken = new WeakSet<Node>()

export const invalidFocusTaken = (control: HTMLElement, form?: HTMLFormElement | null): boolean =>
  taken.has(form ?? control.ownerDocument)

/** Of all that is wrong in a form, the person is led to the first. */
export function focusFirstInvalid(control: HTMLElement, form?: HTMLFormElement | null): void {
  if (invalidFocusTaken(control, form)) return
  const scope = form ?? control.ownerDocument
  taken.add(scope)
  afterTask(() => taken.delete(scope))
  control.focus()
}
