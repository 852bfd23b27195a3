/** The parts of a list component that take its value into a form. */
import type { SlotBuilder } from '#renderer/kit/core/types.ts'
import { openStateAttrs } from '#renderer/kit/core/page/attributes.ts'
import { type FormState, isDisabledState, stateAttrs } from './forms.ts'
import { bindValueInput, VISUALLY_HIDDEN_STYLE } from './hiddenInputs.ts'

export interface FormValueState extends FormState {
  multiple: boolean
  name?: string
  form?: string
  autoComplete?: string
}

export interface FormValueApi {
  focus(): void
  internal: {
    /** The keys of what is chosen. */
    serialized(): readonly string[]
    reset(): void
    setFormDisabled(disabled: boolean): void
    autofill?(text: string): void
  }
}

const slot: SlotBuilder<FormValueState, FormValueApi> = (given) => given

/**
 * One for the component. With several values, `valueInputSlot` carries them, and this one only says that there are any. Its
 * text isn't an attribute: React would hold on to it, while reset and autofill write it too.
 */
export const formInputSlot = (name = 'form-input') =>
  slot({
    attrs: (state, { id }) => ({
      id: `${id}-${name}`,
      type: 'text',
      name: state.multiple ? null : state.name,
      form: state.form,
      autocomplete: state.autoComplete,
      required: state.required ? '' : null,
      disabled: state.disabled ? '' : null,
      'aria-hidden': 'true',
      tabindex: '-1',
      style: VISUALLY_HIDDEN_STYLE,
    }),
    bind(el, { api, store }) {
      const { serialized, reset, setFormDisabled, autofill } = api.internal
      let keys: readonly string[] = []
      let text = ''
      return bindValueInput(el as HTMLInputElement, {
        value() {
          // Asked at every change of the component, and there may be thousands of keys.
          if (keys !== serialized()) text = (keys = serialized()).join(',')
          return text
        },
        subscribe: (listener) => store.subscribe(listener),
        focus: api.focus,
        disabled: setFormDisabled,
        reset,
        autofill,
      })
    },
  })

/** One for each chosen value. */
export const valueInputSlot = slot({
  props: { value: 'string' },
  attrs: (state, { props }) => ({
    type: 'hidden',
    name: state.name,
    value: props.value,
    form: state.form,
    disabled: isDisabledState(state) ? '' : null,
  }),
})

interface RootOptions {
  /** A press beside the control, on the component's own ground, is meant for it. */
  focusOnSelfClick: boolean
}

export const rootSlot = ({ focusOnSelfClick }: RootOptions) =>
  slot({
    attrs: (state: FormValueState & { open?: boolean }) => ({
      ...stateAttrs(state),
      ...openStateAttrs(Boolean(state.open)),
    }),
    press({ el, api }, event) {
      if (focusOnSelfClick && event.target === el) api.focus()
    },
  })
