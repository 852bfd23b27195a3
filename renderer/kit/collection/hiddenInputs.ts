/**
 * The browser's own inputs behind the components of the kit. They carry the value into a form, block it while something
 * required is missing, and bring labels, reset, autofill and disabled fieldsets.
 */
import { listen } from '#renderer/kit/core/page/dom.ts'
import { afterTask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { afterFormReset, watchFieldsetDisabled } from './forms.ts'
import { writeInputValue } from './inputValue.ts'
import { isNativeLabelable, labelByLabels, labelsOf } from './labels.ts'

/** Not hidden from the layout: the browser must be able to lead the person to a missing value. */
export const VISUALLY_HIDDEN_STYLE = [
  'position: absolute',
  'width: 1px',
  'height: 1px',
  'margin: -1px',
  'border: 0',
  'padding: 0',
  'overflow: hidden',
  'clip-path: inset(50%)',
  'white-space: nowrap',
  'opacity: 0',
  'pointer-events: none',
  'content-visibility: hidden',
].join('; ')

const all =
  (...cleanups: (Cleanup | undefined)[]): Cleanup =>
  () => {
    for (const cleanup of cleanups) cleanup?.()
  }

interface HiddenInputHandlers {
  reset(): void
  /** Puts the component's value into the input. */
  write(): void
  /** The browser has led the person here. */
  focus(): void
  disabled(disabled: boolean): void
}

export function bindHiddenInput(input: HTMLInputElement, handlers: HiddenInputHandlers): Cleanup {
  const hearReset = (event: Event) => {
    if (event.target !== input.form) return
    afterFormReset(event, () => {
      handlers.reset()
      handlers.write()
    })
  }
  return all(
    listen(input.ownerDocument, 'reset', hearReset, true),
    listen(input, 'focus', () => handlers.focus()),
    watchFieldsetDisabled(input, (disabled) => handlers.disabled(disabled)),
  )
}

type Subscribe = (listener: () => void) => Cleanup

interface ValueInputHandlers extends Omit<HiddenInputHandlers, 'write'> {
  value(): string
  subscribe: Subscribe
  /** The browser has filled in a text that it remembers. */
  autofill?(text: string): void
}

export function bindValueInput(input: HTMLInputElement, handlers: ValueInputHandlers): Cleanup {
  const write = () => writeInputValue(input, handlers.value())
  const hearChange = (event: Event) => {
    if (!event.isTrusted || input.value === handlers.value()) return
    handlers.autofill?.(input.value)
    write()
  }
  write()
  return all(
    bindHiddenInput(input, { ...handlers, write }),
    handlers.subscribe(write),
    listen(input, 'change', hearChange),
  )
}

interface CheckInputHandlers extends Omit<HiddenInputHandlers, 'write'> {
  checked(): boolean
  indeterminate?(): boolean
  subscribe: Subscribe
  /** What the person sees and presses in place of the input. */
  control?(): HTMLElement | null
  activate?(event: MouseEvent): void
}

export function bindCheckInput(input: HTMLInputElement, handlers: CheckInputHandlers): Cleanup {
  const write = () => {
    input.checked = handlers.checked()
    input.indeterminate = handlers.indeterminate?.() ?? false
  }
  const customControl = () => {
    const control = handlers.control?.()
    return control && !isNativeLabelable(control) ? control : undefined
  }
  const hearClick = (event: MouseEvent) => {
    if (!customControl()) return
    event.preventDefault()
    handlers.focus()
    handlers.activate?.(event)
    // Having prevented the click, the browser now puts the input back to what it was before.
    afterTask(write)
  }
  write()
  let stopLabels: Cleanup | undefined
  let bound = true
  queueMicrotask(() => {
    const control = bound && customControl()
    if (control) stopLabels = labelByLabels(control, () => labelsOf(input))
  })
  return all(
    bindHiddenInput(input, { ...handlers, write }),
    handlers.subscribe(write),
    listen(input, 'click', hearClick),
    () => {
      bound = false
      stopLabels?.()
    },
  )
}
