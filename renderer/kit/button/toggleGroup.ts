/** Toggles of which one can be on, or several. They are one stop for Tab; inside a toolbar they share that of the toolbar. */
import { bindFormDisabled, isDisabledState } from '#renderer/kit/collection/forms.ts'
import { parseOrientation, sortByReference } from '#renderer/kit/collection/navigation.ts'
import { createDomOrderedRegistry } from '#renderer/kit/core/focus/documentOrder.ts'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { createControlledSetter } from '#renderer/kit/core/state/change.ts'
import type { ChangeDetails, ChangeReason, Cleanup, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { flag } from './pressElement.ts'
import { createRovingFocus } from './rovingFocus.ts'
import { createRovingScope, type RovingScope } from './rovingScope.ts'

export interface ToggleGroupOptions {
  value?: readonly string[]
  defaultValue?: readonly string[]
  onValueChange?(value: readonly string[], details: ChangeDetails): void
  multiple?: boolean
  /** Whether the one that is on can be switched off again. */
  deselectable?: boolean
  disabled?: boolean
  orientation?: 'horizontal' | 'vertical'
  /** Goes round at the ends. */
  loop?: boolean
  controller?: object | null
  toolbar?(): RovingScope
}

export interface ToggleGroupState {
  value: readonly string[]
  multiple: boolean
  deselectable: boolean
  disabled: boolean
  formDisabled: boolean
  orientation: 'horizontal' | 'vertical'
  stop: string | null
  /** The toolbar around is disabled. */
  scopeDisabled: boolean
}

const isGroupDisabled = (state: ToggleGroupState) => isDisabledState(state) || state.scopeDisabled

interface GroupItem {
  key: string
  el: HTMLElement
  value(): string
  disabled(): boolean
}

export type ToggleGroupApi = ReturnType<typeof createToggleGroupApi>

export function createToggleGroupApi(ctx: PrimitiveContext<ToggleGroupOptions, ToggleGroupState>) {
  const { store, options } = ctx
  const set = createControlledSetter(ctx)
  const items = createDomOrderedRegistry<GroupItem>()
  // Finds an item by value, the first in the list if two share it. A value without an item gives
  // undefined, and `allows` then has no item whose `disabled` could refuse.
  const itemOf = (value: string) => items.list().find((item) => item.value() === value)

  const disabled = () => isGroupDisabled(store.get())
  const orientation = () => store.get().orientation
  const isPressed = (value: string) => store.get().value.includes(value)
  const inDocumentOrder = (values: readonly string[]) =>
    sortByReference(
      values,
      items.list().map((item) => item.value()),
    )

  const roving = createRovingFocus(ctx, {
    key: 'stop',
    orientation,
    loop: () => options().loop ?? true,
    disabled: ({ props }) => props.disabled(),
    preferred: ({ props }) => props.preferred(),
    // With nothing on, an enabled item claims the stop; once the value holds something, just an
    // enabled one that is on. For the value ['b'] this gives true for b and false for a. In a
    // disabled group it is true for all.
    claims: (state, { props }) =>
      isGroupDisabled(state) || (!props.disabled() && (!state.value.length || props.preferred())),
  })
  const own = createRovingScope(store, roving, {
    orientation,
    disabled,
    keydown(event, el) {
      if (!event.shiftKey) roving.keydown(event, el)
    },
  })
  // Worked out on each call from the options. With a toolbar around, items bind to its scope and
  // the group's own roving gets none of them.
  const scope = () => options().toolbar?.() ?? own

  // Refuses a change that would change nothing. Switching off also needs `multiple` or
  // `deselectable`, so a single group with `deselectable` false keeps its one item on, though
  // another item can still replace it.
  function allows(value: string, pressed: boolean): boolean {
    const { multiple, deselectable } = store.get()
    if (disabled() || itemOf(value)?.disabled() || pressed === isPressed(value)) return false
    return pressed || multiple || deselectable
  }

  // Builds the new list from the old one. Single: ['a'] with b pressed becomes ['b'], and with a
  // released []. Multiple: ['a', 'c'] with b pressed is first ['a', 'c', 'b'] and then sorted to
  // ['a', 'b', 'c'] if the items stand in that order, so the order of presses doesn't show in the
  // value.
  function press(value: string, pressed: boolean, { reason = 'imperative', event }: Partial<ChangeReason> = {}) {
    if (!allows(value, pressed)) return false
    const { value: before, multiple } = store.get()
    const others = multiple ? before.filter((each) => each !== value) : []
    const after = pressed ? [...others, value] : others
    return set('value', multiple ? inDocumentOrder(after) : after, { reason, event })
  }

  return {
    getValue: () => store.get().value,
    // Doesn't ask `allows`, so a disabled group or item is no reason to refuse here. A single
    // group takes the first entry alone: ['b', 'a'] becomes ['b'].
    setValue: (list: readonly string[], { reason = 'imperative', event }: Partial<ChangeReason> = {}) =>
      set('value', store.get().multiple ? inDocumentOrder(list) : list.slice(0, 1), { reason, event }),
    isPressed,
    toggle: (value: string, details?: Partial<ChangeReason>) => press(value, !isPressed(value), details),

    // A value without an item does nothing. In a toolbar the group's own roving has no items to
    // choose from, so the first item takes the focus.
    focus(value?: string) {
      if (value !== undefined) itemOf(value)?.el.focus()
      else if (options().toolbar) items.list()[0]?.el.focus()
      else roving.focus()
    },

    internal: {
      allows,
      press,
      disabled,
      orientation,
      scope,
      inToolbar: () => options().toolbar !== undefined,
      subscribe: store.subscribe.bind(store) as typeof store.subscribe,

      // Enters the item twice under one key: in `items`, for lookup and order by value, and in the
      // scope, for arrows and Tab. Value and disabled state come as functions, so later changes
      // count without registering again.
      register(itemId: string, el: HTMLElement, value: () => string, isOff: () => boolean): Cleanup {
        const remove = items.add({ key: itemId, el, value, disabled: isOff })
        const unbind = scope().bind(el, {
          key: itemId,
          props: { disabled: isOff, preferred: () => isPressed(value()) },
        })
        return () => {
          unbind()
          remove()
        }
      },

      /** Keeps the group and the toolbar around it informed of each other. */
      followToolbar(): Cleanup | undefined {
        // Downwards, the toolbar's disabled state is copied into `scopeDisabled`, where the
        // group's attributes and `allows` see it. Upwards, a change in the group asks the toolbar
        // to check its stop, as the group's value and settings lie outside the toolbar's store.
        const toolbar = options().toolbar?.()
        if (!toolbar) return undefined
        const stops = [
          toolbar.follow(ctx.id, () => store.set({ scopeDisabled: toolbar.disabled() })),
          store.subscribe(() => toolbar.queueCheck()),
        ]
        return () => {
          for (const stop of stops) stop()
        }
      },
    },
  }
}

/**
 * Serves the first state and later syncs alike. `scopeDisabled` is read from the toolbar here too,
 * so it is right before `followToolbar` runs.
 */
const settingsOf = ({ multiple, deselectable, disabled, orientation, toolbar }: ToggleGroupOptions) => ({
  multiple: Boolean(multiple),
  deselectable: deselectable ?? true,
  disabled: Boolean(disabled),
  orientation: parseOrientation(orientation, 'horizontal' as const),
  scopeDisabled: toolbar?.().disabled() ?? false,
})

export const toggleGroup = definePrimitive({
  name: 'toggle',
  label: 'toggle-group',
  options: {
    value: 'list',
    defaultValue: 'list',
    onValueChange: 'callback',
    multiple: 'boolean',
    deselectable: 'boolean',
    disabled: 'boolean',
    orientation: 'string',
    loop: 'boolean',
    controller: 'value',
    toolbar: 'value',
  },
  state: (options: ToggleGroupOptions): ToggleGroupState => ({
    ...settingsOf(options),
    value: options.value ?? options.defaultValue ?? [],
    formDisabled: false,
    stop: null,
  }),
  // `value` is left out when the option is undefined, so an uncontrolled group keeps its choice.
  sync: (options) => ({ ...settingsOf(options), ...(options.value !== undefined && { value: options.value }) }),
  controlled: ['value'],
  agent: { actions: ['setValue', 'toggle'], closed: true },
  api: createToggleGroupApi,
  slots: (slot) => ({
    group: slot({
      role: 'group',
      state: (state) => ({
        value: state.value,
        multiple: state.multiple,
        disabled: isGroupDisabled(state),
        orientation: state.orientation,
      }),
      attrs: (state) => ({
        'data-orientation': state.orientation,
        'data-disabled': flag(isGroupDisabled(state)),
      }),
      bind(el, { store, api }) {
        const stops = [bindFormDisabled(el, store), api.internal.followToolbar()]
        return () => {
          for (const stop of stops) stop?.()
        }
      },
    }),
  }),
})
