/** Accelerators: how menus and system-wide shortcuts write a chord, "CommandOrControl+Shift+K". */
import { chordBinding, type KeyBinding, keyName, normalizeChord, splitChord } from './chords.ts'

/** In the order in which an accelerator names them, with the words that mean them. */
const modifiers: Record<string, string[]> = {
  Control: ['control', 'ctrl'],
  Alt: ['alt', 'option'],
  Shift: ['shift'],
  Command: ['command', 'cmd'],
  CommandOrControl: ['commandorcontrol', 'cmdorctrl'],
  Super: ['super', 'meta'],
}

const order = Object.keys(modifiers)
const modifierOf = (word: string) => order.find((name) => modifiers[name]!.includes(word.toLowerCase()))

/** The one way to write an accelerator, or null for what is none. It needs a modifier other than Shift. */
export function normalizeAccelerator(text: unknown): string | null {
  const split = splitChord(text)
  const key = split && keyName(split.key)
  if (!key) return null
  const held = split.words.map(modifierOf)
  if (held.includes(undefined) || new Set(held).size < held.length) return null
  if (!held.some((name) => name !== 'Shift')) return null
  if (held.includes('CommandOrControl') && (held.includes('Command') || held.includes('Control'))) return null
  return [...order.filter((name) => held.includes(name)), key === 'Enter' ? 'Return' : key].join('+')
}

/** A chord as an accelerator; null when a menu can't carry it (F5 alone, Shift+F5). */
export function acceleratorFor(chord: string): string | null {
  return normalizeAccelerator(normalizeChord(chord)?.replace(/\bMod\b/, 'CommandOrControl'))
}

const chordWords: Record<string, string> = {
  Control: 'Ctrl',
  Command: 'Mod',
  CommandOrControl: 'Mod',
  Return: 'Enter',
}

/** An accelerator as the binding that it stands for, its parts in the order in which they are written. */
export function acceleratorKeys(accelerator: string): KeyBinding {
  const words = accelerator.split('+').map((word) => modifierOf(word) ?? word)
  return chordBinding(words.map((word) => chordWords[word] ?? word).join('+'))
}
