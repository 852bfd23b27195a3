/*
 * Checks key handling from a pressed key to the text a person reads, mostly in tables whose rows
 * are one input and what must come of it. A short text becomes a key event through `press`, and
 * `keyEventMatches`, `chordsOf` and `captureAccelerator` say what that event means. The later
 * groups need no event: they pass texts to the functions that write, compare, show and refuse
 * chords, and to those that turn chords into accelerators and back. Where a function takes a
 * boolean for the system, true is macOS. The tests share no state, so their order doesn't matter.
 */
import { describe, expect, it } from 'vitest'
import { acceleratorFor, acceleratorKeys, normalizeAccelerator } from './accelerators.ts'
import { canonicalChord, chordBinding, formatKeyBinding, keyBindingKeyNames, normalizeChord } from './chords.ts'
import { captureAccelerator, chordsOf, type KeyPress, keyEventMatches } from './press.ts'
import { chordRefusal, takenByBrowsers } from './reserved.ts'

/** "Ctrl Shift z@KeyY": the modifiers held, then what is typed and the place of the key. */
function press(text: string, more: Partial<KeyPress> = {}): KeyPress {
  // Splits at plain spaces, so the typed key can't be one itself. After `pop` takes the last word,
  // only modifiers are left for `has`: "Ctrl Shift z@KeyY" leaves Ctrl and Shift, with key "z" and
  // code "KeyY".
  const held = text.split(' ')
  const [key, code] = held.pop()!.split('@') as [string, string]
  const has = (name: string) => held.includes(name)
  // Nothing before the "@" stands for the space bar. `more` is spread last, so it can add fields
  // or replace those above.
  return {
    key: key || ' ',
    code,
    ctrlKey: has('Ctrl'),
    metaKey: has('Meta'),
    altKey: has('Alt'),
    shiftKey: has('Shift'),
    ...more,
  }
}

describe('a pressed key', () => {
  it.each([
    // keyboard, key, the chords it is, chords it must not be
    ['US', 'Ctrl k@KeyK', 'Mod+K Ctrl+K', 'Shift+Mod+K Super+K'],
    ['US', 'Ctrl Shift K@KeyK', 'Shift+Mod+K', 'Mod+K'],
    ['US, caps lock', 'Ctrl K@KeyK', 'Mod+K', 'Shift+Mod+K'],
    ['US', 'Ctrl Shift {@BracketLeft', 'Shift+Mod+[', 'Mod+['],
    ['US', 'Ctrl Shift +@Equal', 'Mod+Plus Shift+Mod+=', 'Mod+='],
    ['US', 'Ctrl Shift &@Digit7', 'Shift+Mod+7', 'Mod+7 Mod+/'],
    ['US', 'Ctrl 5@Numpad5', 'Mod+5', ''],
    ['US', 'Ctrl +@NumpadAdd', 'Mod+Plus', ''],
    ['US', 'Meta k@KeyK', 'Super+K', 'Mod+K'],
    ['US International', 'Ctrl Dead@Quote', "Mod+'", 'Mod+Q'],
    ['German', 'Ctrl z@KeyY', 'Mod+Z', 'Mod+Y'],
    ['German', 'Ctrl y@KeyZ', 'Mod+Y', 'Mod+Z'],
    ['German', 'Ctrl -@Slash', 'Mod+-', 'Mod+/'],
    ['German', 'Ctrl Shift /@Digit7', 'Mod+/', "Mod+7 Mod+'"],
    ['German', 'Ctrl +@BracketRight', 'Mod+Plus', 'Mod+]'],
    ['German', 'Ctrl ü@BracketLeft', 'Mod+[', ''],
    ['German', 'Ctrl ß@Minus', '', 'Mod+-'],
    ['German', 'Ctrl Shift "@Digit2', 'Shift+Mod+2', "Shift+Mod+'"],
    ['German', 'Ctrl Dead@Backquote', 'Ctrl+`', ''],
    ['French', 'Ctrl Shift A@KeyQ', 'Shift+Mod+A', 'Shift+Mod+Q'],
    ['French', 'Ctrl m@Semicolon', 'Mod+M', 'Mod+;'],
    ['French', 'Ctrl ,@KeyM', 'Mod+,', 'Mod+M'],
    ['French', 'Ctrl é@Digit2', 'Mod+2', ''],
    ['French', "Ctrl '@Digit4", "Mod+'", 'Mod+4'],
    ['French', "'@Digit4", "4 '", ''],
    ['French', 'Ctrl Shift 4@Digit4', 'Mod+4', ''],
    ['French', 'Ctrl Shift /@Period', 'Mod+/', 'Mod+.'],
    ['Russian', 'Ctrl а@KeyF', 'Mod+F', ''],
    ['Russian', 'Ctrl ц@KeyW', 'Mod+W', ''],
    ['Russian', 'Ctrl Shift Х@BracketLeft', 'Shift+Mod+[', 'Mod+['],
    ['Russian', 'Ctrl б@Comma', 'Mod+,', ''],
    ['Russian', 'Ctrl .@Slash', 'Mod+.', 'Mod+/'],
    ['Thai', 'Ctrl \u0e37@KeyN', 'Mod+N', ''],
    ['Hindi', '\u0941@KeyG', 'G', ''],
    ['Arabic', 'Ctrl لا@KeyB', 'Mod+B', ''],
    ['Turkish', 'Ctrl ı@KeyI', '', 'Mod+I'],
    ['Turkish', 'Ctrl i@Quote', 'Mod+I', "Mod+'"],
    ['any', 'Shift F10@F10', 'Shift+F10', 'F10'],
    ['any', 'Alt ArrowUp@ArrowUp', 'Alt+Up', 'Up'],
    ['any', 'Ctrl Enter@NumpadEnter', 'Mod+Enter', ''],
    ['any', 'Ctrl Control@ControlLeft', '', 'Ctrl Mod+C'],
  ])('%s: %s', (_keyboard, text, is, isNot) => {
    // Splitting an empty column gives one empty text, which `filter` drops so that it isn't tried
    // as a chord. The second argument of `expect` names the chord that failed.
    for (const chord of is.split(' ').filter(Boolean))
      expect(keyEventMatches(chord, press(text), false), chord).toBe(true)
    for (const chord of isNot.split(' ').filter(Boolean))
      expect(keyEventMatches(chord, press(text), false), chord).toBe(false)
    // With an empty third column the first loop checks nothing, so the whole list must be empty:
    // German "ß@Minus" mustn't fall back to the place and become Mod+-.
    if (!is) expect(chordsOf(press(text), false)).toEqual([])
  })

  // On macOS Ctrl and Mod are different keys, so the first two rows each rule out the other's
  // chord. The last row types "[" with Option on the 5 key and must be Alt+5, not Alt+[.
  it.each([
    // On macOS Option writes other characters, so with it the place counts unless a letter is typed.
    ['Meta k@KeyK', 'Mod+K', 'Ctrl+K'],
    ['Ctrl k@KeyK', 'Ctrl+K', 'Mod+K'],
    ['Alt Meta π@KeyP', 'Alt+Mod+P', ''],
    ['Alt Meta ®@KeyR', 'Alt+Mod+R', ''],
    ['Alt Meta Dead@KeyE', 'Alt+Mod+E', ''],
    ['Alt “@BracketLeft', 'Alt+[', ''],
    ['Alt \u00a0@Space', 'Alt+Space', ''],
    ['Alt [@Digit5', 'Alt+5', 'Alt+['],
  ])('macOS: %s', (text, is, isNot) => {
    expect(keyEventMatches(is, press(text), true)).toBe(true)
    // An empty third column means that the row has no chord to rule out.
    if (isNot) expect(keyEventMatches(isNot, press(text), true)).toBe(false)
  })

  it('is no chord while AltGr writes a character or an input method composes', () => {
    // The same press first has to match as Ctrl and Alt with E. Each refusal below is then due to
    // the one field that was added, not to the key.
    const euro = press('Ctrl Alt e@KeyE')
    expect(keyEventMatches('Alt+Mod+E', euro, false)).toBe(true)
    expect(keyEventMatches('Alt+Mod+E', { ...euro, altGraph: true }, false)).toBe(false)
    // AltGr may be told by a plain field, as above, or by the method that browser events have;
    // both must end in no chord.
    expect(chordsOf({ ...euro, getModifierState: (name) => name === 'AltGraph' }, false)).toEqual([])
    expect(chordsOf({ ...euro, isComposing: true }, false)).toEqual([])
    expect(chordsOf({ ...euro, keyCode: 229 }, false)).toEqual([])
  })

  // The last column is the accelerator or, when there is none, the kind of the answer. Escape
  // alone cancels, yet with Ctrl it can be chosen; a modifier alone waits for more. The first two
  // rows differ only in the character reported with Shift and must give the same text.
  it.each([
    ['Meta Shift >@Period', true, 'Shift+Command+.'],
    ['Meta Shift .@Period', true, 'Shift+Command+.'],
    ['Meta k@KeyK', false, 'Super+K'],
    ['Ctrl Enter@Enter', false, 'Control+Return'],
    ['Ctrl (@Digit5', false, 'Control+5'],
    ['Ctrl Escape@Escape', false, 'Control+Escape'],
    ['Escape@Escape', false, 'cancel'],
    ['Shift Shift@ShiftLeft', false, 'wait'],
  ])('chosen as a shortcut: %s', (text, mac, expected) => {
    const captured = captureAccelerator(press(text), mac)
    expect(captured.kind === 'accelerator' ? captured.accelerator : captured.kind).toBe(expected)
  })
})

describe('a chord as text', () => {
  // "Mod++" splits into "Mod" and two empty parts, which together name the plus key. "K+" leaves
  // only one empty part, so its key is empty and refused; "+K" has an empty modifier. Length is
  // measured after trimming: 70 spaces before K pass, while 17 times "Mod+" makes 68 characters,
  // above the limit of 64.
  it.each([
    ['cmd + shift + k', 'Shift+Mod+K'],
    ['Mod++', 'Mod+Plus'],
    ['+', 'Plus'],
    ['option+arrowup', 'Alt+Up'],
    ['f24', 'F24'],
    ['Mod+/', 'Mod+/'],
    ['Ctrl+Ctrl+K', null],
    ['Hyper+K', null],
    ['K+', null],
    ['+K', null],
    ['F25', null],
    ['G H', null],
    ['Mod+é', null],
    ['', null],
    [`${' '.repeat(70)}K`, 'K'],
    ['Mod+'.repeat(17), null],
    [7, null],
  ])('%j is written %j', (text, chord) => expect(normalizeChord(text)).toBe(chord))

  it('is compared as it acts on the system', () => {
    expect(canonicalChord('Ctrl+K', false)).toBe(canonicalChord('Mod+K', false))
    expect(canonicalChord('Ctrl+K', true)).not.toBe(canonicalChord('Mod+K', true))
    expect(canonicalChord('Super+K', true)).toBe(canonicalChord('Mod+K', true))
    expect(canonicalChord('Super+K', false)).not.toBe(canonicalChord('Mod+K', false))
    // Both modifiers become Ctrl here, and `joinChord` writes it once. Naming Ctrl twice in the
    // text itself would be refused.
    expect(canonicalChord('Ctrl+Mod+K', false)).toBe('Ctrl+K')
    expect(canonicalChord({ mac: 'Mod+K', other: 'Alt+K' }, false)).toBe('Alt+K')
  })

  // The last column keeps the order of the chord, the shown text doesn't: Shift+Mod+A becomes
  // "Shift+Ctrl+A" outside macOS, is sorted to "Ctrl+Shift+A" for reading, but stays
  // "Shift+Control+A" in event names.
  it.each([
    ['Shift+Mod+A', '⇧⌘A', 'Ctrl+Shift+A', 'Shift+Control+A'],
    ['Alt+Mod+B', '⌥⌘B', 'Ctrl+Alt+B', 'Alt+Control+B'],
    ['Escape', 'esc', 'Esc', 'Escape'],
    ['Mod+Plus', '⌘+', 'Ctrl++', 'Control+Plus'],
    ['Alt+Up', '⌥↑', 'Alt+↑', 'Alt+ArrowUp'],
  ])('%s is shown %s and %s', (chord, onMac, elsewhere, names) => {
    expect(formatKeyBinding(chordBinding(chord), true)).toBe(onMac)
    expect(formatKeyBinding(chordBinding(chord), false)).toBe(elsewhere)
    expect(keyBindingKeyNames(chordBinding(chord), false)).toBe(names)
  })

  // Null means that the chord may be given. Ctrl+C is refused only where Ctrl and Mod are one key.
  // Shift alone isn't enough for a letter, but it is for F5.
  it.each([
    ['Mod+C', 'reserved', 'reserved'],
    ['Ctrl+C', null, 'reserved'],
    ['Shift+Enter', 'reserved', 'reserved'],
    ['Shift+K', 'needs_modifier', 'needs_modifier'],
    ['Shift+F5', null, null],
    ['Mod+W', 'os_reserved', null],
    ['Alt+F4', 'os_reserved', 'os_reserved'],
    ['Shift+Mod+=', 'zoom', 'zoom'],
    ['Mod+/', null, null],
    ['Alt+Shift+Enter', null, null],
    ['Hyper+K', 'invalid', 'invalid'],
  ])('%s given to an action: macOS %s, elsewhere %s', (chord, onMac, elsewhere) => {
    expect(chordRefusal(chord, true)).toBe(onMac)
    expect(chordRefusal(chord, false)).toBe(elsewhere)
  })

  it('warns of what browsers take', () => {
    expect(takenByBrowsers('Ctrl+W', false)).toBe(true)
    expect(takenByBrowsers('Ctrl+W', true)).toBe(false)
  })
})

describe('an accelerator', () => {
  // `mod` is a word of chords only, so it is refused here. CommandOrControl can't stand beside
  // Control, since on some systems that would name one key twice.
  it.each([
    ['option+space', 'Alt+Space'],
    ['shift + cmdorctrl + plus', 'Shift+CommandOrControl+Plus'],
    ['ctrl+enter', 'Control+Return'],
    ['CmdOrCtrl+/', 'CommandOrControl+/'],
    ['cmdorctrl+ctrl+k', null],
    ['shift+f5', null],
    ['mod+k', null],
  ])('%s is written %s', (text, accelerator) => expect(normalizeAccelerator(text)).toBe(accelerator))

  // What is no chord reaches `normalizeAccelerator` as undefined, which gives null rather than an
  // error.
  it.each([
    ['Shift+Mod+K', 'Shift+CommandOrControl+K'],
    ['Mod++', 'CommandOrControl+Plus'],
    ['Super+Enter', 'Super+Return'],
    ['F5', null],
    ['nonsense', null],
  ])('for the chord %s is %s', (chord, accelerator) => expect(acceleratorFor(chord)).toBe(accelerator))

  it('is read back as a binding, in the order in which it is written', () => {
    // Mod stays before Shift, though `normalizeChord` would write Shift first. Compare such
    // bindings through `canonicalChord`, not as plain text.
    expect(acceleratorKeys('CmdOrCtrl+Shift+N')).toEqual({ mac: 'Mod+Shift+N', other: 'Ctrl+Shift+N' })
    expect(acceleratorKeys('Control+Alt+Return')).toEqual({ mac: 'Ctrl+Alt+Enter', other: 'Ctrl+Alt+Enter' })
  })
})
