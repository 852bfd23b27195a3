/**
 * The last word about keys. Here nothing is taken before the page: each key is heard after all its listeners, and only
 * if none of them prevented it. Then the browser's own shortcuts are silenced, and the few that the shell runs are told.
 */
import { canonicalChord } from '#core/keys/chords.ts'
import { chordsOf, type KeyPress } from '#core/keys/press.ts'
import { afterPage } from './afterPage.ts'

/** What a browser does with its own keys, and an application never wants. Editing keys never stand here. */
const browserChords = `
  Mod+N Shift+Mod+N Mod+T Shift+Mod+T Mod+W Shift+Mod+W Mod+O Mod+S Mod+P Shift+Mod+P Alt+Mod+P Mod+U Mod+R Shift+Mod+R
  Mod+F Mod+G Shift+Mod+G Mod+H Mod+J Shift+Mod+J Mod+K Mod+L Mod+E Mod+D Shift+Mod+D Mod+Q Shift+Mod+Q
  Shift+Mod+A Shift+Mod+B Shift+Mod+C Shift+Mod+I Shift+Mod+K Shift+Mod+M Shift+Mod+O Shift+Mod+Delete Mod+[ Mod+]
  Mod+1 Mod+2 Mod+3 Mod+4 Mod+5 Mod+6 Mod+7 Mod+8 Mod+9 Mod+0 Mod+Plus Mod+= Mod+- Mod+,
  Ctrl+Tab Ctrl+Shift+Tab Ctrl+PageUp Ctrl+PageDown Ctrl+Shift+PageUp Ctrl+Shift+PageDown Ctrl+F4 Ctrl+F5
  F1 F3 Shift+F3 F5 Shift+F5 F6 Shift+F6 F7 F10 F12 Shift+Escape`
const onMac = 'Alt+Mod+I Alt+Mod+J Alt+Mod+U Alt+Mod+C Alt+Mod+F Alt+Mod+B Alt+Mod+L Alt+Mod+Left Alt+Mod+Right'
const elsewhere = 'Alt+Left Alt+Right Alt+Home Alt+D Alt+E Alt+F Alt+Shift+I Alt+Shift+T Alt+Shift+A Alt+Shift+B'

const shellChords: [chord: string, key: string][] = [
  ['Mod+0', 'reset_zoom'],
  ['Mod+Plus', 'zoom_in'],
  ['Mod+=', 'zoom_in'],
  ['Mod+-', 'zoom_out'],
  ['Mod+,', 'app.settings'],
  ['Mod+Q', 'quit'],
  ['F10', 'menu'],
]

function chordTable(mac: boolean) {
  const canonical = (chord: string) => canonicalChord(chord, mac)!
  const words = `${browserChords} ${mac ? onMac : elsewhere}`.trim().split(/\s+/)
  return {
    browser: new Set(words.map(canonical)),
    shell: new Map(shellChords.map(([chord, key]) => [canonical(chord), key])),
  }
}

/** What a frame hands on: enough to make the same key again in the page above it. */
export type PassedKey = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey' | 'repeat'>

/** Watches the keys of a main frame. The answer makes a key of a frame one of the element that holds the frame. */
export function watchKeys(mac: boolean, tell: (key: string) => void) {
  const { browser, shell } = chordTable(mac)
  const passed = new WeakSet<Event>()

  afterPage('keydown', (event) => {
    const press = event as KeyboardEvent
    if (!press.isTrusted && !passed.has(press)) return
    const chords = chordsOf(press as KeyPress, mac)
    const key = chords.map((chord) => shell.get(chord)).find(Boolean)
    if (!key && !chords.some((chord) => browser.has(chord))) return
    press.preventDefault()
    // Held down, a key zooms on, but opens and quits only once.
    if (key && !(mac && key === 'menu') && (!press.repeat || key.startsWith('zoom'))) tell(key)
  })
  if (!mac) watchAlt(() => tell('menu'))

  return (element: Element, key: PassedKey) => {
    const event = new KeyboardEvent('keydown', { ...key, bubbles: true, cancelable: true, composed: true })
    passed.add(event)
    element.dispatchEvent(event)
  }
}

/** Alt opens the menu when it went down and up with nothing between, and nobody took either. */
function watchAlt(open: () => void) {
  let alone = false
  const forget = () => {
    alone = false
  }
  for (const type of ['pointerdown', 'wheel', 'blur']) addEventListener(type, forget, { capture: true, passive: true })
  addEventListener('keydown', forget, true)
  afterPage('keydown', (event) => {
    const { key, isTrusted, ctrlKey, metaKey, shiftKey, repeat } = event as KeyboardEvent
    alone = isTrusted && key === 'Alt' && !ctrlKey && !metaKey && !shiftKey && !repeat
  })
  afterPage('keyup', (event) => {
    if (!alone || (event as KeyboardEvent).key !== 'Alt') return
    alone = false
    event.preventDefault()
    open()
  })
}

/** Keys that write, or move in what is written: they stay in the frame that has the focus. */
const editing = /\+(?:[ACVXYZ]|Backspace|Delete|Enter|Insert|Left|Right|Up|Down|Home|End|PageUp|PageDown|Space)$/

/** A frame with pages of others is no trap: what its page leaves of F6, Escape and the application's chords goes up. */
export function watchFrameKeys(mac: boolean, pass: (key: PassedKey) => void) {
  const { browser } = chordTable(mac)
  const modifier = mac ? /(^|\+)Mod\+/ : /(^|\+)Ctrl\+/
  afterPage('keydown', (event) => {
    const press = event as KeyboardEvent
    if (!press.isTrusted) return
    const chords = chordsOf(press as KeyPress, mac)
    if (chords.some((chord) => browser.has(chord))) press.preventDefault()
    const goesUp = (chord: string) =>
      /^(Shift\+)?F6$|^Escape$/.test(chord) || (modifier.test(chord) && !editing.test(chord))
    if (!chords.some(goesUp)) return
    const { key, code, ctrlKey, metaKey, altKey, shiftKey, repeat } = press
    pass({ key, code, ctrlKey, metaKey, altKey, shiftKey, repeat })
  })
}
