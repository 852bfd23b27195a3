/** One of several. They are one stop for Tab, and the arrows choose as they go. */
import {
  dispatchInputAndChange,
  type FormState,
  isDisabledState,
  isLockedState,
  stateAttrs,
  submitImplicitly,
} from '#renderer/kit/collection/forms.ts'
import { labelsOf } from '#renderer/kit/collection/labels.ts'
import { arrowKeyStepAnyAxis, stepIndex } from '#renderer/kit/collection/navigation.ts'
import { listen } from '#renderer/kit/core/page/dom.ts'
import { createControlledSetter } from '#renderer/kit/core/state/change.ts'
import { deriveStateFromOptions } from '#renderer/kit/core/state/derivations.ts'
import type { ChangeDetails, ChangeReason, Cleanup, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { createRovingFocus } from '#renderer/kit/button/rovingFocus.ts'
import { elementKind } from '#renderer/kit/popup/buttonLike.ts'

export interface RadioGroupOptions {
  value?: string | null
  defaultValue?: string | null
  /** Null when a form reset takes the choice back. */
  onValueChange?(value: string | null, details: ChangeDetails): void
  disabled?: boolean
  readOnly?: boolean
  required?: boolean
  name?: string
  form?: string
  /** The arrows go round at the ends. */
  loop?: boolean
  controller?: object | null
}

export interface RadioGroupState extends Required<FormState> {
  value: string | null
  /**
   * The value that `internal.reset` goes back to. A later choice leaves it alone.
   */
  initial: string | null
  name: string | undefined
  form: string | undefined
  /**
   * Key of the radio that Tab lands on. The roving focus keeps it here, and a value arriving
   * through the options moves it too.
   */
  stop: string | null
  /** The radios whose mark is on its way out. */
  exiting: readonly string[]
}

export interface RadioProps {
  value?: string
  disabled?: boolean
}

export const isRadioDisabled = (state: FormState, { disabled }: RadioProps) =>
  Boolean(disabled) || isDisabledState(state)

export type RadioGroupApi = ReturnType<typeof radioGroupController>

export function radioGroupController(ctx: PrimitiveContext<RadioGroupOptions, RadioGroupState>) {
  const { id, store, options } = ctx
  const set = createControlledSetter(ctx)
  // Radios, inputs and indicators are all looked up by the radio's value, so two radios with the
  // same value can't be told apart.
  const radio = (value: string) => ctx.element('root', value)
  const itemProps = (value: string): RadioProps => ctx.props('root', value) ?? {}
  const inputs = () => [...ctx.parts()].filter(({ slot, el }) => slot === 'input' && el?.isConnected)

  const roving = createRovingFocus(ctx, {
    key: 'stop',
    remember: false,
    disabled: ({ props }) => isRadioDisabled(store.get(), props),
    focusable: ({ props }) => !isRadioDisabled(store.get(), props),
    preferred: ({ key }) => key === store.get().value,
    // While nothing is chosen, any enabled radio may be the stop. After that only the chosen one
    // may, and none if that one is disabled.
    claims: (state, { key, props }) => !isRadioDisabled(state, props) && (state.value === null || key === state.value),
    move(event, { from, items, rtl }) {
      // With Shift held there is no step, so the choice stays. Otherwise all four arrows count,
      // and `rtl` settles which way left and right lead.
      const step = event.shiftKey ? undefined : arrowKeyStepAnyAxis(event.key, rtl)
      return step && items[stepIndex(items.indexOf(from), step, items.length, options().loop ?? true)]?.key
    },
  })

  // What a change brings along -------------------------------------------------------------------------------------------

  const withLeaving = (value: string | null, { value: before, exiting }: RadioGroupState): readonly string[] => {
    // Takes out both the new value, whose mark is coming back, and the old one, which is added
    // again below and would otherwise stand there twice. From `a` to `b` gives `['a']`; going back
    // to `a` before that mark has left gives `['b']`.
    const others = exiting.filter((each) => each !== value && each !== before)
    // Without an indicator on the old radio nothing would call `finishExit`, and its key would
    // stay in the list.
    return before !== null && before !== value && ctx.element('indicator', before) ? [...others, before] : others
  }

  deriveStateFromOptions(ctx, ['exiting', 'stop'], (patch, state) => {
    const { value } = patch
    if (value === undefined || value === state.value) return undefined
    const exiting = withLeaving(value, state)
    // The stop follows the value only to a radio that is registered. A null or unknown value
    // leaves the stop where it was, so that Tab still has somewhere to land.
    return value !== null && radio(value) ? { exiting, stop: value } : { exiting }
  })

  let known = store.get()
  let changed = false
  ctx.onDestroy(
    store.subscribe(() => {
      // `known` has to move on before the `set` below. That `set` changes the store again, and the
      // next run then finds equal values and ends there.
      const before = known
      known = store.get()
      if (known.value === before.value) return
      changed = true
      // Reckoned from the state before the change, so a list that the derivation above has already
      // written comes out the same instead of growing.
      store.set({ exiting: withLeaving(known.value, before) })
    }),
  )

  // The one way in for presses, arrows and the API. It answers false when the group is locked, the
  // radio is disabled or the setter declines. Null names no radio, so only the lock can refuse it
  // up front.
  function check(value: string | null, { reason = 'imperative', event }: Partial<ChangeReason> = {}): boolean {
    if (isLockedState(store.get()) || (value !== null && itemProps(value).disabled)) return false
    if (!set('value', value, { reason, event })) return false
    // Reads the value back instead of trusting the argument, because a controlled group may still
    // hold the old one. The events go to the input of the radio that is really chosen.
    const { value: held } = store.get()
    dispatchInputAndChange(inputs().find(({ key }) => key === held)?.el)
    return true
  }

  // Found through the first connected input, so a group drawn without inputs has no form and Enter
  // submits nothing.
  const formOf = () => (inputs()[0]?.el as HTMLInputElement | undefined)?.form ?? null

  return {
    id,
    getValue: () => store.get().value,
    isChanged: () => changed,
    setValue: check,
    focus: () => roving.focus(),
    form: formOf,

    internal: {
      check,
      roving,
      radio,
      itemProps,
      // Goes past `check`: a locked group is reset as well, and no input or change events are
      // sent.
      reset: () => void set('value', store.get().initial, { reason: 'reset' }),
      setFormDisabled: (formDisabled: boolean) => store.set({ formDisabled }),
      finishExit: (value: string) => store.set({ exiting: store.get().exiting.filter((each) => each !== value) }),

      onKeyDown(event: KeyboardEvent, el: HTMLElement) {
        if (event.altKey || event.ctrlKey || event.metaKey) return
        if (event.key === 'Enter') {
          event.preventDefault()
          const form = formOf()
          // A held key repeats, and would submit the form again each time.
          if (form && !event.repeat) submitImplicitly(form)
        } else if (event.key === ' ') {
          if (elementKind(el) !== 'button') event.preventDefault()
        } else {
          const moved = roving.keydown(event, el)
          // With a single radio that can be reached, the arrows lead back to where they started,
          // which is no choice. In a read-only group `check` refuses, so the value stays.
          if (moved && moved.key !== moved.from) check(moved.key, { reason: 'list-navigation', event })
        }
      },
    },
  }
}

export function bindRadioGroup(el: HTMLElement, { focus }: RadioGroupApi, isDisabled: () => boolean): Cleanup {
  let pressed: HTMLLabelElement | null = null
  const stops = [
    listen(el, 'click', (event) => {
      // Clicks on the radios bubble up to here too. Only one on the group element itself passes
      // the focus on.
      if (event.target === el) focus()
    }),
    // The browser would give the focus to the control of a label, although nobody may use it.
    listen(el.ownerDocument, 'pointerdown', ({ target }) => {
      // Listens on the document since a label may stand outside the group. Each press overwrites
      // the last, so a label is remembered only until the next one.
      pressed = (isDisabled() && target instanceof Element && target.closest('label')) || null
    }),
    listen(el, 'focusin', ({ target }) => {
      if (pressed && labelsOf(target as Element).includes(pressed)) (target as HTMLElement).blur()
    }),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

export const radioView = (state: RadioGroupState, key: string, props: RadioProps) => ({
  checked: state.value === key,
  disabled: isRadioDisabled(state, props),
  readOnly: state.readOnly,
  required: state.required,
})

export const radioStateAttrs = (state: RadioGroupState, key: string, props: RadioProps) => ({
  'data-checked': state.value === key ? '' : null,
  'data-unchecked': state.value === key ? null : '',
  ...stateAttrs({ ...state, disabled: isRadioDisabled(state, props) }),
})
