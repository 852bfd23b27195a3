/** Where the arrow keys lead in a list, a grid of tabs, a toolbar: rules that know no elements. */

/** So many entries on, or to one end. */
export type Step = number | 'first' | 'last'

export type Orientation = 'vertical' | 'horizontal' | 'both'

export const parseOrientation = <Fallback>(value: unknown, fallback: Fallback): 'horizontal' | 'vertical' | Fallback =>
  value === 'horizontal' || value === 'vertical' ? value : fallback

const endKeys: Record<string, Step> = { Home: 'first', End: 'last' }
const rowKeys: Record<string, number> = { ArrowUp: -1, ArrowDown: 1 }

const alongText = (key: string, rtl: boolean): number | undefined => {
  const right = key === 'ArrowRight' ? 1 : key === 'ArrowLeft' ? -1 : undefined
  return right && (rtl ? -right : right)
}

export const arrowKeyStepAnyAxis = (key: string, rtl = false): number | undefined => rowKeys[key] ?? alongText(key, rtl)

export function arrowKeyStep(key: string, orientation: Orientation, rtl = false): Step | undefined {
  if (endKeys[key]) return endKeys[key]
  if (orientation === 'vertical') return rowKeys[key]
  return orientation === 'horizontal' ? alongText(key, rtl) : arrowKeyStepAnyAxis(key, rtl)
}

/** Which of `count` entries a step leads to. */
export function stepIndex(index: number, step: Step, count: number, loop: boolean): number {
  if (step === 'first') return 0
  if (step === 'last') return count - 1
  const to = index + step
  return loop ? ((to % count) + count) % count : Math.min(Math.max(to, 0), count - 1)
}

export interface RovingEntry<Key = string> {
  key: Key
  focusable: boolean
  disabled: boolean
  preferred?: boolean
}

/** The one entry that Tab reaches: the current one while it is there. */
export function rovingTabStop<Key>(entries: readonly RovingEntry<Key>[], current: Key | null): Key | null {
  const focusable = entries.filter((entry) => entry.focusable)
  const found =
    focusable.find(({ key }) => key === current) ??
    focusable.find(({ disabled, preferred }) => preferred && !disabled) ??
    focusable.find(({ disabled }) => !disabled) ??
    focusable[0]
  return found ? found.key : null
}

export interface TextFieldCaret {
  /** Lines, or a number that the arrows change. */
  usesUpDown: boolean
  /** Null in fields that tell nothing of their selection. */
  start: number | null
  end: number | null
  length: number
  rtl: boolean
}

/** Whether a text field within a toolbar or list needs the key for its own caret. */
export function fieldUsesKey(key: string, { usesUpDown, start, end, length, rtl }: TextFieldCaret): boolean {
  if (endKeys[key]) return true
  if (rowKeys[key]) return usesUpDown
  const step = alongText(key, rtl)
  if (!step || start === null || end === null) return false
  return start !== end || (step > 0 ? end < length : start > 0)
}

/**
 * Answers for each entry, while nobody knows the whole list yet, whether it has the one place: the first one that claims
 * it keeps it.
 */
export function firstValueLatch<Value>(): (value: Value, claims: boolean) => boolean {
  let latched: { value: Value } | undefined
  return (value, claims) => {
    if (claims) latched ??= { value }
    return latched !== undefined && latched.value === value
  }
}

export function sortByReference<Value>(values: readonly Value[], order: readonly Value[]): Value[] {
  const places = new Map(order.map((value, at) => [value, at]))
  const placeOf = (value: Value) => places.get(value) ?? order.length
  return values.toSorted((a, b) => placeOf(a) - placeOf(b))
}

// Lists whose search field keeps the focus ------------------------------------------------------------------------------

export const LIST_PAGE_STEP = 10

export const LIST_NAVIGATION_KEYS = ['ArrowDown', 'ArrowUp', 'PageDown', 'PageUp', 'ctrl+n', 'ctrl+p'] as const

type KeyPress = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

/** Command with an arrow goes to the end, and Control with N or P is an arrow: both as elsewhere on a Mac. */
export function listNavigationStep(
  { key, ctrlKey, metaKey, altKey, shiftKey }: KeyPress,
  apple: boolean,
): Step | undefined {
  if (key === 'ArrowDown') return metaKey ? 'last' : 1
  if (key === 'ArrowUp') return metaKey ? 'first' : -1
  if (key === 'PageDown') return LIST_PAGE_STEP
  if (key === 'PageUp') return -LIST_PAGE_STEP
  if (!apple || !ctrlKey || metaKey || altKey || shiftKey) return undefined
  return key === 'n' ? 1 : key === 'p' ? -1 : undefined
}

// Scrolling -------------------------------------------------------------------------------------------------------------

/** How far to scroll so that a span is seen with its margins, and no further. */
export function nearestScrollOffset(
  scroll: number,
  size: number,
  start: number,
  length: number,
  before = 0,
  after = 0,
): number {
  if (start - before < scroll) return Math.max(0, start - before)
  if (start + length + after > scroll + size) return Math.max(0, start + length + after - size)
  return scroll
}
