/** What a tooltip does beyond opening and closing as popups do: a press on its trigger says that it has been understood. */
import { pointerOrKeyboard } from '#renderer/kit/core/focus/modality.ts'
import { announce } from '#renderer/kit/core/page/announce.ts'
import type { PrimitiveContext } from '#renderer/kit/core/types.ts'
import { openerOfEvent } from '#renderer/kit/overlay/behaviors.ts'
import { visibleText } from '#renderer/kit/overlay/typeahead.ts'
import { TOOLTIP_POPUP_PRESET } from '#renderer/kit/popup/presets.ts'
import type { PopupApi, PopupOptions, PopupState, PopupWiring } from '#renderer/kit/popup/types.ts'
import { wirePopup } from '#renderer/kit/popup/wirePopup.ts'

export interface TooltipOptions extends PopupOptions {
  /** A press opens it and closes it. */
  toggleable?: boolean
  /** False: it stays open when its trigger is pressed. */
  closeOnPress?: boolean
  /** "label": it is the trigger's name. Any other word: it describes the trigger. Without one the trigger decides. */
  type?: string
  /** The keys that do what the trigger does. */
  shortcut?: string
  container?: Element | null
  controller?: object | null
}

export interface TooltipState extends PopupState {
  /** It came right after another one, so it needs no entrance. */
  instant: boolean
  /** The trigger has no name of its own. */
  unnamed: boolean
  type: string | undefined
  shortcut: string | undefined
  apple: boolean
}

export interface TooltipWiring extends PopupWiring {
  tooltipPress(trigger: string, payload: unknown, event: Event): void
  enter(event: PointerEvent, trigger: string, payload: unknown): void
  leave(event: PointerEvent): void
}

export function createTooltipBehavior(ctx: PrimitiveContext<TooltipOptions, TooltipState>): PopupApi<TooltipWiring> {
  const { store, options } = ctx
  const api = wirePopup(ctx, { preset: TOOLTIP_POPUP_PRESET })
  const { control, popup, hover, group } = api.internal
  /** Pressed, it stays away for as long as the pointer rests on the trigger. */
  let ignoresPointer = false
  let speaks = false

  function speak() {
    const el = popup.element()
    if (el) announce(visibleText(el).trim(), { doc: el.ownerDocument })
  }

  store.subscribe((_, __, changed) => {
    if (!changed.includes('open')) return
    const wanted = speaks
    speaks = false
    if (!store.get().open) return
    store.set({ instant: group!.instant() })
    if (wanted) queueMicrotask(speak)
  })

  function toggle(trigger: string, payload: unknown, event: Event) {
    const { open } = store.get()
    if (open && popup.opener() !== 'hover') {
      control.hide({ reason: 'trigger-press', event })
    } else if (!options().disabled) {
      speaks = !open
      control.show({ reason: 'trigger-press', event, by: openerOfEvent(event), trigger, payload })
      speaks = false
    }
  }

  const own: Pick<TooltipWiring, 'tooltipPress' | 'enter' | 'leave'> = {
    tooltipPress(trigger, payload, event) {
      const { toggleable, closeOnPress } = options()
      if (toggleable) {
        toggle(trigger, payload, event)
      } else if (closeOnPress !== false) {
        hover!.clear()
        control.hide({ reason: 'trigger-press', event })
        ignoresPointer ||= pointerOrKeyboard(openerOfEvent(event)) === 'pointer'
      }
    },
    enter(event, trigger, payload) {
      if (!ignoresPointer) hover!.enter(event, trigger, payload)
    },
    leave(event) {
      ignoresPointer = false
      hover!.leave(event)
    },
  }
  return { ...api, internal: Object.assign(api.internal, own) }
}
