/** The smaller pieces of the presets: what a trigger hands over, who may close, names, and the browser's own look. */
import { onStart } from '#renderer/kit/core/parts/lifecycle.ts'
import { isUserCloseReason } from '#renderer/kit/core/state/source.ts'
import { installPopoverReset, preparePopoverReset } from '#renderer/kit/overlay/topLayer.ts'
import { accessibleName } from './accessibleName.ts'
import type {
  DismissalHook,
  NamingHook,
  PopupPreset,
  PopupRules,
  PopupOptions,
  PopupWiring,
  ResetStyles,
} from './types.ts'

export const popupPayload: NonNullable<PopupPreset['payload']> = (store, setPayload) => {
  const handOver = (trigger: string | undefined, payload: unknown, details: Parameters<typeof setPayload>[1]) => {
    // Without a trigger id, the one in the store stays and only the payload is replaced.
    if (trigger !== undefined) store.set({ trigger })
    setPayload(payload, details)
  }
  return {
    handOver,
    opening(...given) {
      // Has to be read before handOver overwrites both values. The function returned puts them
      // back straight into the store, past setPayload.
      const { trigger, payload } = store.get()
      handOver(...given)
      return () => store.set({ trigger, payload })
    },
    reopening(request, details) {
      // Asks whether the key is there, not whether it has a value: { payload: undefined } does set
      // the payload, while a request without the key leaves it alone.
      if (!('payload' in request)) return false
      const before = store.get().payload
      setPayload(request.payload, details)
      // Compared by identity, so an equal but newly made object that gets stored counts as a
      // change.
      return store.get().payload !== before
    },
  }
}

/** Leaving for another window or element is no wish to close: refusing it needs no answer. */
const SILENT_REASONS: ReadonlySet<string> = new Set(['focus-out', 'window-blur'])

export function popupDismissal(options: () => PopupOptions, rules: PopupRules): DismissalHook {
  return {
    allows(reason, event) {
      const stays = options().dismissible === false && isUserCloseReason(reason)
      // The rules of the popup are asked first; dismissible only counts when they give no refusal.
      // Whatever the refusal is, the popup stays open, but only 'attempt' is reported, and not for
      // a silent reason such as 'focus-out'.
      const refusal = rules.refusal?.(reason) ?? (stays ? 'attempt' : undefined)
      if (refusal === 'attempt' && !SILENT_REASONS.has(reason)) {
        options().onDismissAttempt?.({ reason, event })
        rules.refused?.(reason)
      }
      return !refusal
    },
  }
}

/** Without a title, a popup is called like what has opened it. */
export const nameFromTrigger = ({ triggerElement }: PopupWiring): NamingHook => ({
  contentAttrs({ titled, modal }, id) {
    // Only false means that there is no title. While titled is still null, as at the start, the
    // popup keeps pointing to the id of its title.
    const trigger = titled === false && triggerElement()
    return {
      'aria-labelledby': titled === false ? null : `${id}-title`,
      'aria-label': (trigger && accessibleName(trigger)) || null,
      'aria-modal': modal === true ? 'true' : null,
    }
  },
})

const slotSelector = (slot: string | null) => `[data-slot="${slot}"]`

export const POPOVER_RESET_STYLES: ResetStyles = {
  prepare(label, slot) {
    // The label 'popover' with the slot 'content' gives [data-slot="popover-content"] and
    // [data-slot="popover-backdrop"].
    const selectors = [slot, 'backdrop'].map((each) => slotSelector(`${label}-${each}`))
    onStart(() => preparePopoverReset(selectors))
  },
  bind(el) {
    installPopoverReset(el.ownerDocument, [slotSelector(el.getAttribute('data-slot'))])
  },
}
