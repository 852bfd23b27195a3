/** Finding an entry by typing how it begins. */
import { foldKey } from './folding.ts'

export const isTypeaheadKey = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  key.length === 1 && !ctrlKey && !metaKey && !altKey

/** The text that a person sees in an element. */
export function visibleText(el: Element): string {
  if (el.getAttribute('aria-hidden') === 'true') return ''
  const isHidden = (child: Element) => child.getAttribute('aria-hidden') === 'true' || child.hasAttribute('hidden')
  let text = ''
  const walk = (node: Node) => {
    for (const child of node.childNodes) {
      if (child instanceof Text) text += child.data
      else if (child instanceof Element && !isHidden(child)) walk(child)
    }
  }
  walk(el)
  return text
}

export const textLabel = (el: Element) =>
  visibleText(el).replace(/\s+/g, ' ').trim() || el.getAttribute('aria-label') || ''

export interface Typeahead {
  /** The index of the label that the keys typed so far lead to, or -1. */
  (key: string, labels: readonly string[], current: number): number
  reset(): void
  /** Whether a space belongs to what is being typed. */
  active(): boolean
}

export function createTypeahead(timeout = 500): Typeahead {
  let buffer = ''
  let last = ''
  /** One key again and again goes from entry to entry. */
  let repeating = false
  let timer: ReturnType<typeof setTimeout> | undefined

  const reset = () => {
    clearTimeout(timer)
    buffer = ''
    last = ''
    repeating = false
  }

  const find = (labels: readonly string[], query: string, from: number) => {
    for (let step = 0; step < labels.length; step++) {
      const at = (from + step) % labels.length
      if (foldKey(labels[at]!).startsWith(query)) return at
    }
    return -1
  }

  function match(key: string, labels: readonly string[], current: number) {
    if (key.length !== 1 || (key === ' ' && !buffer)) return -1
    clearTimeout(timer)
    timer = setTimeout(reset, timeout)
    const typed = foldKey(key) || key
    repeating = typed === last && (repeating || buffer.length === 1)
    last = typed
    buffer += typed

    const here = Math.max(0, current)
    const next = current + 1
    if (!repeating) return find(labels, buffer, buffer.length === 1 ? next : here)
    const whole = find(labels, buffer, here)
    return whole < 0 ? find(labels, typed, next) : whole
  }

  return Object.assign(match, { reset, active: () => buffer !== '' })
}
