import type { KeyboardEvent } from 'react'
import { isComposing } from '#renderer/kit/core/page/dom.ts'

/** For a small row in a form: its keys end the row, and never the form around it. */
export const rowKeys =
  ({ enter, leave }: { enter(): void; leave(): void }) =>
  (event: KeyboardEvent) => {
    if ((event.key !== 'Enter' && event.key !== 'Escape') || isComposing(event)) return
    event.preventDefault()
    event.stopPropagation()
    if (event.key === 'Enter') enter()
    else leave()
  }
