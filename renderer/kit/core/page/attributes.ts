/** Attributes by which style sheets tell the states of parts. */
import type { Attributes } from '#renderer/kit/core/types.ts'

export const openStateAttrs = (open: boolean): Attributes => ({
  'data-open': open ? '' : null,
  'data-closed': open ? null : '',
})

export const checkedStateAttrs = (checked: boolean | 'indeterminate'): Attributes => ({
  'data-checked': checked === true ? '' : null,
  'data-unchecked': checked === false ? '' : null,
  'data-indeterminate': checked === 'indeterminate' ? '' : null,
})

/** A text as part of an element's id, where blanks would begin another id. */
export const idFragment = (text: string) => text.replace(/[\s%]/g, encodeURIComponent)
