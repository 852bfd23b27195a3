/*
 * Types each character of eight keyboards with Ctrl held, with and without Shift, and checks which
 * of the application's chords `chordsOf` finds. A character's position in a keyboard's text picks
 * its key in `places`, so both halves need one character for each place, in the same order; one
 * left out would shift all that follow.
 */
import { expect, test } from 'vitest'
import { canonicalChord } from './chords.ts'
import { chordsOf } from './press.ts'

/**
 * Trimming matters because the lists begin with a line break, which would otherwise give an empty
 * first word.
 */
const wordsOf = (text: string) => text.trim().split(/\s+/)

/** The places of the keys that write, row by row. */
const places = wordsOf(`
  Backquote Digit1 Digit2 Digit3 Digit4 Digit5 Digit6 Digit7 Digit8 Digit9 Digit0 Minus Equal
  KeyQ KeyW KeyE KeyR KeyT KeyY KeyU KeyI KeyO KeyP BracketLeft BracketRight Backslash
  KeyA KeyS KeyD KeyF KeyG KeyH KeyJ KeyK KeyL Semicolon Quote
  KeyZ KeyX KeyC KeyV KeyB KeyN KeyM Comma Period Slash IntlBackslash`)

/** What stands there, without and with Shift; a dagger is a dead key. */
const keyboards = {
  US: '`1234567890-=qwertyuiop[]\\asdfghjkl;\'zxcvbnm,./< ~!@#$%^&*()_+QWERTYUIOP{}|ASDFGHJKL:"ZXCVBNM<>?>',
  German: '†1234567890ß†qwertzuiopü+#asdfghjklöäyxcvbnm,.-< °!"§$%&/()=?†QWERTZUIOPÜ*\'ASDFGHJKLÖÄYXCVBNM;:_>',
  French: '²&é"\'(-è_çà)=azertyuiop†$*qsdfghjklmùwxcvbn,;:!< ~1234567890°+AZERTYUIOP†£µQSDFGHJKLM%WXCVBN?./§>',
  Czech: ';+ěščřžýáíé=†qwertzuiopú)†asdfghjklů§yxcvbnm,.-\\ †1234567890%†QWERTZUIOP/(\'ASDFGHJKL"!YXCVBNM?:_|',
  Spanish: 'º1234567890\'¡qwertyuiop†+çasdfghjklñ†zxcvbnm,.-< ª!"·$%&/()=?¿QWERTYUIOP†*ÇASDFGHJKLÑ†ZXCVBNM;:_>',
  Swedish: '§1234567890+†qwertyuiopå†\'asdfghjklöäzxcvbnm,.-< ½!"#¤%&/()=?†QWERTYUIOPÅ†*ASDFGHJKLÖÄZXCVBNM;:_>',
  Russian: 'ё1234567890-=йцукенгшщзхъ\\фывапролджэячсмитьбю./ Ё!"№;%:?*()_+ЙЦУКЕНГШЩЗХЪ/ФЫВАПРОЛДЖЭЯЧСМИТЬБЮ,|',
  Greek: '`1234567890-=;ςερτυθιοπ[]\\ασδφγηξκλ†\'ζχψωβνμ,./« ~!@#$%^&*()_+:ΣΕΡΤΥΘΙΟΠ{}|ΑΣΔΦΓΗΞΚΛ†"ΖΧΨΩΒΝΜ<>?»',
}

/** The application's own chords, as far as letters don't settle them. */
const chords = wordsOf(`
  Ctrl+0 Ctrl+= Ctrl+Plus Ctrl+- Ctrl+, Ctrl+/ Ctrl+; Ctrl+. Ctrl+' Ctrl+\` Ctrl+Shift+[ Ctrl+Shift+]
  Ctrl+1 Ctrl+2 Ctrl+3 Ctrl+4 Ctrl+5 Ctrl+6 Ctrl+7 Ctrl+8 Ctrl+9
  Ctrl+Q Ctrl+Z Ctrl+K Ctrl+J Ctrl+Shift+A Ctrl+Shift+M Ctrl+Shift+F`)

/** These keyboards type something else there that is a chord too. */
const missing: Partial<Record<string, string[]>> = { Czech: ['Ctrl+`', 'Ctrl+Shift+['], Greek: ['Ctrl+Q'] }

test.each(Object.entries(keyboards))(
  'a %s keyboard has a key for each chord, and what a key types goes first',
  (name, keys) => {
    const found = new Set<string>()
    // The one space in the text parts the halves: level 0 is without Shift, level 1 with it.
    for (const [level, typed] of keys.split(' ').entries()) {
      for (const [at, code] of places.entries()) {
        const key = typed[at] === '†' ? 'Dead' : typed[at]!
        const press = { key, code, ctrlKey: true, altKey: false, metaKey: false, shiftKey: level === 1 }
        const means = chordsOf(press, false).filter((chord) => chords.includes(chord))
        // The chord of the typed sign, without Shift: "/" on the German 7 key gives Ctrl+/. Dead
        // keys and letters like "ü" give null.
        const sign = canonicalChord(`Ctrl+${key}`, false)
        // A sign that is one of the chords must be the only meaning. Letters are left to `means`,
        // as `sign` has lost their Shift; Ctrl+Plus ends in a small letter and so still counts as
        // a sign. Otherwise one meaning at most is allowed.
        const expected = sign && !/[A-Z]$/.test(sign) && chords.includes(sign) ? [sign] : means.slice(0, 1)
        expect(means, `${key} at ${code}`).toEqual(expected)
        for (const chord of means) found.add(chord)
      }
    }
    // The exceptions must match exactly and in the order of `chords`, so one that starts to work
    // fails here too.
    expect(chords.filter((chord) => !found.has(chord))).toEqual(missing[name] ?? [])
  },
)
