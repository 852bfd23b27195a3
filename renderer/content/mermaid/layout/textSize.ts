/** How much room a text takes. No font is asked: the same source is drawn alike on every computer. */
import type { Shape } from '#renderer/content/mermaid/model.ts'

export const letterWidth = 7.4

/** Letters of these scripts are as wide as two others. */
const wideLetters =
  /[\u1100-\u115f\u2e80-\u303e\u3041-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff01-\uff60\uffe0-\uffe6]/g

export const textLength = (text: string): number => text.length + (text.match(wideLetters)?.length ?? 0)

export const longest = (texts: readonly string[]): number =>
  texts.reduce((most, text) => Math.max(most, textLength(text)), 0)

export const textWidth = (text: string): number => textLength(text) * letterWidth

/** The plate under the label of an edge. */
export const plateWidth = (label: string): number => Math.max(24, textLength(label) * 6.8 + 12)

const lineBreaks = /<br\s*\/?>|\n/i

export function wrapLabel(text: string, lineWidth = 24): string[] {
  const lines: string[] = []
  for (const piece of text.split(lineBreaks)) {
    let line = ''
    for (const word of piece.trim().split(/\s+/)) {
      if (line && textLength(line) + 1 + textLength(word) > lineWidth) {
        lines.push(line)
        line = word
      } else line += line ? ` ${word}` : word
    }
    if (line) lines.push(line)
  }
  return lines.length > 0 ? lines : ['']
}

/** For a text that has one line only. */
export const inOneLine = (text: string): string => text.split(lineBreaks).join(' ').trim()

interface Measures {
  least: [w: number, h: number]
  /** Around the text. */
  air: [w: number, h: number]
}

const plain: Measures = { least: [84, 40], air: [30, 20] }
const measures: Partial<Record<Shape, Measures>> = {
  diamond: { least: [96, 58], air: [56, 42] },
  cylinder: { least: [92, 54], air: [34, 34] },
  hexagon: { least: [96, 40], air: [50, 20] },
  subroutine: { least: [96, 40], air: [46, 20] },
}

export function measureNode(label: string, shape: Shape): { lines: string[]; w: number; h: number } {
  if (shape === 'start' || shape === 'end') return { lines: [], w: 24, h: 24 }
  const lines = wrapLabel(label, shape === 'diamond' ? 18 : undefined)
  const width = Math.max(3, longest(lines)) * letterWidth
  const height = lines.length * 17
  if (shape === 'circle') {
    const side = Math.max(58, Math.ceil(Math.max(width, height) + 28))
    return { lines, w: side, h: side }
  }
  const { least, air } = measures[shape] ?? plain
  return {
    lines,
    w: Math.max(least[0], Math.ceil(width + air[0])),
    h: Math.max(least[1], Math.ceil(height + air[1])),
  }
}
