/** Shorter ones would be found in every other word. */
const shortest = 4

/** What to look for so that none of these values shows, the longest first: each whole, and each of its lines. */
export const hiddenPieces = (values: readonly string[]): string[] =>
  [...new Set(values.flatMap((value) => [value, ...value.split(/\r?\n/)]))]
    .filter((piece) => piece.trim().length >= shortest)
    .sort((a, b) => b.length - a.length)
