/**
 * Words that go on where others broke off. A model that is asked to go on often begins again with the last word, the last
 * line, or all of the last sentence: what stands there already is left out.
 */
const longestRepeat = 400

/** How much of the beginning of `more` repeats the end of `before`. */
export function repeatedLength(before: string, more: string): number {
  const end = before.slice(-longestRepeat)
  for (let length = Math.min(end.length, more.length); length > 0; length--) {
    const repeat = more.slice(0, length)
    if (end.endsWith(repeat) && isRepeat(before.slice(0, before.length - length), repeat)) return length
  }
  return 0
}

/** Whole words. A single letter or sign is more often the next one than the last one again. */
const isRepeat = (before: string, repeat: string) =>
  (repeat.trim().length > 2 || /^\p{L}+$/u.test(repeat)) &&
  !/[\p{L}\p{N}]$/u.test(before) &&
  /[\p{L}\p{N}]/u.test(repeat)

export const join = (before: string, more: string) => before + more.slice(repeatedLength(before, more))
