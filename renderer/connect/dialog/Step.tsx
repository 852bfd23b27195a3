import { type ComponentPropsWithRef, type ReactNode, useLayoutEffect, useRef } from 'react'
import styles from '#renderer/connect/connect.module.css'
import { moveRowFocus } from '#renderer/connect/rows.tsx'
import { focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'

const starts = ['[data-autofocus]', 'input:not([type="radio"])', '[data-row]:not([aria-disabled="true"])']

/** Where a person goes on from here by keys. */
export const firstFocus = (root: ParentNode | null | undefined): HTMLElement | null => {
  for (const start of starts) {
    const element = root?.querySelector<HTMLElement>(start)
    if (element) return element
  }
  return null
}

/** A page of the dialog, or a part that has just come. It takes the focus if that went with what was there before. */
export function Step(props: ComponentPropsWithRef<'div'>): ReactNode {
  const root = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const focused = focusedElement()
    if (!focused || focused.role === 'dialog') giveFocus(firstFocus(root.current))
  }, [])
  // biome-ignore lint/a11y/noStaticElementInteractions: it helps the keys of what is in it
  return <div {...props} ref={root} className={styles.step} onKeyDown={moveRowFocus} />
}
