/*
 * Declares the radio group as a primitive: options become state, the controller changes that
 * state, and the slots turn it back into attributes. Presses, keys and the hidden input all end in
 * the controller's `check`, and the store change that follows updates the radios, inputs and
 * marks. A radio, its input and its indicator share the radio's value as their key, which is how
 * they find one another. The input carries the choice into a form and hands resets and disabling
 * by the form back to the group.
 */
import { isDisabledState, stateAttrs } from '#renderer/kit/collection/forms.ts'
import { bindCheckInput, VISUALLY_HIDDEN_STYLE } from '#renderer/kit/collection/hiddenInputs.ts'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import type { PartRecord } from '#renderer/kit/core/types.ts'
import { elementKind } from '#renderer/kit/popup/buttonLike.ts'
import { bindIndicator } from './indicator.ts'
import {
  bindRadioGroup,
  isRadioDisabled,
  type RadioGroupApi,
  radioGroupController,
  type RadioGroupOptions,
  type RadioGroupState,
  radioStateAttrs,
  radioView,
} from './radioController.ts'

/**
 * Serves both the first state and every sync, so an option that is taken away falls back to false
 * instead of keeping its last value. `formDisabled` is left out, as the form sets it and a sync
 * must not wipe it.
 */
const settingsOf = ({ disabled, readOnly, required, name, form }: RadioGroupOptions) => ({
  disabled: Boolean(disabled),
  readOnly: Boolean(readOnly),
  required: Boolean(required),
  ...{ name, form },
})

/**
 * Null drops the attribute, so a state that is off isn't written as `false`.
 */
const word = (on: boolean) => (on ? 'true' : null)

/** A group of radios. `root` is one of them; its key is its value. */
export const radio = definePrimitive({
  name: 'radio',
  options: {
    value: 'string',
    defaultValue: 'string',
    onValueChange: 'callback',
    disabled: 'boolean',
    readOnly: 'boolean',
    required: 'boolean',
    name: 'string',
    form: 'string',
    loop: 'boolean',
    controller: 'value',
  },
  state(options: RadioGroupOptions): RadioGroupState {
    // The starting value is also the one for a reset: `defaultValue` `b` gives `value` and
    // `initial` both `b`.
    const value = options.value ?? options.defaultValue ?? null
    return { ...settingsOf(options), value, initial: value, formDisabled: false, stop: null, exiting: [] }
  },
  // Undefined options are left out, so drawing an uncontrolled group again keeps the person's
  // choice. A new `defaultValue` moves only the target of a reset.
  sync: (options) => ({
    ...settingsOf(options),
    ...(options.defaultValue !== undefined && { initial: options.defaultValue }),
    ...(options.value !== undefined && { value: options.value }),
  }),
  controlled: ['value'],
  api: radioGroupController,
  agent: { actions: ['setValue'], closed: true },
  slots: (slot) => ({
    group: slot({
      role: 'radiogroup',
      keys: { none: 'Focus stays on a radio, whose keydown handles them.' },
      state: (state) => ({
        value: state.value,
        disabled: isDisabledState(state),
        readOnly: state.readOnly,
        required: state.required,
      }),
      attrs: (state) => ({
        'aria-required': word(state.required),
        'aria-readonly': word(state.readOnly),
        'aria-disabled': word(isDisabledState(state)),
        ...stateAttrs(state),
      }),
      // Handed over as a function, because the group may be disabled or enabled long after it was
      // bound.
      bind: (el, { api, store }) => bindRadioGroup(el, api, () => isDisabledState(store.get())),
    }),
    root: slot({
      props: { value: 'string', disabled: 'boolean' },
      role: 'radio',
      focus: 'roving',
      keys: ['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight', 'Enter', ' '],
      state: (state, { key, props }) => radioView(state, key, props),
      attrs(state, part) {
        const { key, props, api } = part
        // A disabled group takes all its radios out of the Tab order. They get no native
        // `disabled` from it, only from their own prop.
        const groupStop = isDisabledState(state) ? '-1' : api.internal.roving.tabIndex(state, part)
        return {
          type: 'button',
          'aria-checked': String(state.value === key),
          disabled: props.disabled ? '' : null,
          'aria-disabled': word(isRadioDisabled(state, props)),
          tabindex: props.disabled ? null : groupStop,
          ...radioStateAttrs(state, key, props),
        }
      },
      press({ key, props, api }, event) {
        event.preventDefault()
        if (!props.disabled) api.internal.check(key, { reason: 'item-press', event })
      },
      on: {
        mousedown(event, { props, store }) {
          // Keeps a press from focusing the radio. A radio disabled through its group is no
          // natively disabled button, so the browser would focus it.
          if (isRadioDisabled(store.get(), props)) event.preventDefault()
        },
        keydown: (event, { el, api }) => api.internal.onKeyDown(event, el),
        keyup(event, { el, key, api }) {
          // A real button turns the space bar into a click, which arrives as a press. Choosing
          // here as well would do it twice.
          if (event.key !== ' ' || elementKind(el) === 'button') return
          api.internal.check(key, { reason: 'item-press', event })
        },
      },
      bind: (el, part) => part.api.internal.roving.bind(el, part as PartRecord<RadioGroupState, RadioGroupApi>),
    }),
    input: slot({
      props: { value: 'string', disabled: 'boolean' },
      // Browsers group radios by name. Without one, each required input would demand to be checked
      // itself, so the group's id steps in. `checked` follows `initial`, since the attribute is
      // the default that a native reset restores.
      attrs: (state, { id, key, props }) => ({
        type: 'radio',
        name: state.name ?? (state.required ? id : null),
        value: key,
        form: state.form,
        checked: state.initial === key ? '' : null,
        required: state.required ? '' : null,
        disabled: state.disabled || props.disabled ? '' : null,
        'aria-hidden': 'true',
        tabindex: '-1',
        style: VISUALLY_HIDDEN_STYLE,
      }),
      bind(el, { key, api, store }) {
        const { internal } = api
        return bindCheckInput(el as HTMLInputElement, {
          checked: () => store.get().value === key,
          subscribe: (listener) => store.subscribe(listener),
          focus: api.focus,
          reset: internal.reset,
          disabled: internal.setFormDisabled,
          control: () => internal.radio(key),
          activate: (event) => void internal.check(key, { reason: 'item-press', event }),
        })
      },
    }),
    indicator: slot({
      props: { value: { kind: 'string', from: 'root.value' }, keepMounted: 'boolean' },
      // When the choice goes from `a` to `b`, `a` is in `exiting` and its mark stays. `finishExit`
      // takes it out, and only then does the mark go.
      present: ({ value, exiting }, { key, props }) =>
        Boolean(props.keepMounted) || value === key || exiting.includes(key),
      // The indicator has no `disabled` of its own, so the props come from the radio with the same
      // key.
      state: (state, { key, api }) => radioView(state, key, api.internal.itemProps(key)),
      attrs: (state, { key, api }) => radioStateAttrs(state, key, api.internal.itemProps(key)),
      bind: (el, { key, props, api, store }) =>
        bindIndicator(el, {
          checked: () => store.get().value === key,
          isChanged: api.isChanged,
          // A mark that stays mounted plays its exit too, although it isn't removed afterwards.
          leaves: () => Boolean(props.keepMounted) || store.get().exiting.includes(key),
          finishExit: () => api.internal.finishExit(key),
          subscribe: (listener) => store.subscribe(listener),
        }),
    }),
  }),
})

export const radioSlots = radio.slots
