import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from 'react'

/**
 * For a small row in the form. Whoever leaves the form, to save it or to go elsewhere, means what stands there: then it is
 * kept. Who only looks into another window writes on.
 */
export function useOpenRow<Row extends HTMLElement>(keep: () => void): RefObject<Row | null> {
  const row = useRef<Row>(null)
  const leave = useEffectEvent(({ currentTarget, relatedTarget }: FocusEvent) => {
    const isInside = (currentTarget as Node).contains(relatedTarget as Node | null)
    if (!isInside && document.hasFocus()) keep()
  })
  // A row that is given up loses the focus as it goes.
  useLayoutEffect(() => {
    const form = row.current?.closest<HTMLElement>('[data-environment-pane]')
    const hear = (event: FocusEvent) => leave(event)
    form?.addEventListener('focusout', hear)
    return () => form?.removeEventListener('focusout', hear)
  }, [])
  return row
}
