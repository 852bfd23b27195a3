/** A text field that tells of each change before it is made. Who listens may refuse it. */
import { type TextInput, watchInputValue, writeInputValue } from '#renderer/kit/collection/inputValue.ts'
import { listen } from '#renderer/kit/core/page/dom.ts'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { createControlledSetter } from '#renderer/kit/core/state/change.ts'
import { deriveStateFromState } from '#renderer/kit/core/state/derivations.ts'
import type { Attributes, ChangeDetails, ChangeReason, Cleanup, PrimitiveContext } from '#renderer/kit/core/types.ts'

export interface InputOptions {
  value?: string
  defaultValue?: string
  onValueChange?(value: string, details: ChangeDetails): void
  controller?: object | null
}

export interface InputState {
  value: string
  filled: boolean
}

export type InputApi = ReturnType<typeof createInputApi>

/**
 * Filled and emptied by bindElement, so that an input group can get from the bare element to its
 * component.
 */
const bound = new WeakMap<Element, InputApi>()

/** The component behind a text field, when the field is one of the kit. */
export const inputApiOf = (el: Element): InputApi | undefined => bound.get(el)

export function createInputApi(ctx: PrimitiveContext<InputOptions, InputState>) {
  const { store, options } = ctx
  const set = createControlledSetter(ctx)
  deriveStateFromState(ctx, ['filled'], ({ value }) => ({ filled: value !== '' }))
  const isControlled = () => options().value !== undefined
  let element: TextInput | null = null
  /** What the kit itself writes is no news. */
  let writing = false

  // Listeners that run during the write see the flag and ignore it. It is lowered even when the
  // write throws, or later typing would go unheard.
  function quietly(run: () => void) {
    writing = true
    try {
      run()
    } finally {
      writing = false
    }
  }

  function write(value: string, { asUser = false } = {}) {
    const el = element
    if (el && el.value !== value) quietly(() => writeInputValue(el, value, { asUser }))
  }

  // Asks first and writes after: a refused value doesn't reach the element, and the caller gets
  // false.
  function setValue(value: string, { reason = 'imperative', event }: Partial<ChangeReason> = {}): boolean {
    if (!set('value', value, { reason, event })) return false
    write(value, { asUser: true })
    return true
  }

  function hearTyping(el: TextInput, event: Event) {
    const before = store.get().value
    if (writing || el.value === before || set('value', el.value, { reason: 'input-change', event })) return
    if ((event as InputEvent).isComposing) {
      // The text is the input method's until it is done. React would put it back, had it not written it itself.
      const text = el.value
      quietly(() => (el.value = text))
      return
    }
    // A refused change is undone and the caret goes back to where it was. When abc became axbc,
    // the caret is at 2 and 1 was added, so it lands at 1. It has to be read before the write,
    // which can move it, and is null for types without a text selection, such as email.
    const caret = el.selectionStart
    const added = el.value.length - before.length
    write(before)
    if (caret !== null) el.setSelectionRange(Math.max(0, caret - added), Math.max(0, caret - added))
  }

  function hearReset(el: TextInput) {
    const before = store.get().value
    // The element already holds the text of the reset here. If that is refused, the value from
    // before is written back.
    if (el.value !== before && !set('value', el.value, { reason: 'reset' })) write(before)
  }

  function bindElement(el: TextInput): Cleanup {
    element = el
    bound.set(el, api)
    // Text the element already has wins over the state; only an empty one without a default of its
    // own is filled from it. Afterwards the state takes what the element really holds. A
    // controlled value is left alone.
    if (!isControlled()) {
      if (!el.value && !el.defaultValue) write(store.get().value)
      store.set({ value: el.value })
    }
    // The end of a composition is heard too, because a refusal during it leaves the text standing.
    // That event has no isComposing, so a second refusal does put the old text back.
    const stops = [
      listen(el, 'input', (event) => hearTyping(el, event)),
      listen(el, 'compositionend', (event) => hearTyping(el, event)),
      watchInputValue(el, (event) => {
        if (event === 'reset') hearReset(el)
        else if (event === 'write' && !writing && !isControlled()) store.set({ value: el.value })
      }),
    ]
    return () => {
      for (const stop of stops) stop()
      bound.delete(el)
      element = null
    }
  }

  const clear = ({ reason = 'imperative', event }: Partial<ChangeReason> = {}) => setValue('', { reason, event })
  const api = {
    getValue: () => store.get().value,
    setValue,
    clear,
    focus: () => element?.focus(),
    internal: {
      clearPress: (event?: Event) => clear({ reason: 'clear-press', event }),
      bindElement,
    },
  }
  return api
}

/**
 * An empty string makes a bare attribute, null stands for none.
 */
const flag = (on: boolean | undefined) => (on ? '' : null)

interface Flags {
  filled: boolean
  disabled?: boolean
  readOnly?: boolean
  required?: boolean
}

export const inputAttrs = ({ filled, disabled, readOnly, required }: Flags): Attributes => ({
  'data-filled': flag(filled),
  'data-disabled': flag(disabled),
  'data-readonly': flag(readOnly),
  'data-required': flag(required),
})

const flagsOf = ({ filled }: InputState, { disabled, readOnly, required }: Omit<Flags, 'filled'>) => ({
  filled,
  disabled: Boolean(disabled),
  readOnly: Boolean(readOnly),
  required: Boolean(required),
})

const stateOf = (value: string) => ({ value, filled: value !== '' })

export const input = definePrimitive({
  name: 'input',
  options: { value: 'string', defaultValue: 'string', onValueChange: 'callback', controller: 'value' },
  // An empty string is still a value: with it and a default of x, the field starts empty and not
  // filled.
  state: ({ value, defaultValue = '' }: InputOptions): InputState => stateOf(value ?? defaultValue),
  // Undefined changes nothing, so an uncontrolled field keeps what was typed when its options are
  // read again.
  sync: ({ value }) => (value === undefined ? {} : stateOf(value)),
  live: ['value'],
  controlled: ['value'],
  api: createInputApi,
  agent: { actions: ['setValue', 'clear'] },
  slots: (slot) => ({
    root: slot({
      props: { disabled: 'boolean', readOnly: 'boolean', required: 'boolean' },
      focus: 'native',
      state: (state, { props }) => flagsOf(state, props),
      attrs: (state, { props }) => inputAttrs(flagsOf(state, props)),
      bind: (el, { api }) => api.internal.bindElement(el as TextInput),
    }),
  }),
})
