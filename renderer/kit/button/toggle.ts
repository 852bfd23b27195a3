/** A button that stays pressed: alone, or one of the toggles of a group or toolbar, which then keeps its state and its stop. */
import { isDisabledState } from '#renderer/kit/collection/forms.ts'
import { itemIconSlot } from '#renderer/kit/collection/itemIcon.ts'
import { focusQuietly } from '#renderer/kit/core/focus/modality.ts'
import { activeElementDeep } from '#renderer/kit/core/page/dom.ts'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { createControlledSetter } from '#renderer/kit/core/state/change.ts'
import { changeSourceResolver, runWithSource, withChangeSource } from '#renderer/kit/core/state/source.ts'
import type { ChangeDetails, ChangeReason, Cleanup, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { buttonLikeAttrs, buttonLikeKeydown, buttonLikeKeyup } from '#renderer/kit/popup/buttonLike.ts'
import { bindPressElement, flag, pressElementRole, type PressElementState } from './pressElement.ts'
import type { RovingScope } from './rovingScope.ts'
import type { ToggleGroupApi } from './toggleGroup.ts'

export interface ToggleOptions {
  pressed?: boolean
  defaultPressed?: boolean
  onPressedChange?(pressed: boolean, details: ChangeDetails): void
  /** Inside a group: what the group's value then holds. */
  value?: string
  disabled?: boolean
  focusableWhenDisabled?: boolean
  controller?: object | null
  group?(): ToggleGroupApi
  toolbar?(): RovingScope
  id?: string
}

export interface ToggleState extends PressElementState {
  pressed: boolean
  focusableWhenDisabled: boolean
  /** Inside a group or toolbar, whose arrows lead here. */
  roving: boolean
  groupDisabled: boolean
  tabStop: boolean
  orientation: 'horizontal' | 'vertical' | undefined
}

const isToggleDisabled = (state: ToggleState) => isDisabledState(state) || state.groupDisabled

/**
 * Asks the group first: its `scope()` hands on the toolbar's scope when the group sits in one, so
 * a toggle in both ends up sharing the toolbar's single stop. Without a group the toolbar is asked
 * directly, and undefined means that the toggle stands alone.
 */
const scopeOf = ({ group, toolbar }: ToggleOptions) => group?.().internal.scope() ?? toolbar?.()

/** What the toggle has from around it. */
function placeOf(options: ToggleOptions): Partial<ToggleState> {
  const scope = scopeOf(options)
  if (!scope) {
    // `pressed` goes in only when the options hold it. An undefined one would overwrite the state
    // that an uncontrolled toggle keeps for itself.
    const { pressed, focusableWhenDisabled } = options
    return { focusableWhenDisabled: Boolean(focusableWhenDisabled), ...(pressed !== undefined && { pressed }) }
  }
  const { id = '', disabled = false, value = id } = options
  const group = options.group?.()
  // `isPressed` gives a boolean, so inside a group the toggle's own `pressed` option doesn't
  // count; directly in a toolbar it still does.
  const pressed = group?.isPressed(value) ?? options.pressed
  const groupDisabled = group?.internal.disabled() || scope.disabled()
  const props = { disabled: () => disabled || groupDisabled, preferred: () => Boolean(pressed) }
  return {
    roving: true,
    focusableWhenDisabled: true,
    groupDisabled,
    orientation: group?.internal.orientation() ?? scope.orientation(),
    tabStop: scope.claim({ key: id, props }),
    ...(pressed !== undefined && { pressed }),
  }
}

export function createToggleApi(ctx: PrimitiveContext<ToggleOptions, ToggleState>) {
  const { id, store, options } = ctx
  const sourceOf = changeSourceResolver()
  const set = createControlledSetter(ctx, sourceOf)
  const isOff = () => isToggleDisabled(store.get())
  const ownValue = () => options().value ?? id
  const isPressed = () => store.get().pressed
  let element: HTMLElement | null = null

  // Alone, the toggle sets its own `pressed`. In a group it writes nothing itself: `press` changes
  // the group's value, and `update` in `join` then reads the result back through `placeOf`. A
  // disabled toggle, a refused change and a canceled one give false.
  function setPressed(pressed: boolean, { reason = 'imperative', event }: Partial<ChangeReason> = {}): boolean {
    if (isOff()) return false
    const group = options().group?.()
    if (!group) return set('pressed', pressed, { reason, event })
    const value = ownValue()
    // Asked before the callback, so a refused change isn't announced: with `multiple` and
    // `deselectable` both off, a second press on the toggle that is on ends here. `press` asks
    // again, since the callback may have changed the group in between.
    if (!group.internal.allows(value, pressed)) return false
    const details = withChangeSource({ reason, event }, sourceOf(reason, event))
    runWithSource(details.source, () => options().onPressedChange?.(pressed, details))
    if (details.canceled) return false
    return group.internal.press(value, pressed, { reason: reason === 'press' ? 'item-press' : reason, event })
  }

  return {
    isPressed,
    setPressed,
    toggle: (details?: Partial<ChangeReason>) => setPressed(!isPressed(), details),
    focus: () => element?.focus(),

    internal: {
      // Remembers the element for `focus()`. Inside a scope it also subscribes, and the group and
      // scope found here are the ones it stays bound to until the cleanup runs.
      join(el: HTMLElement): Cleanup {
        element = el
        const group = options().group?.()
        const scope = scopeOf(options())
        if (!scope) return () => (element = null)
        const update = () => store.set(placeOf({ ...options(), id }))
        let wasOff = isOff()
        // `register` already binds the element to the scope, so it is one or the other. In a
        // toolbar the scope followed is the toolbar's, which doesn't report the group's value;
        // hence the extra subscription to the group.
        const stops = [
          group
            ? group.internal.register(id, el, ownValue, isOff)
            : scope.bind(el, { key: id, props: { disabled: isOff } }),
          scope.follow(id, update),
          group?.internal.inToolbar() ? group.internal.subscribe(update) : undefined,
          store.subscribe(() => {
            // The store reports other changes too, such as those of `pressed` or `tabStop`. The
            // scope is asked to check just when the toggle goes from enabled to disabled or back,
            // as it reads that through `isOff` and gets no notice of it.
            if (wasOff === isOff()) return
            wasOff = !wasOff
            scope.queueCheck()
          }),
        ]
        return () => {
          element = null
          for (const stop of stops) stop?.()
        }
      },

      keydown(event: KeyboardEvent, el: HTMLElement) {
        buttonLikeKeydown(event, el)
        // The button's own keys come first; an event they have used up doesn't reach the arrows.
        if (!event.defaultPrevented) scopeOf(options())?.keydown(event, el)
      },
    },
  }
}

export const toggle = definePrimitive({
  name: 'toggle',
  options: {
    pressed: 'boolean',
    defaultPressed: 'boolean',
    onPressedChange: 'callback',
    value: 'string',
    disabled: 'boolean',
    focusableWhenDisabled: 'boolean',
    controller: 'value',
    group: 'value',
    toolbar: 'value',
  },
  state: (options: ToggleOptions): ToggleState => ({
    pressed: options.defaultPressed ?? false,
    disabled: Boolean(options.disabled),
    formDisabled: false,
    element: 'unknown',
    focusableWhenDisabled: false,
    roving: false,
    groupDisabled: false,
    tabStop: false,
    orientation: undefined,
  }),
  sync: (options) => ({ disabled: Boolean(options.disabled), ...placeOf(options) }),
  controlled: ['pressed'],
  agent: { actions: ['setPressed'] },
  api: createToggleApi,
  slots: (slot) => ({
    root: slot({
      ...pressElementRole,
      state: (state) => ({ pressed: state.pressed, disabled: isToggleDisabled(state) }),
      attrs(state) {
        const disabled = isToggleDisabled(state)
        const tabindex = state.roving ? (state.tabStop ? '0' : '-1') : undefined
        const focusable = state.focusableWhenDisabled
        return {
          ...buttonLikeAttrs(state.element, { disabled, focusable, type: 'button', tabindex }),
          'aria-pressed': String(state.pressed),
          'data-pressed': flag(state.pressed),
          'data-disabled': flag(disabled),
          'data-orientation': state.orientation,
        }
      },
      on: {
        keydown: (event, { el, api }) => api.internal.keydown(event, el),
        keyup: (event, { el }) => buttonLikeKeyup(event, el),
      },
      press({ el, api, store }, event) {
        const state = store.get()
        // A toggle in a scope stays focusable while disabled, so a press can still arrive here and
        // has to be stopped.
        if (isToggleDisabled(state)) {
          event.preventDefault()
          return
        }
        // Some browsers don't focus a button that is clicked. Focus is moved here before the
        // change, so the arrows go on from the toggle that was pressed.
        if (state.roving && activeElementDeep(el.ownerDocument) !== el) focusQuietly(el)
        api.toggle({ reason: 'press', event })
      },
      bind(el, { store, api }) {
        const stops = [bindPressElement(el, store), api.internal.join(el)]
        return () => {
          for (const stop of stops) stop()
        }
      },
    }),
    icon: itemIconSlot({ item: '[data-slot="toggle"]', list: '[data-slot="toggle-group"]' }),
  }),
})
