/*
 * Declares the tooltip as a primitive: its options, its state and its slots for trigger, content,
 * arrow and shortcut. The slots start from those that popups share and replace what differs.
 * Pointer and press events on a trigger go to `api.internal`, which changes the state, and the
 * attributes follow from that. Work that a sleeping tooltip needs too, such as claiming the
 * trigger, probing its name and keeping the label current, is bound under `asleep` and touches
 * only the store and the element.
 */
import { definePrimitive, devWarning } from '#renderer/kit/core/parts/definition.ts'
import { ensureModalityTracking } from '#renderer/kit/core/focus/modality.ts'
import { normalizeChord } from '#renderer/kit/core/page/chords.ts'
import { isApplePlatform } from '#renderer/kit/core/page/dom.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup, PartRecord } from '#renderer/kit/core/types.ts'
import { popupContentAttrs } from '#renderer/kit/overlay/popupAttributes.ts'
import { initialPopupState } from '#renderer/kit/popup/popupState.ts'
import {
  claimTrigger,
  popupArrowSlot,
  popupContentSlot,
  popupTriggerSlot,
  shortcutSlot,
} from '#renderer/kit/popup/slots.ts'
import { probeName, syncTooltipLabel, tooltipContentId, tooltipIsLabel } from './naming.ts'
import { createTooltipBehavior, type TooltipOptions, type TooltipState } from './tooltipBehavior.ts'

/**
 * While no trigger is set, each one counts as the current one.
 */
const isCurrent = ({ trigger }: TooltipState, key: string) => trigger === null || trigger === key

function bindTrigger(el: HTMLElement, part: PartRecord<TooltipState>): Cleanup {
  const release = claimTrigger(part.store, part.key)
  ensureModalityTracking()
  probeName(el, part)
  if (el.matches(':disabled')) {
    devWarning(
      "The trigger is a disabled button, which keyboard users can't reach, so they never see its tooltip. Use aria-disabled and ignore its presses instead, as the Tooltip docs show under Disabled buttons.",
      { component: 'tooltip', id: part.id },
    )
  }
  return () => {
    release()
    // Looks again after the task, and closes only if the part has no element then: one that was
    // put back in the meantime keeps its tooltip.
    afterTask(() => closeWithout(part))
  }
}

/** Nobody hears the pointer leave an element that has gone. */
function closeWithout(part: PartRecord<TooltipState>) {
  const { open, trigger } = part.store.get()
  if (open && trigger === part.key && !part.el) part.api.close({ reason: 'imperative', focus: false })
}

/**
 * A few words about a control, for who rests the pointer on it or comes to it by key. Pages carry thousands: each sleeps
 * until something happens to it, so nothing here may read `api` before.
 */
export const tooltip = definePrimitive({
  name: 'tooltip',
  options: {
    open: 'boolean',
    defaultOpen: 'boolean',
    onOpenChange: 'callback',
    onOpenChangeComplete: 'callback',
    onPayloadChange: 'callback',
    delay: 'number',
    closeDelay: 'number',
    disabled: 'boolean',
    toggleable: 'boolean',
    closeOnPress: 'boolean',
    type: 'string',
    shortcut: 'string',
    container: 'value',
    controller: 'value',
  },
  state: (options: TooltipOptions): TooltipState => ({
    ...initialPopupState(options),
    instant: false,
    unnamed: false,
    type: options.type,
    shortcut: options.shortcut,
    apple: isApplePlatform(),
  }),
  // `open` is left out altogether when the option is undefined, so that no undefined value lands
  // on the state's own `open`.
  sync: ({ open, type, shortcut }) => (open === undefined ? { type, shortcut } : { open, type, shortcut }),
  // One that is open from the start, or has a controller, needs its api at once and can't sleep.
  asleep: ({ open, defaultOpen, controller }) => !open && !defaultOpen && !controller,
  api: createTooltipBehavior,
  slots: (slot) => {
    const plainTrigger = popupTriggerSlot(slot)
    const plainContent = popupContentSlot(slot)
    const plainShortcut = shortcutSlot(slot, ({ shortcut }) => shortcut)
    return {
      trigger: slot({
        ...plainTrigger,
        props: { id: 'id', payload: 'value' },
        state: (state, { key }) => ({ open: state.open && isCurrent(state, key) }),
        attrs(state, { id, key }) {
          // For the id `tip`, a trigger without a name gets `aria-labelledby="tip-content"`,
          // whether it is the current one or not. One with a name gets `aria-describedby` instead,
          // and only while it is current. It never has both, or the words would be heard twice.
          const names = tooltipIsLabel(state)
          return {
            type: 'button',
            'aria-labelledby': names ? tooltipContentId(id) : null,
            'aria-describedby': !names && isCurrent(state, key) ? tooltipContentId(id) : null,
            'aria-keyshortcuts': state.shortcut ? normalizeChord(state.shortcut, state.apple) : null,
          }
        },
        on: {
          ...plainTrigger.on,
          pointerenter: (event, { key, props, api }) => api.internal.enter(event, key, props.payload),
          pointerleave: (event, { api }) => api.internal.leave(event),
        },
        press: ({ key, props, api }, event) => api.internal.tooltipPress(key, props.payload, event),
        bind: undefined,
        asleep: bindTrigger,
      }),
      content: slot({
        ...plainContent,
        role: 'tooltip',
        state: ({ open, instant, payload }) => ({ open, instant, payload }),
        // Also while it is closed: its trigger is named or described by it.
        present: () => true,
        attrs: (state, { id }) => ({
          ...popupContentAttrs(state, id),
          tabindex: null,
          'data-instant': state.instant ? '' : null,
        }),
        asleep: syncTooltipLabel,
        bind(el, part) {
          part.api.internal.group?.join()
          // This `bind` replaces the shared one, so it has to call it and hand on its cleanup.
          return plainContent.bind!(el, part)
        },
      }),
      arrow: popupArrowSlot(slot),
      shortcut: slot({ ...plainShortcut, bind: undefined, asleep: plainShortcut.bind }),
    }
  },
  agent: { actions: ['setOpen'] },
})
