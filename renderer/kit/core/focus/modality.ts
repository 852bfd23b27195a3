/**
 * How the person last acted: with keys, mouse, finger, pen or through a screen reader. A tooltip opens for the keyboard's
 * focus but not for a click; a popup opened by touch takes the focus itself and raises no on-screen keyboard.
 */
import { isModifierKey } from '#core/keys/press.ts'
import { containsComposed, eventTarget, listen } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup, InputModality, PopupOpener } from '#renderer/kit/core/types.ts'

type PointerKind = 'mouse' | 'touch' | 'pen' | 'virtual'

const last = {
  kind: 'pointer' as 'pointer' | 'keyboard',
  pointer: 'mouse' as PointerKind,
  pointerSeen: false,
  /** Where Enter or Space was pressed or released in this task: the click that follows is theirs. */
  activated: null as Node | null,
  windowLeft: false,
}
let movingFocus = false
let installed = false
let scheduled = false

/** Starts to listen soon. What asks below starts it at once. */
export function ensureModalityTracking(): void {
  if (installed || scheduled) return
  scheduled = true
  queueMicrotask(install)
}

function install() {
  if (installed || typeof document === 'undefined') return
  installed = true
  const capture = { capture: true }
  listen(document, 'keydown', hearKeydown, capture)
  listen(document, 'keyup', rememberActivation, capture)
  listen(document, 'pointerdown', hearPointerdown, capture)
  listen(document, 'touchstart', hearTouchstart, { capture: true, passive: true })
  listen(window, 'blur', (event) => {
    if (event.target === window) last.windowLeft = true
  })
}

function hearKeydown(event: KeyboardEvent) {
  rememberActivation(event)
  last.windowLeft = false
  const plain = !event.metaKey && !event.ctrlKey && !event.altKey && !isModifierKey(event.key)
  if (event.key === 'Tab' || plain) last.kind = 'keyboard'
}

function rememberActivation(event: KeyboardEvent) {
  if (event.key !== 'Enter' && event.key !== ' ') return
  last.activated = eventTarget(event)
  setTimeout(() => {
    last.activated = null
  })
}

function hearPointerdown(event: PointerEvent) {
  last.kind = 'pointer'
  last.windowLeft = false
  last.pointer = pointerKind(event)
  last.pointerSeen = true
  setTimeout(() => {
    last.pointerSeen = false
  })
}

function hearTouchstart() {
  last.kind = 'pointer'
  last.windowLeft = false
  if (!last.pointerSeen) last.pointer = 'touch'
}

/** Screen readers press with a pointer that has no size and no weight. */
function looksSynthetic({ type, width, height, pressure, pointerType, detail }: PointerEvent) {
  if (type === 'pointermove') return false
  if (width === 0 && height === 0 && pressure === 0) return true
  return pointerType === 'mouse' && width === 1 && height === 1 && pressure === 0 && detail === 0
}

function pointerKind(event: PointerEvent): PointerKind {
  if (looksSynthetic(event)) return 'virtual'
  return event.pointerType === 'touch' || event.pointerType === 'pen' ? event.pointerType : 'mouse'
}

export function modalityOfEvent(event?: Event | null): InputModality {
  install()
  if (!event) return last.kind === 'keyboard' ? 'keyboard' : last.pointer
  if (!event.isTrusted) return 'programmatic'
  if (event.type.startsWith('key')) return 'keyboard'
  if (event.type.startsWith('touch')) return 'touch'
  if (event.type === 'click') {
    if ((event as MouseEvent).detail > 0) return last.pointer
    return containsComposed(last.activated, eventTarget(event)) ? 'keyboard' : 'virtual'
  }
  if (event instanceof PointerEvent && event.pointerType) return pointerKind(event)
  return event instanceof MouseEvent ? last.pointer : modalityOfEvent()
}

/** Whether a focus that arrives now was moved by the person's keys: not by the kit, nor by the window coming back. */
export function isKeyboardFocusVisible(): boolean {
  install()
  return last.kind === 'keyboard' && !movingFocus && !last.windowLeft
}

/** Moves the focus as the kit does it: nothing scrolls, and no tooltip opens for it. */
export function focusQuietly(el: HTMLElement): void {
  const outer = movingFocus
  movingFocus = true
  try {
    el.focus({ preventScroll: true })
  } finally {
    movingFocus = outer
  }
}

export const pointerOrKeyboard = (from: PopupOpener | InputModality): 'pointer' | 'keyboard' =>
  from === 'pointer' || from === 'touch' ? 'pointer' : 'keyboard'

/** Keeps `data-modality` on an element, so that a list shows one highlight: the key's or the pointer's. */
export function trackInputModality(
  root: HTMLElement,
  initial: 'pointer' | 'keyboard',
  extraRoots?: () => Iterable<HTMLElement>,
): Cleanup {
  let moved: { x: number; y: number } | null = null
  const write = (modality: 'pointer' | 'keyboard') => {
    if (root.getAttribute('data-modality') !== modality) root.setAttribute('data-modality', modality)
  }
  const hearKey = (event: KeyboardEvent) => {
    if (!event.metaKey && !event.ctrlKey && !isModifierKey(event.key)) write('keyboard')
  }
  // A resting hand moves the mouse by a pixel now and then.
  const hearMove = ({ clientX: x, clientY: y }: PointerEvent) => {
    if (moved && Math.hypot(x - moved.x, y - moved.y) > 2) write('pointer')
    moved = { x, y }
  }
  write(initial)
  const stops = [
    ...[root, ...(extraRoots?.() ?? [])].map((el) => listen(el, 'keydown', hearKey, true)),
    listen(root, 'pointerdown', () => write('pointer'), true),
    listen(root, 'pointermove', hearMove, true),
  ]
  return () => {
    for (const stop of stops) stop()
    root.removeAttribute('data-modality')
  }
}
