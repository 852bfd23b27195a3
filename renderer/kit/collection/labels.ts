/** Names controls that the browser's `label` doesn't know, by the labels that the page has written for them. */
import { listen } from '#renderer/kit/core/page/dom.ts'
import { inMicrotask } from '#renderer/kit/core/page/timing.ts'
import type { Cleanup } from '#renderer/kit/core/types.ts'

/** The id of the control within a field. */
export const controlIdOf = (id: string) => `${id}-control`

export const isNativeLabelable = (el: Element): boolean =>
  el.matches('button, input, select, textarea, meter, output, progress')

export const labelsOf = (control: Element): HTMLLabelElement[] => [...((control as HTMLInputElement).labels ?? [])]

let count = 0

export function labelByLabels(
  control: HTMLElement,
  labels: () => readonly HTMLLabelElement[],
  listenTo: HTMLElement = control,
): Cleanup {
  let written: string | null = null

  function write() {
    if (control.hasAttribute('aria-label') || control.getAttribute('aria-labelledby') !== written) return
    const ids = labels().map((label) => (label.id ||= `ui-sdk-label-${++count}`))
    written = ids.join(' ') || null
    if (written) control.setAttribute('aria-labelledby', written)
    else control.removeAttribute('aria-labelledby')
  }

  const cancel = inMicrotask(write)
  const stop = listen(listenTo, 'focusin', write)
  return () => {
    cancel()
    stop()
  }
}
