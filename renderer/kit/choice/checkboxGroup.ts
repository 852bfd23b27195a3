/** A list of values, each with its check box. One more box may stand for all of them. */
import { type FormState, isDisabledState, stateAttrs } from '#renderer/kit/collection/forms.ts'
import { bindCheckInput, VISUALLY_HIDDEN_STYLE } from '#renderer/kit/collection/hiddenInputs.ts'
import { sortByReference } from '#renderer/kit/collection/navigation.ts'
import { createDomOrderedRegistry } from '#renderer/kit/core/focus/documentOrder.ts'
import { idFragment } from '#renderer/kit/core/page/attributes.ts'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { createControlledSetter } from '#renderer/kit/core/state/change.ts'
import { sameValue } from '#renderer/kit/core/state/equality.ts'
import type { ChangeDetails, ChangeReason, Cleanup, PrimitiveContext } from '#renderer/kit/core/types.ts'
import type { Checked } from './checkable.ts'

export interface CheckboxGroupOptions {
  value?: readonly string[]
  defaultValue?: readonly string[]
  onValueChange?(value: readonly string[], details: ChangeDetails): void
  /** All that the box for the whole group stands for, also what isn't drawn now. */
  allValues?: readonly string[]
  disabled?: boolean
  readOnly?: boolean
  required?: boolean
  name?: string
  form?: string
  controller?: object | null
}

export interface CheckboxGroupState extends Required<FormState> {
  value: readonly string[]
  /**
   * A form reset goes back to this. It starts as the first value and follows defaultValue when a
   * sync brings one.
   */
  initial: readonly string[]
  allValues: readonly string[] | undefined
  name: string | undefined
  form: string | undefined
  /** The values that have a box, and of these the ones that aren't disabled. */
  children: readonly string[]
  enabled: readonly string[]
  /**
   * The element ids of the boxes in document order, joined by spaces.
   */
  ids: string
}

interface Member {
  key: string
  el: HTMLElement
  isDisabled(): boolean
}

export type CheckboxGroupApi = ReturnType<typeof checkboxGroupController>

export function checkboxGroupController(ctx: PrimitiveContext<CheckboxGroupOptions, CheckboxGroupState>) {
  const { id, store } = ctx
  const set = createControlledSetter(ctx)
  const members = createDomOrderedRegistry<Member>()
  const disabled = () => isDisabledState(store.get())
  const input = () => ctx.element('group-input') as HTMLInputElement | null

  // With no argument it reads the store at the time of the call. An empty allValues still counts
  // as given; undefined falls back to the values that have a box.
  const reference = ({ allValues, children } = store.get()) => allValues ?? children
  // A value without a box is not disabled, so setAll can still add or drop it. With allValues a,
  // b, c and boxes for a and b, turning all on gives a, b, c.
  const isMemberDisabled = (value: string) => {
    const { children, enabled } = store.get()
    return children.includes(value) && !enabled.includes(value)
  }
  const checked = (value: string) => store.get().value.includes(value)

  // Both setChild and setAll end here, and so does a form reset. It answers false only when the
  // group is disabled or the setter refuses. A list equal to the present value answers true
  // without a change being told. readOnly does not stop it.
  function change(list: readonly string[], { reason = 'imperative', event }: Partial<ChangeReason> = {}): boolean {
    if (disabled()) return false
    if (sameValue(list, store.get().value)) return true
    // The order follows the reference, not the order of the presses: c checked first and then a is
    // stored as a, c.
    return set('value', sortByReference(list, reference()), { reason, event })
  }

  let refreshing = false

  // Many boxes may register in one render. The flag lets the first call queue one microtask and
  // the others lean on it, so the store is written once for them together.
  function refreshChildren() {
    if (refreshing) return
    refreshing = true
    queueMicrotask(() => {
      // Cleared before the store is written, so that a box registering in answer to that write can
      // queue another pass.
      refreshing = false
      const present = members.list()
      store.set({
        children: present.map(({ key }) => key),
        enabled: present.filter((member) => !member.isDisabled()).map(({ key }) => key),
        ids: present.map(({ el }) => el.id).join(' '),
      })
    })
  }

  return {
    id,
    getValue: () => store.get().value,
    setValue: change,
    // Asks the boxes themselves and not the stored list, which may lag by a microtask. With no
    // enabled box nothing happens.
    focus: () =>
      members
        .list()
        .find((member) => !member.isDisabled())
        ?.el.focus(),
    name: () => store.get().name,
    form: () => store.get().form,
    disabled,
    readOnly: () => store.get().readOnly,
    checked,

    // Counts disabled boxes too, and ignores checked values that are not in the reference. With a,
    // b, c and a, b checked the answer is 'indeterminate'. Zero is tested first, so that an empty
    // reference gives false and not true.
    parentChecked(): Checked {
      const all = reference()
      const count = all.filter(checked).length
      return count === 0 ? false : count === all.length || 'indeterminate'
    },

    // Takes the value out before adding it again, so turning on what is already on makes no
    // duplicate.
    setChild(value: string, on: boolean, details?: Partial<ChangeReason>) {
      const others = store.get().value.filter((each) => each !== value)
      return change(on ? [...others, value] : others, details)
    },

    // Differs from parentChecked by passing over disabled boxes: with a and b checked and c
    // disabled this is true while parentChecked is 'indeterminate'. A value without a box must be
    // checked to count.
    allEnabledChecked: () => reference().every((value) => isMemberDisabled(value) || checked(value)),
    formOwner: () => input()?.form ?? null,

    /** What is disabled stays as it is. */
    setAll(on: boolean, details?: Partial<ChangeReason>) {
      const { value } = store.get()
      const added = reference().filter((each) => !value.includes(each) && !isMemberDisabled(each))
      // Turning off keeps the checked values whose box is disabled: a, b, c with c disabled leaves
      // c.
      return change(on ? [...value, ...added] : value.filter(isMemberDisabled), details)
    },

    childIds: () => store.get().ids,

    // The caller must run the returned cleanup when the box goes, or its value stays among the
    // children. An id that the element already has is kept, since others may refer to it.
    register(value: string, el: HTMLElement, isDisabled: () => boolean): Cleanup {
      el.id ||= `${id}-${idFragment(value)}`
      const remove = members.add({ key: value, el, isDisabled })
      refreshChildren()
      return () => {
        remove()
        refreshChildren()
      }
    },

    subscribe: (listener: () => void) => store.subscribe(listener),

    internal: {
      // Passes through change, so a disabled group keeps its value when the form is reset.
      reset: () => void change(store.get().initial, { reason: 'reset' }),
      setFormDisabled: (formDisabled: boolean) => store.set({ formDisabled }),
      refreshChildren,
    },
  }
}

/**
 * Shared by state and sync. It leaves out formDisabled, which comes from the form and not from the
 * options.
 */
const settingsOf = ({ allValues, disabled, readOnly, required, name, form }: CheckboxGroupOptions) => ({
  disabled: Boolean(disabled),
  readOnly: Boolean(readOnly),
  required: Boolean(required),
  ...{ allValues, name, form },
})

export const checkboxGroup = definePrimitive({
  name: 'checkbox',
  label: 'checkbox-group',
  options: {
    value: 'list',
    defaultValue: 'list',
    onValueChange: 'callback',
    allValues: 'list',
    disabled: 'boolean',
    readOnly: 'boolean',
    required: 'boolean',
    name: 'string',
    form: 'string',
    controller: 'value',
  },
  state(options: CheckboxGroupOptions): CheckboxGroupState {
    // A given value wins over the default, and whichever is taken also becomes what a reset
    // returns to.
    const value = options.value ?? options.defaultValue ?? []
    return { ...settingsOf(options), value, initial: value, formDisabled: false, children: [], enabled: [], ids: '' }
  },
  // An empty list is truthy, so a page can clear the group with an empty value. With no value
  // given the key is left out and the group keeps its own.
  sync: (options) => ({
    ...settingsOf(options),
    ...(options.defaultValue && { initial: options.defaultValue }),
    ...(options.value && { value: options.value }),
  }),
  live: ['ids'],
  controlled: ['value'],
  api: checkboxGroupController,
  agent: { actions: ['setValue', 'setAll'] },
  slots: (slot) => ({
    group: slot({
      role: 'group',
      state: (state) => ({
        value: state.value,
        disabled: isDisabledState(state),
        readOnly: state.readOnly,
        required: state.required,
      }),
      attrs: (state) => ({ 'aria-disabled': isDisabledState(state) ? 'true' : null, ...stateAttrs(state) }),
    }),
    /** Blocks a form while nothing is checked that must be. */
    'group-input': slot({
      // Carries no name, so it adds no entry of its own to the form data. The checked attribute is
      // the default that the browser resets to; the live state comes from bind.
      attrs: (state) => ({
        type: 'checkbox',
        form: state.form,
        checked: state.initial.length ? '' : null,
        required: state.required ? '' : null,
        disabled: state.disabled ? '' : null,
        'aria-hidden': 'true',
        tabindex: '-1',
        style: VISUALLY_HIDDEN_STYLE,
      }),
      bind: (el, { api, store }) =>
        bindCheckInput(el as HTMLInputElement, {
          // Only enabled boxes count. When the one checked value belongs to a disabled box, a
          // required group still blocks its form.
          checked: () => store.get().enabled.some(api.checked),
          subscribe: api.subscribe,
          focus: api.focus,
          reset: api.internal.reset,
          disabled: api.internal.setFormDisabled,
        }),
    }),
  }),
})
