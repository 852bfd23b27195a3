/**
 * The parts that popups have in common. Each function makes one slot; a component may spread it and say some of it anew:
 *
 *     trigger: slot({ ...popupTriggerSlot(slot), bind: … })
 */
import { onPartProps } from '#renderer/kit/core/parts/registry.ts'
import { normalizeChord } from '#renderer/kit/core/page/chords.ts'
import { openStateAttrs } from '#renderer/kit/core/page/attributes.ts'
import type { Cleanup, Loose, PartRecord, PartView, PrimitiveStore, SlotBuilder } from '#renderer/kit/core/types.ts'
import { registerPopupElement } from '#renderer/kit/overlay/layers.ts'
import { isOwnSlotEvent, popupContentAttrs } from '#renderer/kit/overlay/popupAttributes.ts'
import { bindShortcut, shortcutText } from './partShortcuts.ts'
import { raiseStoreFlag, settleTitledFlag, syncApplePlatform } from './storeBindings.ts'
import type { PopupState, PopupWiring, TriggerProps } from './types.ts'

/**
 * The slots ask no more of a component's api than this: its hooks, controller and rules are
 * reached through `internal`. Several hooks are optional, hence the `?.` in the handlers below.
 */
interface Wired {
  internal: PopupWiring
}

type Slots<S extends PopupState, A extends Wired> = SlotBuilder<S, A>

// Trigger --------------------------------------------------------------------------------------------------------------

export const popupTriggerSlot = <S extends PopupState, A extends Wired>(slot: Slots<S, A>) =>
  slot({
    props: { id: 'id', disabled: 'boolean', focusableWhenDisabled: 'boolean', payload: 'value' },
    // With the popup open from trigger b, b reads as open and a as closed. While no trigger is
    // named, each of them reads as open.
    state: ({ open, trigger }, { key, props }) => ({
      open: open && (trigger === null || trigger === key),
      disabled: !!props.disabled,
    }),
    attrs(state, { id, key, props, api }) {
      const { press, role } = api.internal
      return press?.triggerAttrs(state, id, key, props, role) ?? {}
    },
    on: {
      // A disabled trigger starts no hover, but `pointerleave` below has no such check: a trigger
      // that is disabled under the pointer still reports that the pointer has gone. `focusin` and
      // `focusout` are paired in the same way.
      pointerenter(event, { key, props, api }) {
        if (!api.internal.triggerDisabled(key)) api.internal.hover?.enter(event, key, props.payload)
      },
      pointerleave: (event, { api }) => api.internal.hover?.leave(event),
      focusin(event, { key, props, api }) {
        if (!api.internal.triggerDisabled(key)) api.internal.focus?.enter(key, props.payload, event)
      },
      focusout: (event, { api }) => api.internal.focus?.leave(event),
      keydown: (event, { el, key, props, api }) => popupTriggerKeydown(api.internal, event, el, key, props),
    },
    press: ({ key, props, api }, event) => api.internal.press?.press(key, props, event),
    bind: (_, { store, key }) => claimTrigger(store, key),
  })

/**
 * The press hook is asked first, then the focus hook, and the first that answers true ends it.
 * What neither takes goes to the popup's controller.
 */
export function popupTriggerKeydown(
  { press, focus, popup }: PopupWiring,
  event: KeyboardEvent,
  el: HTMLElement,
  key: string,
  props: TriggerProps,
): void {
  if (press?.keydown(event, el, key, props) || focus?.keydown(event)) return
  popup.triggerKeydown(event)
}

/** Until one is used, the popup belongs to its first trigger. */
export function claimTrigger(store: PrimitiveStore<Loose>, key: string): Cleanup {
  // When several triggers mount, the first finds null and writes its key; those after it find a
  // key and leave it alone.
  if (store.get().trigger === null) store.set({ trigger: key })
  return () => {
    const { trigger, open } = store.get()
    // An open popup keeps the key of a trigger that has gone, and so does one that has passed to
    // another trigger. Otherwise null lets the next trigger that mounts claim it.
    if (trigger === key && !open) store.set({ trigger: null })
  }
}

/** The same for popups that a key opens too: `shortcut` on their trigger. */
export function popupShortcutTriggerSlot<S extends PopupState & { apple: boolean }, A extends Wired>(
  slot: Slots<S, A>,
) {
  const plain = popupTriggerSlot(slot)
  return slot({
    ...plain,
    props: { ...plain.props!, shortcut: 'string' },
    attrs: (state, part) => ({
      ...plain.attrs!(state, part),
      'aria-keyshortcuts': part.props.shortcut ? normalizeChord(part.props.shortcut, state.apple) : null,
    }),
    // This takes the place of the plain slot's `bind`, so the trigger has to be claimed here
    // again. The shortcut is handed over as a function, together with a way to follow the part's
    // props, so that a changed `shortcut` can be taken up while the element stays.
    bind(el, part) {
      syncApplePlatform(part.store)
      const unbind = bindShortcut(
        () => part.props.shortcut,
        (event) => popupShortcutPress(part.api.internal, part.key, event),
        { layer: el },
        (listener) => onPartProps(part, listener),
      )
      const release = claimTrigger(part.store, part.key)
      return () => {
        unbind()
        release()
      }
    },
  })
}

/**
 * Works as a toggle: an open popup closes, even when it belongs to another trigger, where a press
 * would take it over. The trigger's props are looked up at the moment of the key; if none are
 * found, it counts as enabled and without a payload.
 */
export function popupShortcutPress(
  { control, store, triggerSlot, props }: PopupWiring,
  key: string,
  event: Event,
): void {
  const { disabled, payload }: TriggerProps = props(triggerSlot, key) ?? {}
  const reason = 'shortcut'
  // Comes before the look at `open`, so the shortcut of a disabled trigger doesn't close the popup
  // either.
  if (disabled) return
  if (store.get().open) control.hide({ reason, event })
  else control.show({ reason, event, by: 'keyboard', trigger: key, payload })
}

// Content --------------------------------------------------------------------------------------------------------------

export const popupContentSlot = <S extends PopupState, A extends Wired>(slot: Slots<S, A>) =>
  slot({
    props: {
      side: 'string',
      align: 'string',
      sideOffset: 'number',
      alignOffset: 'number',
      collisionPadding: 'number',
      arrowPadding: 'number',
      container: 'value',
      anchor: 'value',
      initialFocus: 'value',
      finalFocus: 'value',
      keepMounted: 'boolean',
      snapPoints: 'value',
    },
    role: (_, { api }) => api.internal.role,
    roles: ['dialog', 'alertdialog', 'menu', 'tooltip'],
    keys: ['Tab'],
    state: ({ open, modal, presentation, payload }) => ({ open, modal, presentation, payload }),
    // `mounted` outlasts `open`, which leaves the content in place while it is leaving. A tooltip
    // is there even when closed, whatever `keepMounted` says.
    present: ({ mounted }, { props, api }) => mounted || !!props.keepMounted || api.internal.role === 'tooltip',
    // Later spreads win. A tooltip loses the `tabindex` it may have got from the common
    // attributes, and the press hook has the last word on `data-presentation`: with a presentation
    // hook it can say "popover", where the line here would give null.
    attrs(state, { id, api }) {
      const { press, triggerName, role } = api.internal
      return {
        ...popupContentAttrs(state, id),
        'data-presentation': state.presentation === 'sheet' ? 'sheet' : null,
        ...(role === 'tooltip' ? { tabindex: null } : {}),
        ...press?.contentAttrs(state, id, role),
        ...triggerName?.contentAttrs(state, id),
      }
    },
    on: {
      keydown: (event, { el, api }) => popupContentKeydown(api.internal, event, el),
      pointerenter: (event, { api }) => api.internal.hover?.enter(event),
      pointerleave: (event, { api }) => api.internal.hover?.leaveContent(event),
    },
    connect: registerPopupElement,
    // The title flag is settled in a microtask, while a title raises it at once. So a title bound
    // in the same turn, before or after the content, is seen and stays true; without one, null
    // becomes false.
    bind(el, part) {
      settleTitledFlag(part.store, 'titled')
      return bindPopupContent(el, part.api.internal, part.key, part)
    },
  })

/** React hands events on to where a nested popup was rendered: its keys are its own. */
export function popupContentKeydown({ popup }: PopupWiring, event: KeyboardEvent, el: HTMLElement): void {
  if (isOwnSlotEvent(el, event)) popup.keydown(event)
}

/**
 * Binds through the presentation hook if the preset has one, otherwise straight to the controller.
 * What is given as a function is worked out when it is called, whereas `snapPoints` is read once,
 * here. Without `part`, nothing follows later changes of the props. Whatever `rules.bind` returns
 * is spread last and replaces options of the same name.
 */
export function bindPopupContent(el: HTMLElement, wiring: PopupWiring, key: string, part?: PartRecord): Cleanup {
  const { preset, press, control, triggerElement, element, rules } = wiring
  const { placement, side } = preset
  const props = () => wiring.contentProps(key)
  preset.resetStyles?.bind(el)
  return (wiring.presentation ?? wiring.popup).bind(el, {
    // The control's own anchor comes first, then what the placement makes of the `anchor` prop,
    // with the trigger as its fallback. Null remains when there is neither, or no placement.
    anchor: () => (control.anchor() ?? placement?.anchor(el, props().anchor, triggerElement) ?? null) as Loose,
    position: placement && (() => placement.options(props(), { side, align: 'center' }, element('arrow'))),
    rendered: part && ((follow) => onPartProps(part, follow)),
    initialFocus: press && (() => press.initialFocus(el, props().initialFocus, rules.preferredFocus)),
    backdrop: () => element('backdrop'),
    snapPoints: props().snapPoints,
    ...rules.bind?.(),
  })
}

// What is in it --------------------------------------------------------------------------------------------------------

/** There only while the popup is a sheet, which scrolls in it. */
export const popupViewportSlot = <S extends PopupState, A extends Wired>(slot: Slots<S, A>) =>
  slot({ present: ({ presentation }) => presentation === 'sheet' })

export const popupTitleSlot = <S extends PopupState, A extends Wired>(slot: Slots<S, A>) =>
  slot({
    // Has to match the `aria-labelledby` that the press hook writes on the content: for the id
    // "p1", both say "p1-title".
    attrs: (_, { id }) => ({ id: `${id}-title` }),
    // Written at once rather than in the batch, so that `settleTitledFlag` finds it there. When
    // the title goes, the flag falls to false and the content is named by its trigger again.
    bind: (_, { store }) => raiseStoreFlag(store, 'titled', { now: true }),
  })

export const popupDescriptionSlot = <S extends PopupState, A extends Wired>(slot: Slots<S, A>) =>
  slot({
    // The counterpart of `aria-describedby` on the content, which is written only while
    // `described` is true.
    attrs: (_, { id }) => ({ id: `${id}-description` }),
    bind: (_, { store }) => raiseStoreFlag(store, 'described', { now: true }),
  })

export const popupCloseSlot = <S extends PopupState, A extends Wired>(slot: Slots<S, A>) =>
  slot({
    // Inside a form, a button without a type would submit it.
    attrs: () => ({ type: 'button' }),
    press: ({ api }, event) => void api.internal.control.hide({ reason: 'close-press', event }),
  })

export const popupArrowSlot = <S extends PopupState, A extends Wired>(slot: Slots<S, A>) =>
  slot({
    state: ({ open }) => ({ open }),
    attrs: ({ open }) => ({ 'aria-hidden': 'true', ...openStateAttrs(open) }),
    // The placement options take in the arrow's element, so the placement is looked at again once
    // the arrow is on the page.
    bind: (_, { api }) => api.internal.popup.checkPlacement(),
  })

/** The keys of something, in the way of the person's system. Text that the page has written itself stays. */
export const shortcutSlot = <S extends { apple: boolean }, A extends object>(
  slot: SlotBuilder<S, A>,
  chord: (state: S, part: PartView<A>, el?: HTMLElement) => string | null | undefined,
) =>
  slot({
    props: { shortcut: 'string' },
    // The part's own `shortcut` goes before the chord of the component. There is no element yet at
    // this point; `bind` passes it to `chord` as well.
    state: (state, part) => ({ text: shortcutText(part.props.shortcut ?? chord(state, part), state.apple) }),
    attrs: () => ({ 'aria-hidden': 'true', translate: 'no' }),
    bind(el, part) {
      const { store } = part
      syncApplePlatform(store)
      // Text of the page's own is neither followed nor removed, so this returns before subscribing
      // and leaves no cleanup.
      if (el.hasChildNodes()) return
      const write = () => {
        const state = store.get()
        const text = shortcutText(part.props.shortcut ?? chord(state, part, el), state.apple)
        // Runs at each change of the store, so the page is touched only when the text differs.
        if (el.textContent !== text) el.textContent = text
      }
      write()
      // In place before the microtask of `syncApplePlatform` writes `apple`, so the first text is
      // put right if the platform turns out to be another.
      const stop = store.subscribe(write)
      return () => {
        stop()
        // Left in the element, the text would pass for the page's own at the next `bind` and would
        // no longer be kept up to date.
        el.textContent = ''
      }
    },
  })
