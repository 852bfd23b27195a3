/** What a reader sees as one character may be many units: a flag, a family, a letter with its accents. */

let segmenter: Intl.Segmenter | undefined

function graphemes(text: string) {
  // Not before it is needed: it loads a megabyte of tables, and many windows never stream a word.
  segmenter ??= new Intl.Segmenter(undefined, { granularity: 'grapheme' })
  return segmenter.segment(text)
}

/** So far around a place is looked at; the text may be long. */
const reach = 64

const isSecondHalf = (unit: number) => unit >= 0xdc00 && unit <= 0xdfff

export function graphemeBoundaryAtOrAfter(text: string, index: number): number {
  if (index <= 0) return 0
  if (index >= text.length) return text.length
  const near = Math.max(0, index - reach)
  let end = near > 0 && isSecondHalf(text.charCodeAt(near)) ? near - 1 : near
  for (const { segment } of graphemes(text.slice(end, index + reach))) {
    end += segment.length
    if (end >= index) return end
  }
  return text.length
}

/** How far one gets from `from` in whole graphemes, with at most `budget` units. */
export function advanceGraphemes(text: string, from: number, budget: number): number {
  if (from + budget >= text.length) return text.length
  const crossing = graphemes(text.slice(from, from + budget + reach)).containing(budget)
  return from + (crossing?.index ?? 0)
}

export const graphemeCount = (text: string): number => [...graphemes(text)].length
