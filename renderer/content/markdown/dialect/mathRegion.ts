import { linesOutsideCode } from '#renderer/content/markdown/lines.ts'
import { beginsLine, isProse } from './mathSpans.ts'

export type MathOpener = '$$' | '\\['

export interface OpenMath {
  opener: MathOpener
  /** What has come of it. */
  tex: string
  /** Nothing but the marks of quotes and list items stands before it. */
  isFirst: boolean
}

/** A code span, or what is left of the line when it doesn't close; an escaped character; dollar signs. */
const marks = /(`+)(?:.*?\1|.*)|\\.|\$+/g
const closers = { $$: '$$', '\\[': '\\]' }

/** The display math that a text leaves open. */
export function findOpenMath(text: string): OpenMath | null {
  if (!text.includes('$$') && !text.includes('\\[')) return null
  let open: OpenMath | null = null
  for (const line of linesOutsideCode(text)) {
    let from = 0
    for (const { 0: mark, index } of line.matchAll(marks)) {
      if (open) {
        if (mark !== closers[open.opener]) continue
        const wasMath = mark === '\\]' || !isProse(open.tex + line.slice(from, index), open.isFirst)
        open = null
        if (wasMath) continue
      }
      if (mark !== '$$' && mark !== '\\[') continue
      open = { opener: mark, tex: '', isFirst: beginsLine(line, 0, index) }
      from = index + mark.length
    }
    if (open) open.tex += `${line.slice(from)}\n`
  }
  return open && !(open.opener === '$$' && isProse(open.tex, open.isFirst)) ? open : null
}

export const openMathRegion = (text: string): MathOpener | null => findOpenMath(text)?.opener ?? null
