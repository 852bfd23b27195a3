/** What a shown popup hears of the world around it, and when that asks it to close. */
import { activeElementDeep, eventTarget, listen } from '#renderer/kit/core/page/dom.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import type {
  Cleanup,
  ModalMode,
  PopupBehavior,
  PopupControllerOptions,
  PopupLayer,
  ReturnFocus,
} from '#renderer/kit/core/types.ts'
import { watchBackGesture } from './dismissal.ts'
import { layerContaining, layerContains } from './layers.ts'
import { isInPersistentElement } from './persistent.ts'

interface LayerNeeds {
  options: PopupControllerOptions
  behavior: PopupBehavior
  el: HTMLElement
  backdrop(): HTMLElement | null
  isOpen(): boolean
  returnTarget: PopupLayer['returnTarget']
}

export const isBlocking = ({ blocking }: PopupBehavior, modal: ModalMode) =>
  typeof blocking === 'function' ? blocking(modal) : blocking

const isInRect = ({ left, top, right, bottom }: DOMRect, x: number, y: number) =>
  x >= left && x <= right && y >= top && y <= bottom

/** An element of the page that keeps the focus which a press on it has given it. */
const PRESS_FOCUSABLE_SELECTOR = 'a[href],button,input,select,textarea,summary,[tabindex],[contenteditable]'

function outsidePressFocus(event: Event, consumed: boolean): ReturnFocus {
  const target = eventTarget(event)
  const pressed = target instanceof Element ? target : target?.parentElement
  if (!consumed && pressed?.closest(PRESS_FOCUSABLE_SELECTOR)) return false
  return event.type === 'pointerdown' ? 'later' : true
}

export function createLayer({ options, behavior, el, backdrop, isOpen, returnTarget }: LayerNeeds): PopupLayer {
  const { trigger, close, owner } = options
  const modal = options.modal()
  const contains = options.contains ?? ((node: Node) => trigger()?.contains(node) ?? false)

  /** A press on the element itself but outside its edges is one on the browser's own backdrop. */
  const isBeside = (node: Node, event?: Event) =>
    node === el && event instanceof MouseEvent && !isInRect(el.getBoundingClientRect(), event.clientX, event.clientY)

  return {
    parent: options.parent?.() ?? layerContaining(trigger()),
    active: isOpen,
    exiting: () => !isOpen() && options.store.get().mounted,
    modal: modal.consumeOutsidePress,
    blocking: isBlocking(behavior, modal),
    outsidePress: behavior.outsidePress,
    shield: behavior.shield,
    component: owner.component,
    id: owner.id,
    el,
    order: 0,
    returnTarget,
    contains(node, event) {
      if (el.contains(node) && !isBeside(node, event)) return true
      for (const other of options.persistent?.() ?? []) if (other.contains(node)) return true
      return contains(node, event)
    },
    overBackdrop(x, y) {
      const behind = backdrop()
      return !!behind && isInRect(behind.getBoundingClientRect(), x, y) && !isInRect(el.getBoundingClientRect(), x, y)
    },
    onOutsidePress(event) {
      close('outside-press', { event, focus: outsidePressFocus(event, options.modal().consumeOutsidePress) })
    },
    onEscape(event) {
      event.preventDefault()
      if (options.onEscape) options.onEscape(event)
      else close('escape-key', { event, focus: true })
    },
    onBlur: blurHook(options, behavior, el),
  }
}

function blurHook({ close }: PopupControllerOptions, { blur }: PopupBehavior, el: HTMLElement): PopupLayer['onBlur'] {
  if (blur === 'never') return undefined
  if (blur === 'always') return (event) => close('window-blur', { event, focus: false })
  return (event) => {
    // The window also loses the focus to a frame within it; which one, it knows a moment later.
    afterTask(() => {
      const focused = (el.getRootNode() as Document | ShadowRoot).activeElement
      if (focused?.tagName === 'IFRAME' && !el.contains(focused)) close('focus-out', { event, focus: false })
    })
  }
}

/** Closes the popup when the focus has gone on to the page behind it. */
export function watchFocusLoss(layer: PopupLayer, { close, contains }: PopupControllerOptions): Cleanup {
  const { el } = layer
  const doc = el.ownerDocument
  let pressed: MouseEvent | null = null
  const stops = [
    listen(
      doc,
      'mousedown',
      (event) => {
        pressed = event
        afterTask(() => {
          pressed = null
        })
      },
      true,
    ),
    listen(doc, 'focusin', (event) => {
      if (!layer.active()) return
      const focused = activeElementDeep(doc) ?? eventTarget(event)
      if (!focused || layerContains(layer, focused) || isInPersistentElement(focused)) return
      // Another trigger of the same popup takes it over by its press.
      if (pressed && contains?.(focused, pressed)) return
      close('focus-out', { event, focus: false })
    }),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

/** A form with the method "dialog" closes its popup, as it would close a `dialog` element. */
export function watchDialogForms(layer: PopupLayer, { close }: PopupControllerOptions): Cleanup {
  return listen(layer.el, 'submit', (event) => {
    const { submitter, target } = event as SubmitEvent
    const form = target as HTMLFormElement
    const method = submitter?.getAttribute('formmethod') ?? form.getAttribute('method')
    if (method?.toLowerCase() !== 'dialog' || layerContaining(form) !== layer) return
    event.preventDefault()
    const returnValue = (submitter as HTMLButtonElement | null)?.value || undefined
    close('close-press', { event, focus: true, returnValue })
  })
}

export const watchBack = ({ close }: PopupControllerOptions) =>
  watchBackGesture((event) => close('back', { event, focus: true }))
