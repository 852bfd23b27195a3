/** Controls in a row that are one stop for Tab. Arrows move between them, also to disabled ones, which can say why. */
import { arrowKeyStep, fieldUsesKey } from '#renderer/kit/collection/navigation.ts'
import { bindFormDisabled, isDisabledState } from '#renderer/kit/collection/forms.ts'
import { isRtlElement, listen } from '#renderer/kit/core/page/dom.ts'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { onPartProps } from '#renderer/kit/core/parts/registry.ts'
import type { Attributes, Cleanup, PartRecord, PrimitiveContext } from '#renderer/kit/core/types.ts'
import {
  buttonLikeAttrs,
  buttonLikeKeyup,
  buttonLikeKeydown,
  buttonRoleSpec,
  type ElementKind,
  elementKind,
} from '#renderer/kit/popup/buttonLike.ts'
import { slotSelects } from '#renderer/kit/popup/slotSelects.ts'
import { flag } from './pressElement.ts'
import { createRovingFocus } from './rovingFocus.ts'
import { createRovingScope } from './rovingScope.ts'

export interface ToolbarOptions {
  orientation?: 'horizontal' | 'vertical'
  /** Goes round at the ends. */
  loop?: boolean
  disabled?: boolean
  controller?: object | null
}

export interface ToolbarState {
  orientation: 'horizontal' | 'vertical'
  disabled: boolean
  formDisabled: boolean
  stop: string | null
  /** By item: what its button really is, when that is no native button. */
  elements: Readonly<Record<string, ElementKind>>
  bound: boolean
}

interface ItemProps {
  disabled?: boolean
  focusableWhenDisabled?: boolean
  groupDisabled?: boolean
}

const isItemDisabled = (state: ToolbarState, { disabled, groupDisabled }: ItemProps) =>
  Boolean(disabled || groupDisabled || isDisabledState(state))

/**
 * An option left undefined counts as true: a disabled item stops being focusable only with an
 * explicit false. Links have no such prop and so stay reachable.
 */
const isItemFocusable = (state: ToolbarState, props: ItemProps) =>
  props.focusableWhenDisabled !== false || !isItemDisabled(state, props)

// Text fields in a toolbar -----------------------------------------------------------------------------------------------

type TextElement = HTMLInputElement | HTMLTextAreaElement

const isTextElement = (el: Element): el is TextElement =>
  el.matches('textarea, input:not([type="checkbox"], [type="radio"], [type="range"], [type="button"], [type="submit"])')

/** Whether the key moves the caret: only at its ends does a field let go of the arrows. */
export function caretKeepsKey({ key }: KeyboardEvent, el: Element): boolean {
  if (!isTextElement(el)) return false
  // The caret's place decides together with the key; `selectionStart` is null for inputs without a
  // text selection, such as type number. Up and Down count as the field's own just in a textarea
  // and a number field.
  return fieldUsesKey(key, {
    usesUpDown: el.matches('textarea, [type="number"]'),
    start: el.selectionStart,
    end: el.selectionEnd,
    length: el.value.length,
    rtl: isRtlElement(el),
  })
}

/** Who comes forward into a field is at its end: the next press goes on. */
function placeCaret(el: Element, forward: boolean) {
  // `setSelectionRange` throws on inputs that have no text selection, such as type number or
  // email; their `selectionStart` is null.
  if (!isTextElement(el) || el.selectionStart === null) return
  // With the value 'abc' the caret goes to 3 on the way forward and to 0 on the way back.
  const at = forward ? el.value.length : 0
  el.setSelectionRange(at, at)
}

// Api --------------------------------------------------------------------------------------------------------------------

type KeyFilter = (event: KeyboardEvent, el: Element) => boolean

export type ToolbarApi = ReturnType<typeof createToolbarApi>

export function createToolbarApi(ctx: PrimitiveContext<ToolbarOptions, ToolbarState>) {
  const { store, options } = ctx
  const orientation = () => store.get().orientation
  // Keyed weakly, so an entry doesn't keep a removed element alive.
  const filters = new WeakMap<Element, KeyFilter>()
  const roving = createRovingFocus(ctx, {
    key: 'stop',
    orientation,
    loop: () => options().loop ?? true,
    disabled: ({ props }) => props.disabled(),
    // Toggles bound through the scope bring no `focusable`; they count as focusable even while
    // disabled.
    focusable: ({ props }) => props.focusable?.() ?? true,
  })

  // Serves the root, which passes the event alone, and toggles, which come through the scope with
  // their element. A field's filter is asked before anything moves, so an arrow inside its text
  // stays with the caret.
  function keydown(event: KeyboardEvent, el = event.target) {
    if (!(el instanceof HTMLElement) || event.shiftKey || filters.get(el)?.(event, el)) return
    const step = arrowKeyStep(event.key, orientation(), isRtlElement(el))
    const moved = roving.keydown(event, el)
    // No caret is placed when nothing moved or the move led back to the same item, as with a
    // single item that loops.
    if (!moved || moved.key === moved.from) return
    const target = roving.items().find(({ key }) => key === moved.key)
    // `step` can be a number or a word. 1 and 'last' put the caret at the end; -1 and another
    // word, which `Number` turns into NaN, put it at the start.
    if (target) placeCaret(target.el, step === 'last' || Number(step) > 0)
  }

  const scope = createRovingScope(store, roving, { orientation, keydown, disabled: () => isDisabledState(store.get()) })

  /** A disabled item has the focus, but nobody hears what is done to it. */
  function silence(el: HTMLElement, disabled: () => boolean): Cleanup {
    // Listens in the capture phase, ahead of handlers on the element's children and of those that
    // hear the event bubble. A click also loses its default, so a link doesn't navigate and a
    // button doesn't submit.
    const hearPress = (event: Event) => {
      if (!disabled()) return
      event.stopPropagation()
      if (event.type === 'click') event.preventDefault()
    }
    const hearKey = (event: KeyboardEvent) => {
      // Tab and other keys pass through, or the user couldn't leave the item.
      if (!disabled() || !(event.key === 'Enter' || event.key === ' ' || event.key.startsWith('Arrow'))) return
      // The event is stopped below and won't reach the root, so the arrows are handled here. A
      // field whose filter keeps the key also keeps the default action: the caret still moves in a
      // read-only field.
      keydown(event, el)
      if (!filters.get(el)?.(event, el)) event.preventDefault()
      event.stopPropagation()
    }
    const stops = [
      listen(el, 'click', hearPress, true),
      listen(el, 'pointerdown', hearPress, true),
      listen(el, 'keydown', hearKey, true),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }

  return {
    focus: () => roving.focus(),

    internal: {
      scope,
      keydown,

      join(part: PartRecord, el: HTMLElement, keyFilter?: KeyFilter): Cleanup {
        // Both read `part.props` and the state at the time of the call. A change of props doesn't
        // pass through the store, so `onPartProps` has to queue the check.
        const disabled = () => isItemDisabled(store.get(), part.props)
        const focusable = () => isItemFocusable(store.get(), part.props)
        if (keyFilter) filters.set(el, keyFilter)
        const stops = [
          roving.bind(el, { key: part.key, props: { disabled, focusable } }),
          onPartProps(part, roving.queueCheck),
          silence(el, disabled),
        ]
        return () => {
          for (const stop of stops) stop()
        }
      },

      // The caller hands in the enabled state it has just worked out, so no bound item has to be
      // looked up here for its props.
      isStop: (key: string, enabled: boolean) =>
        roving.tabIndex(store.get(), { key, props: { disabled: () => !enabled } }) === '0',

      setElement(key: string, element: ElementKind) {
        const { elements } = store.get()
        // A missing entry counts as a native button, so ordinary buttons cause no store change. An
        // element that turns back into a button is written, since its old entry differs.
        if ((elements[key] ?? 'button') !== element) store.set({ elements: { ...elements, [key]: element } })
      },
    },
  }
}

// Definition -------------------------------------------------------------------------------------------------------------

const settingsOf = ({ orientation, disabled }: ToolbarOptions) => ({
  orientation: orientation === 'vertical' ? ('vertical' as const) : ('horizontal' as const),
  disabled: Boolean(disabled),
})

const itemAttrs = (state: ToolbarState, disabled: boolean): Attributes => ({
  'data-disabled': flag(disabled),
  'data-orientation': state.orientation,
})

/**
 * Once the root is bound, a missing entry means a native button. Before that it tells nothing yet,
 * so the kind is unknown.
 */
const kindOf = ({ elements, bound }: ToolbarState, { key }: { key: string }): ElementKind =>
  elements[key] ?? (bound ? 'button' : 'unknown')

/**
 * The values of `stop` that concern an item: its own key, and null, when no item holds the stop.
 */
const stopOfItem = { stop: ({ key }: { key: string }) => [key, null] }

const tabIndexOf = (api: ToolbarApi, key: string, enabled: boolean) => (api.internal.isStop(key, enabled) ? '0' : '-1')

export const toolbar = definePrimitive({
  name: 'toolbar',
  options: { orientation: 'string', loop: 'boolean', disabled: 'boolean', controller: 'value' },
  state: (options: ToolbarOptions): ToolbarState => ({
    ...settingsOf(options),
    formDisabled: false,
    stop: null,
    elements: {},
    bound: false,
  }),
  sync: settingsOf,
  api: createToolbarApi,
  slots: (slot) => ({
    root: slot({
      role: 'toolbar',
      keys: ['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', 'Home', 'End'],
      attrs: (state) => ({ 'aria-orientation': state.orientation, ...itemAttrs(state, isDisabledState(state)) }),
      on: { keydown: (event, { api }) => api.internal.keydown(event) },
      bind(el, { store }) {
        store.set({ bound: true })
        return bindFormDisabled(el, store)
      },
    }),
    button: slot({
      props: {
        id: 'id',
        disabled: 'boolean',
        focusableWhenDisabled: 'boolean',
        groupDisabled: { kind: 'boolean', from: 'group.disabled' },
      },
      ...buttonRoleSpec(kindOf),
      focus: 'roving',
      selects: slotSelects({ ...stopOfItem, elements: ({ key }) => [key] }),
      attrs(state, { key, props, api }) {
        const disabled = isItemDisabled(state, props)
        const focusable = isItemFocusable(state, props)
        const tabindex = tabIndexOf(api, key, !disabled)
        return {
          ...buttonLikeAttrs(kindOf(state, { key }), { disabled, focusable, type: 'button', tabindex }),
          ...itemAttrs(state, disabled),
        }
      },
      // The page's own click does the work. Enter and Space on an element that is no button send one.
      on: {
        keydown: (event, { el }) => buttonLikeKeydown(event, el),
        keyup: (event, { el }) => buttonLikeKeyup(event, el),
      },
      bind(el, part) {
        part.api.internal.setElement(part.key, elementKind(el))
        return part.api.internal.join(part, el)
      },
    }),
    link: slot({
      props: { id: 'id', groupDisabled: { kind: 'boolean', from: 'group.disabled' } },
      focus: 'roving',
      selects: slotSelects(stopOfItem),
      attrs(state, { key, props, api }) {
        // A link has no native `disabled`, so `aria-disabled` tells of the state and `silence`
        // keeps a click from navigating.
        const disabled = isItemDisabled(state, props)
        return {
          tabindex: tabIndexOf(api, key, !disabled),
          'aria-disabled': disabled ? 'true' : null,
          ...itemAttrs(state, disabled),
        }
      },
      bind: (el, part) => part.api.internal.join(part, el),
    }),
    input: slot({
      props: {
        id: 'id',
        disabled: 'boolean',
        focusableWhenDisabled: 'boolean',
        groupDisabled: { kind: 'boolean', from: 'group.disabled' },
      },
      focus: 'roving',
      selects: slotSelects(stopOfItem),
      attrs(state, { key, props, api }) {
        const disabled = isItemDisabled(state, props)
        // A native disabled field can't take focus. A disabled one that should stay reachable is
        // therefore made read-only with `aria-disabled`; with `focusableWhenDisabled` false it
        // gets the native attribute instead. In a disabled toolbar, a field without that option
        // ends up read-only.
        const isReachable = isItemFocusable(state, props)
        return {
          tabindex: tabIndexOf(api, key, !disabled),
          disabled: flag(disabled && !isReachable),
          readonly: flag(disabled && isReachable),
          'aria-disabled': disabled && isReachable ? 'true' : null,
          ...itemAttrs(state, disabled),
        }
      },
      bind: (el, part) => part.api.internal.join(part, el, caretKeepsKey),
    }),
    group: slot({
      props: { id: 'id', disabled: 'boolean' },
      role: 'group',
      // The group's `disabled` also reaches the items inside, as their `groupDisabled` prop.
      attrs: (state, { props }) => itemAttrs(state, isItemDisabled(state, props)),
    }),
    separator: slot({
      role: 'separator',
      attrs({ orientation }) {
        // The line stands across the row: a horizontal toolbar gets vertical separators.
        const across = orientation === 'vertical' ? 'horizontal' : 'vertical'
        return { 'aria-orientation': across, 'data-orientation': across }
      },
    }),
  }),
})
