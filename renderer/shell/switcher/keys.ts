/** What a key does in the open switcher. */
import { keyEventMatches } from '#core/keys/press.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { actionBindings } from '#renderer/shell/actions/shortcuts/bindings.ts'

/**
 * `index` counts from 0 in the list that the caller showed.
 */
export type SwitcherCommand = { kind: 'close' } | { kind: 'move' | 'pick'; index: number }

/** 1 for the chord that opens the switcher, -1 for the same with Shift, else 0. */
function chordStep(event: KeyboardEvent): -1 | 0 | 1 {
  // One fitting binding is enough, since the action may have several.
  const matches = (press: Parameters<typeof keyEventMatches>[1]) =>
    actionBindings('app.switcher').some((binding) => keyEventMatches(binding, press, isMac))
  if (matches(event) && !event.shiftKey) return 1
  const { key, code, ctrlKey, metaKey, altKey, shiftKey } = event
  // Shift turns the semicolon into a colon on a US keyboard, so Ctrl+Shift+; arrives as ":" and is
  // compared as Ctrl+; instead.
  const unshifted = { key: key === ':' ? ';' : key, code, ctrlKey, metaKey, altKey, shiftKey: false }
  return shiftKey && matches(unshifted) ? -1 : 0
}

/** `index` is the highlighted row, among `count`. Null leaves the key to others. */
export function switcherKeyCommand(event: KeyboardEvent, index: number, count: number): SwitcherCommand | null {
  // Goes round at both ends: of 3 rows, 2 + 1 leads to 0 and 0 - 1 to 2. An empty list gives 0 and
  // avoids a remainder by zero.
  const move = (to: number) => ({ kind: 'move', index: count === 0 ? 0 : (to + count) % count }) as const
  const step = chordStep(event)
  if (step !== 0) return move(index + step)
  const isBare = !event.metaKey && !event.ctrlKey && !event.altKey
  // With Caps Lock on, "J" still counts as "j".
  const key = isBare && event.key.length === 1 ? event.key.toLowerCase() : event.key
  if (key === 'Escape') return { kind: 'close' }
  if (key === 'ArrowDown' || (isBare && key === 'j')) return move(index + 1)
  if (key === 'ArrowUp' || (isBare && key === 'k')) return move(index - 1)
  if (key === 'Home') return move(0)
  if (key === 'End') return move(-1)
  if (key === 'Enter') return { kind: 'pick', index }
  const number = isBare && !event.shiftKey && /^[1-9]$/.test(key) ? Number(key) : 0
  // A number beyond the list picks nothing: 9 among 2 rows gives null.
  return number > 0 && number <= count ? { kind: 'pick', index: number - 1 } : null
}
