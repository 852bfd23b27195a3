/** What a check box and a switch have in common: a button that is on or off, and an input that carries it into a form. */
import {
  dispatchInputAndChange,
  type FormState,
  isDisabledState,
  isLockedState,
  stateAttrs,
  submitImplicitly,
} from '#renderer/kit/collection/forms.ts'
import { bindCheckInput, VISUALLY_HIDDEN_STYLE } from '#renderer/kit/collection/hiddenInputs.ts'
import { checkedStateAttrs } from '#renderer/kit/core/page/attributes.ts'
import { createControlledSetter } from '#renderer/kit/core/state/change.ts'
import type {
  Attributes,
  ChangeDetails,
  ChangeReason,
  PrimitiveContext,
  SlotBuilder,
} from '#renderer/kit/core/types.ts'
import { elementKind } from '#renderer/kit/popup/buttonLike.ts'

export type Checked = boolean | 'indeterminate'

export interface CheckableOptions<Value extends Checked = Checked> {
  checked?: Value
  defaultChecked?: Value
  onCheckedChange?(checked: Value, details: ChangeDetails): void
  disabled?: boolean
  /** Shows its state, which nobody may change. */
  readOnly?: boolean
  required?: boolean
  name?: string
  /** What a form submits while it is on. */
  value?: string
  form?: string
  controller?: object | null
}

export interface CheckableState extends Required<FormState> {
  checked: Checked
  /** What a form reset goes back to. */
  initial: Checked
  name: string | undefined
  value: string
  form: string | undefined
}

/**
 * `checked` and `defaultChecked` are left out, since how they are read depends on the component:
 * the check box also takes 'indeterminate'. A definition that spreads this adds them itself.
 */
export const CHECKABLE_OPTIONS = {
  onCheckedChange: 'callback',
  disabled: 'boolean',
  readOnly: 'boolean',
  required: 'boolean',
  name: 'string',
  value: 'string',
  form: 'string',
  controller: 'value',
} as const

/**
 * Missing flags become false, so that an option that was taken away overwrites the true still in
 * the state. `value` falls back to 'on', as in a native check box.
 */
const settingsOf = ({ disabled, readOnly, required, name, value = 'on', form }: CheckableOptions) => ({
  disabled: Boolean(disabled),
  readOnly: Boolean(readOnly),
  required: Boolean(required),
  ...{ name, value, form },
})

/**
 * What it starts with is also what a reset goes back to: with `checked: true` alone, both
 * `checked` and `initial` are true.
 */
export function initialCheckableState(options: CheckableOptions): CheckableState {
  const checked = options.checked ?? options.defaultChecked ?? false
  return { ...settingsOf(options), checked, initial: checked, formDisabled: false }
}

/**
 * `checked` and `initial` are part of the result only when their options are given; spreading
 * false adds nothing. An uncontrolled box thus keeps the state it has reached while its settings
 * are brought up to date. `formDisabled` comes from no option and isn't touched.
 */
export const syncCheckable = (options: CheckableOptions): Partial<CheckableState> => ({
  ...settingsOf(options),
  ...(options.defaultChecked !== undefined && { initial: options.defaultChecked }),
  ...(options.checked !== undefined && { checked: options.checked }),
})

export const checkableView = (state: CheckableState) => ({
  checked: state.checked === true,
  disabled: isDisabledState(state),
  readOnly: state.readOnly,
  required: state.required,
})

export const checkableStateAttrs = (state: CheckableState): Attributes => ({
  ...checkedStateAttrs(state.checked),
  ...stateAttrs(state),
})

/** A group in whose value the state is kept. */
export interface CheckableOwner {
  /**
   * Says whether the change was accepted; on false no form events are sent.
   */
  set(checked: Checked, details: ChangeReason): boolean
  form(): HTMLFormElement | null
}

export type CheckableApi = ReturnType<typeof createCheckableController>

/**
 * `owner` is asked again for each change, because the group is an option and can come or go. It is
 * handed `setOwn` so that it can bring this one's state in line after writing its own value.
 */
export function createCheckableController<S extends CheckableState>(
  ctx: PrimitiveContext<CheckableOptions, S>,
  owner: (setOwn: (checked: Checked, details: ChangeReason) => boolean) => CheckableOwner | undefined = () => undefined,
) {
  const { store } = ctx
  const set = createControlledSetter(ctx)
  const setOwn = (checked: Checked, details: ChangeReason) => set('checked', checked as S['checked'], { ...details })
  const input = () => ctx.element('input') as HTMLInputElement | null

  // A locked state refuses before the group or the callback hears of it. The input and change
  // events come last, and only for an accepted change, so that their listeners don't run for one
  // that was refused.
  function setChecked(checked: Checked, { reason = 'imperative', event }: Partial<ChangeReason> = {}): boolean {
    if (isLockedState(store.get())) return false
    const details = { reason, event }
    const group = owner(setOwn)
    const accepted = group ? group.set(checked, details) : setOwn(checked, details)
    if (accepted) dispatchInputAndChange(input())
    return accepted
  }

  return {
    getChecked: () => store.get().checked,
    setChecked,
    // 'indeterminate' isn't true, so toggling leads from it to on, and from there to off.
    toggle: (details?: Partial<ChangeReason>) => setChecked(store.get().checked !== true, details),
    focus: () => ctx.element('root')?.focus(),
    // The input knows its form best; without one the group is asked, and null means there is no
    // form.
    form: () => input()?.form ?? owner(setOwn)?.form() ?? null,

    internal: {
      root: () => ctx.element('root'),
      // Kept apart from `disabled`, which each sync of the options writes anew.
      setFormDisabled: (formDisabled: boolean) => store.set({ formDisabled } as Partial<S>),
      reset() {
        // In a group nothing is done here, as the value is the group's to reset. Otherwise this
        // goes past `setChecked`, so its check for a locked state doesn't hold a reset back, and
        // no input or change event is sent.
        if (!owner(setOwn)) setOwn(store.get().initial, { reason: 'reset' })
      },
    },
  }
}

const isNativeButton = (el: Element) => elementKind(el) === 'button'

export function checkableSlots<S extends CheckableState, A extends CheckableApi>(
  slot: SlotBuilder<S, A>,
  role: 'checkbox' | 'switch',
) {
  const root = slot({
    role,
    focus: 'tab-stop',
    state: checkableView,
    attrs(state) {
      // The native attribute follows `state.disabled` alone, whereas `aria-disabled` and the tab
      // stop follow this wider answer.
      const disabled = isDisabledState(state)
      return {
        type: 'button',
        'aria-checked': state.checked === 'indeterminate' ? 'mixed' : String(state.checked),
        'aria-readonly': state.readOnly ? 'true' : null,
        'aria-required': state.required ? 'true' : null,
        'aria-disabled': disabled ? 'true' : null,
        disabled: state.disabled ? '' : null,
        tabindex: disabled ? null : '0',
        ...checkableStateAttrs(state),
      }
    },
    press({ api }, event) {
      event.preventDefault()
      api.toggle({ reason: 'press', event })
    },
    on: {
      keydown(event, { el, api }) {
        // On anything but a native button, Space would scroll the page, and no click would come of
        // it. So the default is stopped here and `keyup` toggles. A native button makes its own
        // click from the key; toggling there as well would undo the press.
        if (event.key === ' ' && !isNativeButton(el)) event.preventDefault()
        if (event.key !== 'Enter') return
        event.preventDefault()
        // Enter submits the form instead of toggling, as in a native check box. The default is
        // stopped above because a button would turn the key into a click. A held key repeats, and
        // only its first event submits.
        const form = api.form()
        if (form && !event.repeat) submitImplicitly(form)
      },
      keyup(event, { el, api }) {
        if (event.key === ' ' && !isNativeButton(el)) api.toggle({ reason: 'press', event })
      },
    },
  })

  const input = slot({
    // In HTML the `checked` attribute is the default that a reset returns to, not the present
    // state. It therefore follows `initial`, while the present state goes through the binding
    // below.
    attrs: (state) => ({
      type: 'checkbox',
      name: state.name,
      value: state.value,
      form: state.form,
      checked: state.initial === true ? '' : null,
      required: state.required ? '' : null,
      disabled: state.disabled ? '' : null,
      'aria-hidden': 'true',
      tabindex: '-1',
      style: VISUALLY_HIDDEN_STYLE,
    }),
    bind: (el, { api, store }) =>
      bindCheckInput(el as HTMLInputElement, {
        // Passed as functions, so that the binding can read the state as it is at that moment.
        checked: () => store.get().checked === true,
        indeterminate: () => store.get().checked === 'indeterminate',
        subscribe: (listener) => store.subscribe(listener),
        focus: api.focus,
        reset: api.internal.reset,
        disabled: api.internal.setFormDisabled,
        control: api.internal.root,
        // Through `toggle`, so that the lock and the group apply here just as they do to a press
        // on the root.
        activate: (event) => void api.toggle({ reason: 'press', event }),
      }),
  })

  return { root, input }
}
