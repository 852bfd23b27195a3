/**
 * Where a run of asterisks may begin and end emphasis: as CommonMark has it, except that Chinese, Japanese and Korean set
 * no blanks between words, so that a punctuation mark may stand between the asterisks and a letter of theirs.
 */

const wide =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Bopomofo}\u3001-\u303f\u30fb\u30fc\uff01-\uff65]/u

export const isWide = (character: string): boolean => wide.test(character)

const isBlank = (character: string) => /^\s?$/.test(character)
const isSign = (character: string) => /[\p{P}\p{S}]/u.test(character) && !isWide(character)
const isLetter = (character: string) => !isBlank(character) && !isSign(character) && !isWide(character)

/** The characters on both sides of the run. Empty at the ends of the text. */
export const opensEmphasis = (before: string, after: string): boolean =>
  !isBlank(after) && !(isSign(after) && isLetter(before))

export const closesEmphasis = (before: string, after: string): boolean => opensEmphasis(after, before)
