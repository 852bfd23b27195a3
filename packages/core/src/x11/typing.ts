/** Writing as with a keyboard: on a screen of our own, which we lay out ourselves, and on the person's, which stays theirs. */
import { type Clock, pause } from '#core/clock.ts'
import { keyName, type Modifier, modifierName, splitChord } from '#core/keys/chords.ts'
import { keyboardState } from './devices.ts'
import type { Display } from './display.ts'
import type { Hands } from './hands.ts'
import { type Keyboard, readKeyboard, setKey, signOf } from './keyboard.ts'

/** With the capital beside each, or another sign. */
const letters = [...'àáâãäåæçèéêëìíîïðñòóôõöøùúûüýþāăąćĉċčďđēĕėęěĝğġģĥħĩīĭįĵķĺļľłńņňŋōŏőœŕŗřśŝşšţťŧũūŭůűųŵŷźżžșț'].map(
  (letter) => letter + letter.toUpperCase(),
)
const others = ['ßẞ', 'ÿŸ', 'ıİ', '„“', '”‚', '‘’', '«»', '–—', '€£', '…·', '§°', '¿¡']

/** These stay free for all other signs, which programs must hear of before they are typed. */
const spare = 24
const untilHeard = 200

const held: Readonly<Record<Modifier, number>> = {
  Ctrl: 0xffe3,
  Mod: 0xffe3,
  Shift: 0xffe1,
  Alt: 0xffe9,
  Super: 0xffeb,
}

const heldSign = (word: string) => {
  const modifier = modifierName(word)
  return modifier && held[modifier]
}

/** One sign means itself, so that "a" and "A" differ and "ü" is a key too. */
function signFor(word: string): number | null {
  const key = [...word].length === 1 ? word : keyName(word)
  return key === null ? (heldSign(word) ?? null) : signOf(key)
}

export type Typing = Awaited<ReturnType<typeof createTyping>>

/** Presses keys, all that it is given or none. */
export type Pressing = (press: () => void) => unknown

/** To be called before any program runs there: one that learns of a key late has its letter wrong. */
export async function createOwnTyping(display: Display, hands: Hands, clock: Clock) {
  const first = await readKeyboard(display)
  const free = [...first.unused, ...first.media]
  const kept = free.splice(0, Math.min(spare, Math.ceil(free.length / 2)))
  await Promise.all(
    [...others, ...letters].slice(0, free.length).map((signs, at) => {
      const [plain, shifted] = [...signs].map(signOf)
      return setKey(display, free[at]!, plain, shifted)
    }),
  )
  return createTyping(display, hands, clock, { kept })
}

/** The person's own keys, as they stand now. What it has lent for foreign signs it gives back with `end`. */
export async function createLentTyping(display: Display, hands: Hands, clock: Clock) {
  const state = await keyboardState(display)
  const { unused } = await readKeyboard(display)
  return createTyping(display, hands, clock, { kept: unused.slice(0, spare), ...state })
}

interface Layout {
  /** Keys for signs that no other has. */
  kept: readonly number[]
  layout?: number
  capsLock?: boolean
}

async function createTyping(display: Display, hands: Hands, clock: Clock, { kept, layout, capsLock }: Layout) {
  let keyboard: Keyboard = await readKeyboard(display, layout)
  let lent = 0

  const find = (sign: string) => keyboard.find(sign === '\n' ? signOf('Return') : signOf(sign === '\t' ? 'Tab' : sign))

  /** Down and up go out in one piece, so nothing stays pressed. */
  function press(key: number, held: readonly number[]) {
    for (const one of held) hands.key(one, true)
    hands.key(key, true)
    hands.key(key, false)
    for (const one of held.toReversed()) hands.key(one, false)
  }

  const shiftKey = () => keyboard.find(held.Shift)!.key

  /** Gives keys to as many foreign signs as there is room for, and answers how much of the text can now be typed. */
  async function learn(signs: readonly string[]): Promise<number> {
    const foreign = new Set<string>()
    let upTo = 0
    for (const sign of signs) {
      if (!find(sign)) foreign.add(sign)
      if (foreign.size > kept.length) break
      upTo++
    }
    if (foreign.size) {
      const wanted = [...foreign].slice(0, kept.length)
      lent = Math.max(lent, wanted.length)
      await Promise.all(wanted.map((sign, at) => setKey(display, kept[at]!, signOf(sign))))
      keyboard = await readKeyboard(display, layout)
      await pause(clock, untilHeard)
    }
    return upTo
  }

  return {
    async type(text: string, signal: { throwIfAborted(): void }, pressing: Pressing = (press) => press()) {
      let rest = [...text.replaceAll('\r\n', '\n')].filter((sign) => sign >= ' ' || sign === '\n' || sign === '\t')
      while (rest.length) {
        signal.throwIfAborted()
        const now = rest.slice(0, (await learn(rest.slice(0, 200))) || 1)
        await pressing(() => {
          for (const sign of now) {
            const found = find(sign)
            const isTurned = capsLock && sign.toLowerCase() !== sign.toUpperCase()
            if (found) press(found.key, found.shift !== (isTurned ?? false) ? [shiftKey()] : [])
          }
        })
        rest = rest.slice(now.length)
      }
    },
    /** "ctrl+s", or several one after the other: "Tab Tab Enter". Nothing is pressed unless all are keys. */
    press(chords: string, pressing: Pressing = (press) => press()) {
      const all = chords
        .trim()
        .split(/\s+/)
        .map((chord) => {
          const { words, key } = splitChord(chord) ?? { words: [], key: '' }
          const sign = signFor(key)
          const found = sign === null ? null : keyboard.find(sign)
          const around = words.map(heldSign)
          if (!found || around.includes(undefined)) throw new Error(`There is no key “${chord}”.`)
          const keys = around.map((one) => keyboard.find(one!)!.key)
          return { key: found.key, around: found.shift && !keys.includes(shiftKey()) ? [...keys, shiftKey()] : keys }
        })
      return pressing(() => {
        for (const { key, around } of all) press(key, around)
      })
    },
    /** To be called once the programs have taken what was typed. */
    end: () => Promise.all(kept.slice(0, lent).map((key) => setKey(display, key))),
  }
}
