/** A text field with an icon before it and a button that empties it. It follows whichever field is inside. */
import { inDisabledFieldset, watchFieldsetDisabled } from '#renderer/kit/collection/forms.ts'
import { type TextInput, watchInputValue, writeInputValue } from '#renderer/kit/collection/inputValue.ts'
import { ensureModalityTracking } from '#renderer/kit/core/focus/modality.ts'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import type { Cleanup, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { inputApiOf, inputAttrs } from './inputElement.ts'

interface GroupState {
  filled: boolean
  disabled: boolean
  readOnly: boolean
}

/**
 * A press on one of these inside the group keeps its own effect and doesn't send the focus to the
 * field.
 */
const INTERACTIVE = 'button, a[href], input, textarea, select, label, [tabindex]'

const findControl = (group: Element | null) =>
  group?.querySelector<TextInput>('input:not([type="hidden"]), textarea') ?? null

const isLocked = ({ disabled, readOnly }: GroupState) => disabled || readOnly

function createInputGroupApi(ctx: PrimitiveContext<object, GroupState>) {
  const { store } = ctx
  ensureModalityTracking()
  const control = () => findControl(ctx.element('group'))

  return {
    control,

    // A field of the kit is cleared through its API, so that its listener may refuse; a plain one
    // is written directly. The focus goes to the field either way, since the button disappears
    // once the field is empty.
    clear(event?: Event) {
      const el = control()
      if (!el || isLocked(store.get())) return
      const api = inputApiOf(el)
      if (api) api.internal.clearPress(event)
      else writeInputValue(el, '', { asUser: true })
      el.focus()
    },

    internal: { update: (patch: Partial<GroupState>) => store.set(patch) },
  }
}

type GroupApi = ReturnType<typeof createInputGroupApi>

function bindGroup(group: HTMLElement, { internal }: GroupApi): Cleanup {
  let followed: TextInput | null = null
  let stops: Cleanup[] = []

  // Three things can change the flags: the field's attributes, its value, and a fieldset around
  // it, which disables the field without touching its own disabled property.
  function follow(control: TextInput): Cleanup[] {
    const update = () =>
      internal.update({
        filled: control.value !== '',
        disabled: control.disabled || inDisabledFieldset(control),
        readOnly: control.readOnly,
      })
    const observer = new MutationObserver(update)
    observer.observe(control, { attributeFilter: ['disabled', 'readonly'] })
    update()
    return [() => observer.disconnect(), watchInputValue(control, update), watchFieldsetDisabled(control, update)]
  }

  // Runs on each change of children, so finding the same field returns at once and keeps its
  // watchers. Unfollowing comes before the new field is noted, because it sets followed to null.
  function look() {
    const control = findControl(group)
    if (control === followed) return
    unfollow()
    followed = control
    if (control) stops = follow(control)
    else internal.update({ filled: false, disabled: false, readOnly: false })
  }

  function unfollow() {
    for (const stop of stops) stop()
    stops = []
    followed = null
  }

  let isBound = true
  // A group released before the microtask runs must not start watchers that nobody would stop.
  queueMicrotask(() => isBound && look())
  const observer = new MutationObserver(look)
  observer.observe(group, { subtree: true, childList: true })
  return () => {
    isBound = false
    observer.disconnect()
    unfollow()
  }
}

export const inputGroup = definePrimitive({
  name: 'input',
  label: 'input-group',
  options: {},
  state: (): GroupState => ({ filled: false, disabled: false, readOnly: false }),
  api: createInputGroupApi,
  agent: { actions: ['clear'] },
  slots: (slot) => ({
    group: slot({
      state: (state) => state,
      attrs: inputAttrs,
      press({ el, api }, event) {
        // The nearest match can be the group itself or a label around it. Neither is a control
        // inside the group, so the field still gets the focus.
        const pressed = (event.target as Element).closest(INTERACTIVE)
        if (!pressed || pressed === el || !el.contains(pressed)) api.control()?.focus()
      },
      bind: (el, { api }) => bindGroup(el, api),
    }),
    clear: slot({
      present: (state) => state.filled && !isLocked(state),
      // Inside a form, a button without a type would submit it.
      attrs: (state) => ({ type: 'button', ...inputAttrs(state) }),
      press: ({ api }, event) => api.clear(event),
    }),
  }),
})
