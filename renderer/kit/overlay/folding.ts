/** Texts as one compares them while typing: without capitals and accents, in the way of the person's language. */
import { navigatorLocale } from './locale.ts'

export interface TextFolder {
  readonly locale: string
  /** As long as the text itself, so that a place found in one is a place in the other. */
  fold(text: string): string
}

export function createTextFolder(locale: string): TextFolder {
  const ownCapitals = /^(tr|az|lt)/.test(locale)
  const lower = (text: string) => (ownCapitals ? text.toLocaleLowerCase(locale) : text.toLowerCase())
  const collator = new Intl.Collator(locale, { usage: 'search', sensitivity: 'base' })
  const sameLetter = (a: string, b: string) => collator.compare(a, b) === 0
  const characters = new Map<string, string>()
  const texts = new Map<string, string>()
  let keptLength = 0

  function foldCharacter(character: string): string {
    const lowered = lower(character)
    if (character < '\u0080') return lowered.length === character.length ? lowered : character
    const plain = lower(character.normalize('NFD').replace(/\p{M}/gu, ''))
    if (plain.length === character.length && plain !== character.toLowerCase() && sameLetter(plain, character)) {
      return plain
    }
    if (character.length === 1 && /\p{Script=Latin}/u.test(character)) {
      const letter = [...'abcdefghijklmnopqrstuvwxyz'].find((each) => sameLetter(each, character))
      if (letter) return letter
    }
    return lowered.length === character.length ? lowered : character
  }

  function foldText(text: string): string {
    if (/^[\0-\x7f]*$/.test(text)) return lower(text)
    let folded = ''
    for (const character of text) {
      let known = characters.get(character)
      if (known === undefined) characters.set(character, (known = foldCharacter(character)))
      folded += known
    }
    return folded
  }

  return {
    locale,
    fold(text) {
      let folded = texts.get(text)
      if (folded !== undefined) return folded
      folded = foldText(text)
      if (texts.size > 50_000 || keptLength > 4_000_000) {
        texts.clear()
        keptLength = 0
      }
      keptLength += text.length
      texts.set(text, folded)
      return folded
    },
  }
}

let folder: TextFolder | null = null

export function foldText(text: string): string {
  if (!folder) {
    folder = createTextFolder(navigatorLocale() ?? 'en-US')
    addEventListener('languagechange', () => (folder = null), { once: true })
  }
  return folder.fold(text)
}

export const foldKey = (text: string) => foldText(text).trim()

// Finding --------------------------------------------------------------------------------------------------------------

export interface TextRange {
  start: number
  end: number
}

export type MatchMode = 'contains' | 'startsWith' | 'fuzzy'

const WORD_SEPARATORS = new Set(' -_/.:,()[]@#')

export const isWordStart = (text: string, at: number) => at === 0 || WORD_SEPARATORS.has(text[at - 1]!)

/** Where a query is found in a text, to be marked. */
export function matchRanges(text: string, query: string, mode: MatchMode = 'contains'): TextRange[] {
  const wanted = foldKey(query)
  if (!wanted) return []
  const folded = foldText(text)
  const found = (start: number) => [{ start, end: start + wanted.length }]
  if (mode === 'startsWith') {
    const start = folded.search(/[^\0-\x20]/)
    return start >= 0 && folded.startsWith(wanted, start) ? found(start) : []
  }
  const first = folded.indexOf(wanted)
  if (first >= 0) {
    if (mode !== 'fuzzy') return found(first)
    let at = first
    while (at >= 0 && !isWordStart(folded, at)) at = folded.indexOf(wanted, at + 1)
    return found(at < 0 ? first : at)
  }
  return mode === 'fuzzy' ? subsequence(folded, wanted) : []
}

function subsequence(text: string, query: string): TextRange[] {
  const ranges: TextRange[] = []
  let from = 0
  for (const character of query) {
    if (character === ' ') continue
    const start = text.indexOf(character, from)
    if (start < 0) return []
    from = start + character.length
    const last = ranges.at(-1)
    if (last?.end === start) last.end = from
    else ranges.push({ start, end: from })
  }
  return ranges
}

export function highlightSegments(text: string, ranges: readonly TextRange[]): { text: string; match: boolean }[] {
  const segments: { text: string; match: boolean }[] = []
  let at = 0
  for (const { start, end } of ranges) {
    segments.push({ text: text.slice(at, start), match: false }, { text: text.slice(start, end), match: true })
    at = end
  }
  segments.push({ text: text.slice(at), match: false })
  return segments.length === 1 ? segments : segments.filter((segment) => segment.text)
}
