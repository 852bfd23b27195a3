import { linesOutsideCode } from '#renderer/content/markdown/lines.ts'

export type MathOpener = '$$' | '\\['

/** A code span, or what is left of the line when it doesn't close; an escaped character; two dollar signs. */
const marks = /(`+)(?:.*?\1|.*)|\\.|\$\$/g

/** The display math that a text leaves open. */
export function openMathRegion(text: string): MathOpener | null {
  if (!text.includes('$$') && !text.includes('\\[')) return null
  let open: MathOpener | null = null
  for (const line of linesOutsideCode(text)) {
    for (const [mark] of line.matchAll(marks)) {
      if (open === null && (mark === '$$' || mark === '\\[')) open = mark
      else if (open !== null && mark === (open === '$$' ? '$$' : '\\]')) open = null
    }
  }
  return open
}
