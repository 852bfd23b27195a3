/** What a dialog adds to a popup: who may close it, buttons that do something first, and dialogs on top of dialogs. */
import { isTabbable } from '#renderer/kit/core/focus/tabbing.ts'
import { connectedParts } from '#renderer/kit/core/parts/attach.ts'
import { announceWhilePending } from '#renderer/kit/core/parts/pending.ts'
import { activeElementDeep, containsComposed } from '#renderer/kit/core/page/dom.ts'
import { snapshotViewport } from '#renderer/kit/core/page/keyboardInset.ts'
import { runAction } from '#renderer/kit/core/state/action.ts'
import { changeSourceOf, isUserCloseReason } from '#renderer/kit/core/state/source.ts'
import type { ChangeSource, Cleanup, PopupLayer, PrimitiveContext, PrimitiveStore } from '#renderer/kit/core/types.ts'
import { snapshotScrollMetrics } from '#renderer/kit/overlay/scrollLock.ts'
import { findPartShortcut } from '#renderer/kit/popup/partShortcuts.ts'
import { ALERT_DIALOG_POPUP_PRESET } from '#renderer/kit/popup/presets.ts'
import { popupShortcutPress } from '#renderer/kit/popup/slots.ts'
import type {
  PopupApi,
  PopupControl,
  PopupOptions,
  PopupPreset,
  PopupRules,
  PopupState,
  PopupWiring,
} from '#renderer/kit/popup/types.ts'
import { wirePopup } from '#renderer/kit/popup/wirePopup.ts'
import { createDialogStack } from './dialogStack.ts'

export interface DialogOptions extends PopupOptions {
  closeOnOutsidePress?: boolean
  /** Never count as outside the dialog. */
  persistentElements?: PersistentElements
  /** Said while a button of the dialog is at work. */
  pendingAnnouncement?: string
}

type PersistentElements = readonly (string | HTMLElement)[] | (() => Iterable<HTMLElement>)

export interface DialogState extends PopupState {
  /** Opened from another dialog. */
  nested: boolean
  /** How many dialogs lie on it. */
  stack: number
  /** The close button that is at work. */
  pending: string | null
  /** By close button: why it has failed. */
  errors: Readonly<Record<string, unknown>>
  apple: boolean
}

/** Where a kind of dialog differs. */
export interface DialogRules {
  preset?: PopupPreset
  bind?: PopupRules['bind']
  onShow?(layer: PopupLayer): Cleanup | void
  onOpenChange?(open: boolean): void
  onRefuse?(reason: string): void
  /** Answers whether the dialog stays open. Escape isn't asked about. */
  intercept?(reason: string, event?: Event | null): boolean
}

/** A close button. With an action, the dialog closes once that is done. */
export interface CloseProps {
  id?: string
  value?: string
  action?(event: Event, details: { source: ChangeSource }): unknown
}

export interface DialogWiring extends PopupWiring, Pick<PopupControl, 'show' | 'hide' | 'takeOver'> {
  readonly alert: boolean
  initialFocus(): HTMLElement | null | undefined
  closePress(key: string, props: CloseProps, event: Event): void
  shortcutPress(key: string, event: Event): void
  shortcutOf(el: Element): string | undefined
  backdropElement(): HTMLElement | null
}

interface RefusalQuestion {
  reason: string
  dismissible: boolean
  outsidePress: boolean
  /** A close button is at work. */
  pending: boolean
  /** The page goes on beside the dialog. */
  beside: boolean
}

const CLOSES_WHILE_PENDING: ReadonlySet<string> = new Set(['imperative', 'action', 'parent-close'])

export function dialogRefusal({ reason, dismissible, outsidePress, pending, beside }: RefusalQuestion) {
  const byPerson = isUserCloseReason(reason)
  const outside = reason === 'outside-press'
  const busy = pending && !CLOSES_WHILE_PENDING.has(reason)
  if (!busy && !(byPerson && !dismissible) && !(outside && !outsidePress)) return undefined
  return byPerson && !(outside && beside) ? 'attempt' : 'silent'
}

function elementsOf(given: PersistentElements = []): Iterable<HTMLElement> {
  if (typeof given === 'function') return given()
  return given.flatMap((each) => (typeof each === 'string' ? [...document.querySelectorAll<HTMLElement>(each)] : each))
}

export function DialogController(
  ctx: PrimitiveContext<DialogOptions, DialogState>,
  alert: boolean,
  given: DialogRules = {},
): PopupApi<DialogWiring> {
  const { store, options } = ctx
  /** Rises with each close: what a button reports after that comes too late. */
  let closes = 0

  const stack = createDialogStack({
    update: (state) => store.set(state),
    close: () => void control.hide({ reason: 'parent-close', focus: false }),
  })

  function initialFocus() {
    const content = wiring.popup.element()
    const asked = content?.querySelector('[autofocus], [data-autofocus]')
    if (asked && isTabbable(asked)) return asked
    return alert ? connectedParts(ctx, 'close').find(({ el }) => isTabbable(el))?.el : undefined
  }

  const rules: PopupRules = {
    preferredFocus: initialFocus,
    persistent: () => elementsOf(options().persistentElements),
    bind: given.bind,
    refusal(reason) {
      const { modal, pending } = store.get()
      const { dismissible = true, closeOnOutsidePress = modal !== false } = options()
      return dialogRefusal({
        reason,
        dismissible,
        outsidePress: !alert && closeOnOutsidePress,
        pending: pending !== null,
        beside: !alert && modal !== true,
      })
    },
    refused: given.onRefuse,
    dismiss(reason, request) {
      if (!given.intercept?.(reason, request.event)) control.hide({ ...request, reason })
    },
    onShow(layer) {
      stack.shown(layer)
      besideEscape(layer, store)
      const stop = given.onShow?.(layer)
      return () => {
        stop?.()
        // The page may take a dialog away without closing it.
        stack.leave()
      }
    },
    onOpenChange(open) {
      if (open) {
        store.set({ errors: {} })
        if (store.get().modal === true) snapshotScrollMetrics(document)
        snapshotViewport(window)
      } else {
        closes++
        store.set({ pending: null })
        stack.closed()
      }
      given.onOpenChange?.(open)
    },
  }

  const api = wirePopup(ctx, { preset: given.preset ?? ALERT_DIALOG_POPUP_PRESET, rules: () => rules })
  const { control } = api.internal
  announceWhilePending(ctx, () => store.get().pending !== null)

  function closePress(key: string, { action, value }: CloseProps, event: Event) {
    const { open, pending, errors } = store.get()
    if (!open || pending !== null) return
    if (!action) {
      control.hide({ reason: 'close-press', event, returnValue: value })
      return
    }
    const began = closes
    const ifStillOpen = (run: () => void) => () => began === closes && run()
    const { [key]: _, ...others } = errors
    let waited = false
    store.set({ errors: others })
    runAction((details) => action(event, details), changeSourceOf('action', event), {
      pending(on) {
        waited = true
        ifStillOpen(() => store.set({ pending: on ? key : null }))()
      },
      done: ifStillOpen(() => {
        control.hide({ reason: 'action', event: waited ? undefined : event, returnValue: value })
      }),
      failed: (error) => ifStillOpen(() => store.set({ errors: { ...store.get().errors, [key]: error } }))(),
    })
  }

  const wiring: DialogWiring = Object.assign(api.internal, {
    ...{ alert, initialFocus, closePress },
    ...{ show: control.show, hide: control.hide, takeOver: control.takeOver },
    shortcutPress: (key: string, event: Event) => popupShortcutPress(api.internal, key, event),
    shortcutOf: (el: Element) => findPartShortcut(ctx, 'trigger', el, { beside: true }),
    backdropElement: () => ctx.element('backdrop'),
  })
  return { ...api, internal: wiring }
}

/** Beside a dialog the page goes on: Escape is the dialog's only while the person is in it. */
function besideEscape(layer: PopupLayer, store: PrimitiveStore<DialogState>) {
  const { onEscape } = layer
  layer.onEscape = (event) => {
    const isInside = containsComposed(layer.el, activeElementDeep(layer.el.ownerDocument))
    if (store.get().modal !== false || isInside) onEscape?.(event)
  }
}
