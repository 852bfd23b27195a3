/** How well a query fits. */
import { lowerCaseInPlace } from '#renderer/foundation/texts/lowerCase.ts'

/**
 * The slash is kept, as `paletteScore` tells a slash command by it; marks are kept so that
 * combining accents stay with their letters. 'src/upload.ts' becomes 'src/upload ts'.
 */
export const normalizePaletteText = (text: string): string =>
  lowerCaseInPlace(text)
    .replace(/[^\p{L}\p{M}\p{N}/]+/gu, ' ')
    .trim()

/**
 * Expects normalized text, where a single space separates words. What follows a slash doesn't
 * count as the start of a word.
 */
const hasWord = (text: string, start: string) => text.startsWith(start) || text.includes(` ${start}`)

export interface Scored {
  label: string
  english?: string
  /** Without the slash. */
  slash?: readonly string[] | undefined
  terms?: readonly string[] | undefined
}

/** Null for what doesn't match. */
export function paletteScore(query: string, { label, english = '', slash = [], terms = [] }: Scored): number | null {
  const wanted = normalizePaletteText(query)
  // An empty query fits everything equally, so `rank` leaves the order alone.
  if (wanted === '') return 0
  if (wanted.startsWith('/')) {
    const typed = wanted.slice(1).split(' ', 1)[0]!
    // Label and terms play no part here. Shorter names score slightly higher, and a complete one
    // gets 20.
    const name = slash.find((name) => name.startsWith(typed))
    if (name === undefined) return null
    return name === typed ? 20 : 10 - name.length / 100
  }

  const [own, other] = [normalizePaletteText(label), normalizePaletteText(english)]
  // The bonus is for the query as a whole: 'new ses' against 'New session' gives 5 + 4 + 4 = 13.
  // Each word counts once, at the best place it is found, and one word found nowhere rejects the
  // item.
  let score = own.startsWith(wanted) ? 5 : 0
  for (const word of wanted.split(' ')) {
    if (hasWord(own, word)) score += 4
    else if (own.includes(word)) score += 3
    else if (hasWord(other, word)) score += 2.5
    else if (other.includes(word) || [...slash, ...terms].some((term) => term.startsWith(word))) score += 2
    else return null
  }
  return score
}

export interface Ranked<Item> {
  item: Item
  score: number
}

/** Best first; of equal ones, the first stays first. */
export const rank = <Item>(items: readonly Item[], scoreOf: (item: Item) => number | null): Ranked<Item>[] =>
  items
    .flatMap((item) => {
      // Only null drops an item; a score of 0 keeps it.
      const score = scoreOf(item)
      return score === null ? [] : { item, score }
    })
    .sort((a, b) => b.score - a.score)

export interface TextPart {
  text: string
  hit: boolean
}

/** The label in pieces, with the letters by which each word of the query has found it. */
export function hitsIn(label: string, query: string): TextPart[] {
  // Positions in this text are used on `label`, so both need the same length. Ordinary lowercasing
  // can change it: 'İ' becomes two units.
  const text = lowerCaseInPlace(label)
  const hits = new Set<number>()
  for (const word of normalizePaletteText(query).split(' ').filter(Boolean)) {
    // The word needs no escaping: normalizing leaves only letters, marks, numbers and slashes.
    const places = [...text.matchAll(new RegExp(word, 'g'))].map(({ index }) => index)
    // The start of a word is preferred: 'port' in 'Export port' marks the second one. Without any
    // place, as when a term matched, nothing is marked.
    const start = places.find((at) => at === 0 || /[^\p{L}\p{M}\p{N}]/u.test(text[at - 1]!)) ?? places[0]
    for (let at = 0; start !== undefined && at < word.length; at++) hits.add(start + at)
  }
  const parts: TextPart[] = []
  // Neighbours of the same kind are joined: 'exp' splits 'Export' into 'Exp', a hit, and 'ort'.
  for (let at = 0; at < label.length; at++) {
    const last = parts.at(-1)
    const hit = hits.has(at)
    if (last?.hit === hit) last.text += label[at]
    else parts.push({ text: label[at]!, hit })
  }
  return parts
}
