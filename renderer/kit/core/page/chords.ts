/**
 * Key chords as components write them: "mod+shift+k". The names here are those of keyboard events, which is what
 * `aria-keyshortcuts` wants; whether a pressed key is a chord is decided where all of the program decides it.
 */
import { keyName } from '#core/keys/chords.ts'
import { chordsOf, keyEventMatches } from '#core/keys/press.ts'
import { isApplePlatform } from './dom.ts'

const aliases = new Map(
  Object.entries({
    Alt: 'alt option opt',
    Shift: 'shift',
    Control: 'ctrl control',
    Meta: 'cmd command meta',
    Backspace: 'backspace',
    Delete: 'delete del',
    Enter: 'enter return',
    Escape: 'escape esc',
    Tab: 'tab',
    Space: 'space',
    ArrowUp: 'up arrowup',
    ArrowDown: 'down arrowdown',
    ArrowLeft: 'left arrowleft',
    ArrowRight: 'right arrowright',
    Home: 'home',
    End: 'end',
    PageUp: 'pageup',
    PageDown: 'pagedown',
  }).flatMap(([name, words]) => words.split(' ').map((word) => [word, name] as const)),
)

const appleGlyphs: Record<string, string> = {
  Meta: '⌘',
  Control: '⌃',
  Alt: '⌥',
  Shift: '⇧',
  Backspace: '⌫',
  Delete: '⌦',
  Enter: '↩',
  Escape: '⎋',
  Tab: '⇥',
  Space: '␣',
  ArrowUp: '↑',
  ArrowDown: '↓',
  ArrowLeft: '←',
  ArrowRight: '→',
  PageUp: '⇞',
  PageDown: '⇟',
  Home: '↖',
  End: '↘',
}

const shortNames: Record<string, string> = {
  Control: 'Ctrl',
  Delete: 'Del',
  Escape: 'Esc',
  ArrowUp: 'Up',
  ArrowDown: 'Down',
  ArrowLeft: 'Left',
  ArrowRight: 'Right',
}

function namesOf(chord: string, apple: boolean): string[] {
  return chord.split('+').map((word) => {
    const lower = word.trim().toLowerCase()
    if (lower === 'mod') return apple ? 'Meta' : 'Control'
    return aliases.get(lower) ?? word.trim().replace(/^./u, (first) => first.toUpperCase())
  })
}

/** "mod+a" as `aria-keyshortcuts` writes it: "Meta+A" or "Control+A". */
export function normalizeChord(chord: string, apple = isApplePlatform()): string {
  return namesOf(chord, apple).join('+')
}

/** What a person reads, in one piece wherever the text runs: "⌘⇧P", "Ctrl+Shift+P". */
export function chordHint(chord: string, apple: boolean): string {
  const names = namesOf(chord, apple)
  const text = apple
    ? names.map((name) => appleGlyphs[name] ?? name).join('')
    : names.map((name) => shortNames[name] ?? name).join('+')
  return `\u2066${text}\u2069`
}

/** A sign that no chord of the program names, such as "?". The Shift that it needs on this keyboard doesn't count. */
const isLooseSign = (name: string) => name.length === 1 && !keyName(name)

/** Whether the pressed key is this one, whatever is held with it. */
export function keyMatches(event: KeyboardEvent, name: string): boolean {
  const known = keyName(name)
  if (!known) return event.key.toLowerCase() === name.toLowerCase()
  return chordsOf(event, isApplePlatform()).some((chord) => chord.split('+').at(-1) === known)
}

interface ParsedChord {
  /** In the words of the program's own chords; null for a key that they don't know. */
  text: string | null
  names: string[]
}

const parsed = [new Map<string, ParsedChord>(), new Map<string, ParsedChord>()]

function parse(chord: string, apple: boolean): ParsedChord {
  const cache = parsed[Number(apple)]!
  let found = cache.get(chord)
  if (!found) {
    const names = namesOf(chord, apple)
    const words = names.map((name) => (name === 'Meta' ? 'Super' : name))
    cache.set(chord, (found = { text: keyName(names.at(-1)!) && words.join('+'), names }))
  }
  return found
}

export function eventMatchesChord(event: KeyboardEvent, chord: string, apple = isApplePlatform()): boolean {
  const { text, names } = parse(chord, apple)
  if (text) return keyEventMatches(text, event, apple)
  const key = names.at(-1)!
  return (
    keyMatches(event, key) &&
    event.metaKey === names.includes('Meta') &&
    event.ctrlKey === names.includes('Control') &&
    event.altKey === names.includes('Alt') &&
    (event.shiftKey === names.includes('Shift') || isLooseSign(key))
  )
}

/** Whether the chord can't be mistaken for typing. */
export const chordHasModifier = (chord: string) =>
  namesOf(chord, true).some((name) => name === 'Meta' || name === 'Control' || name === 'Alt')
