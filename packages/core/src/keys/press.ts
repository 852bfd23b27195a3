import { canonicalChord, joinChord, type KeyBinding, keyName, type Modifier } from './chords.ts'

/** What a pressed key tells. Keyboard events fit as they are; host and tests pass plain records. */
export interface KeyPress {
  readonly key: string
  readonly code: string
  readonly ctrlKey: boolean
  readonly metaKey: boolean
  readonly altKey: boolean
  readonly shiftKey: boolean
  readonly isComposing?: boolean
  readonly keyCode?: number
  /** For records: what `getModifierState('AltGraph')` answered. */
  readonly altGraph?: boolean
  getModifierState?(name: 'AltGraph'): boolean
}

const modifierKeys = new Set(['Meta', 'Control', 'Alt', 'Shift'])

/** One that does nothing by itself. */
export const isModifierKey = (key: string): boolean => modifierKeys.has(key)

/** A key by its place on the keyboard, named after what stands there on most Latin keyboards. */
function placedKey(code: string): string | null {
  const known = /^(?:Key|Digit|Numpad)([A-Z0-9])$/.exec(code)
  return known?.[1] ?? signPlaces[code] ?? null
}

const signPlaces: Record<string, string> = {
  Minus: '-',
  Equal: '=',
  BracketLeft: '[',
  BracketRight: ']',
  Backslash: '\\',
  Semicolon: ';',
  Quote: "'",
  Comma: ',',
  Period: '.',
  Slash: '/',
  Backquote: '`',
  Space: 'Space',
}

/** What Shift makes of the signs that chords name, on the keyboards that have them without Shift. */
const shifted: Record<string, string> = {
  _: '-',
  '+': '=',
  '{': '[',
  '}': ']',
  '|': '\\',
  ':': ';',
  '"': "'",
  '<': ',',
  '>': '.',
  '?': '/',
  '~': '`',
}

/** Keyboards with Latin letters have all letters and digits, but often hide these signs behind AltGr. */
const hiddenSigns = /[[\]\\`;]/

/**
 * The names that a chord may have for this key, each with or without Shift, the likeliest first.
 *
 * 1. The typed letter or sign decides, wherever it lies. A sign may need Shift on one keyboard and not on another, so
 *    that Shift counts or doesn't.
 * 2. Where it types neither, a key with a digit on it is that digit. Without a modifier it is that in any case.
 * 3. The place decides where nothing readable is typed: other scripts, dead keys, and what Option makes on macOS. It
 *    also stands in for signs that the keyboard may not type at all.
 */
function keysOf({ key, code, ctrlKey, metaKey, altKey, shiftKey }: KeyPress, mac: boolean) {
  if (/^[a-z]$/i.test(key)) return [{ name: key.toUpperCase(), shift: shiftKey }]
  if (key === ' ') return [{ name: 'Space', shift: shiftKey }]

  const dead = key === 'Dead' || key === 'Unidentified'
  // One key may type a vowel sign, as in Thai, or two letters, as in Arabic.
  const otherScript = /^[\p{L}\p{M}]+$/u.test(key) && !/\p{Script=Latin}/u.test(key)
  if (key.length > 1 && !dead && !otherScript) {
    const name = keyName(key)
    return name ? [{ name, shift: shiftKey }] : []
  }

  const place = placedKey(code)
  const onPlace = place === null ? [] : [{ name: place, shift: shiftKey }]
  const hasDigit = place !== null && /\d/.test(place)
  const typed = dead ? null : keyName(key)
  if (hasDigit && (!typed || (mac && altKey))) return onPlace

  const found: { name: string; shift: boolean }[] = []
  // With Command, macOS may report the sign without what Shift makes of it: then Shift wasn't needed for it.
  const isShiftMeant = shiftKey && typed === signPlaces[code]
  if (typed && !isShiftMeant) found.push({ name: typed, shift: false })
  if (typed && shiftKey) found.push({ name: typed, shift: true })
  if (shiftKey && shifted[key]) found.push({ name: shifted[key], shift: true })
  if (hasDigit && !ctrlKey && !metaKey && !altKey) found.push(...onPlace)
  if (found.length > 0 || place === null) return found
  return dead || otherScript || (mac && altKey) || hiddenSigns.test(place) ? onPlace : []
}

/**
 * The chords that a pressed key is, as `canonicalChord` writes them, the likeliest first. None while an input method
 * composes or AltGr is held: then the key writes a character.
 */
export function chordsOf(press: KeyPress, mac: boolean): string[] {
  if (press.isComposing || press.keyCode === 229 || press.key === 'Process') return []
  if (press.altGraph ?? press.getModifierState?.('AltGraph')) return []
  const held: Modifier[] = []
  if (press.ctrlKey) held.push('Ctrl')
  if (press.altKey) held.push('Alt')
  if (press.metaKey) held.push(mac ? 'Mod' : 'Super')
  const chords = keysOf(press, mac).map(({ name, shift }) => joinChord(shift ? [...held, 'Shift'] : held, name))
  return [...new Set(chords)]
}

/** Whether the pressed key is this chord. */
export function keyEventMatches(binding: KeyBinding | string, press: KeyPress, mac: boolean): boolean {
  const chord = canonicalChord(binding, mac)
  return chord !== null && chordsOf(press, mac).includes(chord)
}

export type Captured = { kind: 'cancel' } | { kind: 'wait' } | { kind: 'accelerator'; accelerator: string }

/** Reads a key that the person presses to choose a shortcut. */
export function captureAccelerator(press: KeyPress, mac: boolean): Captured {
  const chord = chordsOf(press, mac)[0]
  if (!chord) return { kind: 'wait' }
  if (chord === 'Escape') return { kind: 'cancel' }
  const names: Record<string, string> = { Ctrl: 'Control', Mod: 'Command', Enter: 'Return' }
  const accelerator = chord.split('+').map((word) => names[word] ?? word)
  return { kind: 'accelerator', accelerator: accelerator.join('+') }
}
