/** Where two texts differ: what stands in the second in place of one stretch of the first. */
export function changeOf(before: string, after: string) {
  const most = Math.min(before.length, after.length)
  let start = 0
  while (start < most && before[start] === after[start]) start++
  let same = 0
  while (same < most - start && before.at(-1 - same) === after.at(-1 - same)) same++
  return { start, end: before.length - same, words: after.slice(start, after.length - same) }
}

/**
 * Puts together what was made of one text here and elsewhere, so that no word is lost, torn or said twice. `before` is
 * what both had in common. Where nothing was, or both have rewritten the same words, what is stored comes first.
 */
export function mergeTexts(text: string, saved: string, before: string): string {
  if (saved === before || saved === text) return text
  if (text === before) return saved
  const here = changeOf(before, text)
  const there = changeOf(before, saved)
  const [first, second] = there.end <= here.start ? [there, here] : [here, there]
  // What was put right beside words that are others now may have belonged to them.
  const isClear = [first, second].every(({ start, end, words }) => start === end || words === '')
  if (before && (first.end < second.start || (first.end === second.start && isClear))) {
    const stays = [before.slice(0, first.start), before.slice(first.end, second.start), before.slice(second.end)]
    return stays[0] + first.words + stays[1] + second.words + stays[2]
  }
  return text && saved ? `${saved}\n${text}` : text || saved
}
