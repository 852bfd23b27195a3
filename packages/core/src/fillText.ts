export type TextValues = Readonly<Record<string, string | number>>

/**
 * Korean particles have one form after a consonant and one after a vowel, and a text names both. The first letter stands
 * after a consonant, the second after a vowel.
 */
const particles: Readonly<Record<string, readonly [string, string]>> = {
  '이(가)': ['이', '가'],
  '을(를)': ['을', '를'],
  '은(는)': ['은', '는'],
  '과(와)': ['과', '와'],
  '(으)로': ['으로', '로'],
}

const slots = /\{(\w+)\}(이\(가\)|을\(를\)|은\(는\)|과\(와\)|\(으\)로)?/g

/** How a word of other letters is said, nobody knows: then both forms stay. */
function particleAfter(word: string, both: string): string {
  const syllable = word.charCodeAt(word.length - 1) - 0xac00
  if (!(syllable >= 0 && syllable < 11_172)) return both
  const end = syllable % 28
  const isVowel = end === 0 || (both === '(으)로' && end === 8)
  return particles[both]![isVowel ? 1 : 0]
}

/** Puts values into the places that a text has for them. Neither `{name}` nor `$&` in a value means anything. */
export function fillText(text: string, values?: TextValues): string {
  if (!values) return text
  return text.replace(slots, (slot, name: string, particle?: string) => {
    if (!Object.hasOwn(values, name)) return slot
    const value = String(values[name])
    return particle ? value + particleAfter(value, particle) : value
  })
}
