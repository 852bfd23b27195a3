/** Presses a chord for components that listen for it themselves. The keyboard host leaves such a press alone. */
import { isMac } from '#renderer/foundation/state/shared/platform.ts'

let isPressing = false

export const isSyntheticKeyPress = (): boolean => isPressing

/**
 * 'k' gives 'KeyK', and a named key such as 'Enter' stays as it is.
 */
const codeOf = (key: string) => (/^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : key === "'" ? 'Quote' : key)

export function press(chord: string): void {
  const held = chord.split('+')
  const key = held.pop()!
  const shiftKey = held.includes('Shift')
  // 'Mod+Shift+k' is sent as 'K', as a real keyboard would; longer names keep their spelling.
  const typed = shiftKey ? key.toUpperCase() : key.toLowerCase()
  const event = new KeyboardEvent('keydown', {
    key: key.length > 1 ? key : typed,
    code: codeOf(key),
    metaKey: isMac && held.includes('Mod'),
    ctrlKey: held.includes('Ctrl') || (!isMac && held.includes('Mod')),
    altKey: held.includes('Alt'),
    shiftKey,
    bubbles: true,
    cancelable: true,
  })
  // Listeners run inside `dispatchEvent`, so the flag is up exactly while they can ask for it.
  isPressing = true
  try {
    window.dispatchEvent(event)
  } finally {
    isPressing = false
  }
}
