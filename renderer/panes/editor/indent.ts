/** How a text is indented, told by its first lines. */
import type { Spot } from './openFile.ts'

const linesLookedAt = 400

export function indentOf(text: string): Spot['indent'] {
  let tabs = 0
  const steps = new Map<number, number>()
  let before = 0
  for (const line of text.split('\n', linesLookedAt)) {
    const blank = /^[ \t]*/.exec(line)![0]
    // Empty lines tell nothing, nor do the stars of a comment.
    if (line.trim() === '' || line[blank.length] === '*') continue
    if (blank.startsWith('\t')) tabs++
    const width = blank.startsWith('\t') ? 0 : blank.length
    const step = Math.abs(width - before)
    if (step > 1 && step <= 8) steps.set(step, (steps.get(step) ?? 0) + 1)
    before = width
  }
  const spaces = [...steps.values()].reduce((sum, count) => sum + count, 0)
  if (tabs > spaces) return { kind: 'tabs', size: 4 }
  const [size] = [...steps].sort((a, b) => b[1] - a[1] || a[0] - b[0])[0] ?? [2]
  return { kind: 'spaces', size }
}
