/** The arrow keys walk through what was written before. */

/** It holds only while the draft is still its text. */
export interface HistoryCursor {
  index: number
  text: string
}

type FieldState = Pick<HTMLTextAreaElement, 'value' | 'selectionStart' | 'selectionEnd' | 'readOnly' | 'disabled'>

/**
 * Where a press leads: to an entry, 'empty' beyond the newest one, or null when the key is the field's own.
 * `entries` is asked only when it matters; the oldest comes first.
 */
export function stepHistory(
  direction: 'up' | 'down',
  known: HistoryCursor | null,
  { value, selectionStart, selectionEnd, readOnly, disabled }: FieldState,
  entries: () => readonly string[],
): HistoryCursor | 'empty' | null {
  const cursor = known?.text === value ? known : null
  const isAtEdge = selectionStart === selectionEnd && (selectionStart === 0 || selectionStart === value.length)
  const acts = cursor ? isAtEdge && !readOnly && !disabled : direction === 'up' && value === ''
  const all = acts ? entries() : []
  if (all.length === 0) return null

  const index = cursor ? cursor.index + (direction === 'up' ? -1 : 1) : all.length - 1
  if (index < 0) return cursor
  const text = all[index]
  return text === undefined ? 'empty' : { index, text }
}
