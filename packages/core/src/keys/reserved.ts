/** Which chords a person can't give to an action. Host and pages ask here, so that none is offered and then refused. */
import { canonicalChord } from './chords.ts'

const editing = ['Escape', 'Enter', 'Shift+Enter', 'Tab', 'Mod+C', 'Mod+V', 'Mod+X', 'Mod+A', 'Mod+Z']
const zoom = ['Mod+0', 'Mod+=', 'Mod+Plus', 'Shift+Mod+=', 'Mod+-']
const everySystem = ['Alt+F4']
const macOs = ['Mod+Q', 'Mod+W', 'Mod+H', 'Mod+M']
const browsers = ['Mod+N', 'Mod+W', 'Mod+T', 'Shift+Mod+N', 'Shift+Mod+T', 'Mod+R']

const among = (chords: string[], chord: string, mac: boolean) =>
  chords.some((other) => canonicalChord(other, mac) === chord)

export type ChordRefusal = 'invalid' | 'reserved' | 'needs_modifier' | 'os_reserved' | 'zoom'

/** Why a chord can't be given to an action on this system, or null when it can. */
export function chordRefusal(text: string, mac: boolean): ChordRefusal | null {
  const chord = canonicalChord(text, mac)
  if (!chord) return 'invalid'
  if (among(editing, chord, mac)) return 'reserved'
  const words = chord.split('+')
  const key = words.pop()!
  if (!/^F\d/.test(key) && !words.some((word) => word !== 'Shift')) return 'needs_modifier'
  if (among(everySystem, chord, mac) || (mac && among(macOs, chord, mac))) return 'os_reserved'
  return among(zoom, chord, mac) ? 'zoom' : null
}

/** Whether browsers keep this chord for themselves: worth a warning where the page runs in one. */
export function takenByBrowsers(text: string, mac: boolean): boolean {
  const chord = canonicalChord(text, mac)
  return chord !== null && among(browsers, chord, mac)
}
