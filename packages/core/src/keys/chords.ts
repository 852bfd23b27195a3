/**
 * Key chords as text: "Shift+Mod+K". `Mod` is Command on macOS and Control elsewhere. This folder is the only place
 * that reads, compares, matches or shows them; host, pages, editors and terminal all ask here.
 *
 *   chords.ts        the grammar, and how a chord is shown
 *   press.ts         which chord a pressed key is
 *   accelerators.ts  the other spelling, used by menus and system-wide shortcuts ("CommandOrControl+K")
 *   reserved.ts      which chords a person can't give to an action
 */

/** The same shortcut for macOS and for every other system. */
export interface KeyBinding {
  readonly mac: string
  readonly other: string
}

/** Modifiers in the order in which a chord names them, with the words that mean them. */
const modifiers = {
  Ctrl: ['ctrl', 'control'],
  Alt: ['alt', 'option'],
  Shift: ['shift'],
  Mod: ['mod', 'cmd', 'command', 'cmdorctrl', 'commandorcontrol'],
  Super: ['super', 'meta'],
}

export type Modifier = keyof typeof modifiers

const modifierOrder = Object.keys(modifiers) as Modifier[]
const modifierWords = new Map(modifierOrder.flatMap((name) => modifiers[name].map((word) => [word, name] as const)))

/** The modifier that a word means, from any way of writing it: "ctrl", "Option", "cmd". */
export const modifierName = (word: string): Modifier | undefined => modifierWords.get(word.toLowerCase())

const keyWords = new Map(
  Object.entries({
    Space: ['space'],
    Tab: ['tab'],
    Backspace: ['backspace'],
    Delete: ['delete', 'del'],
    Insert: ['insert', 'ins'],
    Enter: ['enter', 'return'],
    Up: ['up', 'arrowup'],
    Down: ['down', 'arrowdown'],
    Left: ['left', 'arrowleft'],
    Right: ['right', 'arrowright'],
    Home: ['home'],
    End: ['end'],
    PageUp: ['pageup', 'page_up', 'pgup'],
    PageDown: ['pagedown', 'page_down', 'pgdn'],
    Escape: ['escape', 'esc'],
    Plus: ['plus', '+'],
  }).flatMap(([name, words]) => words.map((word) => [word, name] as const)),
)

/** The name that a chord has for a key, from any way of writing it: "esc", "ArrowUp", "k", "+". */
export function keyName(word: string): string | null {
  const named = keyWords.get(word.toLowerCase())
  if (named) return named
  if (/^[a-z0-9]$/i.test(word) || /^f([1-9]|1\d|2[0-4])$/i.test(word)) return word.toUpperCase()
  return /^[-=[\]\\;',./`]$/.test(word) ? word : null
}

/** The words of a chord, the key last. A text that ends in two plus signs names the plus key. */
export function splitChord(text: unknown): { words: string[]; key: string } | null {
  if (typeof text !== 'string' || text.trim() === '' || text.trim().length > 64) return null
  const words = text.split('+').map((word) => word.trim())
  let key = words.pop()!
  if (key === '' && words.pop() === '') key = '+'
  return { words, key }
}

/** Writes modifiers and key as a chord; a modifier named twice is written once. */
export function joinChord(held: Iterable<Modifier>, key: string): string {
  const set = new Set(held)
  return [...modifierOrder.filter((name) => set.has(name)), key].join('+')
}

function parse(text: unknown): { held: Modifier[]; key: string } | null {
  const split = splitChord(text)
  const key = split && keyName(split.key)
  if (!key) return null
  const held = split.words.map(modifierName)
  if (held.includes(undefined) || new Set(held).size < held.length) return null
  return { held: held as Modifier[], key }
}

/** The one way to write a chord, or null for what is no chord. */
export function normalizeChord(text: unknown): string | null {
  const chord = parse(text)
  return chord && joinChord(chord.held, chord.key)
}

/**
 * The chord as it acts on this system: two chords are the same shortcut when these texts are equal. Outside macOS
 * `Ctrl` and `Mod` are one key; on macOS `Super` and `Mod` are.
 */
export function canonicalChord(chord: string | KeyBinding, mac: boolean): string | null {
  const parsed = parse(typeof chord === 'string' ? chord : mac ? chord.mac : chord.other)
  if (!parsed) return null
  const same: Partial<Record<Modifier, Modifier>> = mac ? { Super: 'Mod' } : { Mod: 'Ctrl' }
  return joinChord(
    parsed.held.map((name) => same[name] ?? name),
    parsed.key,
  )
}

/** The binding of a chord that is written once, with `Mod`. */
export const chordBinding = (chord: string): KeyBinding => ({ mac: chord, other: chord.replace(/\bMod\b/g, 'Ctrl') })

// How a chord is shown -------------------------------------------------------------------------------------------------

const macSigns: Record<string, string> = {
  Ctrl: '⌃',
  Alt: '⌥',
  Shift: '⇧',
  Mod: '⌘',
  Super: '⌘',
  Backspace: '⌫',
  Enter: '↩',
  Escape: 'esc',
  Delete: 'Del',
  Up: '↑',
  Down: '↓',
  Left: '←',
  Right: '→',
  Plus: '+',
}

const otherOrder: Modifier[] = ['Super', 'Mod', 'Ctrl', 'Alt', 'Shift']

const otherSigns: Record<string, string> = {
  Mod: 'Ctrl',
  Escape: 'Esc',
  Enter: '↩',
  Plus: '+',
  Up: '↑',
  Down: '↓',
  Left: '←',
  Right: '→',
}

/** What a person reads, in the order that is usual there: "⇧⌘A", "Ctrl+Shift+A". */
export function formatKeyBinding(binding: KeyBinding, mac: boolean): string {
  const words = (mac ? binding.mac : binding.other).split('+')
  const key = words.pop()!
  const order = mac ? modifierOrder : otherOrder
  words.sort((a, b) => order.indexOf(a as Modifier) - order.indexOf(b as Modifier))
  const signs = mac ? macSigns : otherSigns
  return [...words, key].map((word) => signs[word] ?? word).join(mac ? '' : '+')
}

/** The binding in the names of keyboard events, as `aria-keyshortcuts` wants it. */
export function keyBindingKeyNames(binding: KeyBinding, mac: boolean): string {
  const names: Record<string, string> = {
    Mod: mac ? 'Meta' : 'Control',
    Ctrl: 'Control',
    Super: 'Meta',
    Up: 'ArrowUp',
    Down: 'ArrowDown',
    Left: 'ArrowLeft',
    Right: 'ArrowRight',
  }
  const words = (mac ? binding.mac : binding.other).split('+')
  return words.map((word) => names[word] ?? word).join('+')
}
