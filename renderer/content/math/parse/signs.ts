import { word } from './assemble.ts'
import { leaf, type MathNode } from './nodes.ts'
import {
  delimiters,
  escapedSigns,
  functionNames,
  integrals,
  lowerGreek,
  operators,
  slantedLetters,
  upperGreek,
  uprightLetters,
} from './tables.ts'

/** The browser would draw these as high as the whole line. Only behind `\left` and its like they are. */
const wouldGrow = /^[|‖/\\∣∥⟨⟩⌊⌋⌈⌉↑↓{}]$/

export function sign(text: string): MathNode {
  if (text === '-') return leaf('mo', '−')
  if (text === ',') return leaf('mo', text, { separator: 'true' })
  if (/^[()[\]]$/.test(text)) return leaf('mo', text, { fence: 'true', stretchy: 'false' })
  // One can't tell whether it opens or closes.
  if (/^[|‖]$/.test(text)) return leaf('mo', text, { stretchy: 'false', lspace: '0', rspace: '0' })
  return leaf('mo', text, wouldGrow.test(text) ? { stretchy: 'false' } : undefined)
}

/** A command that stands for one sign or word. Others are shown as they are written. */
export function commandSign(name: string): MathNode {
  const letter = lowerGreek.get(name) ?? slantedLetters.get(name)
  if (letter) return leaf('mi', letter)
  const upright =
    upperGreek.get(name) ?? uprightLetters.get(name) ?? (functionNames.has(name) ? name.replace('bmod', 'mod') : '')
  if (upright) return word(upright)
  const other = escapedSigns.get(name) ?? operators.get(name) ?? integrals.get(name) ?? delimiters.get(name)
  return other ? sign(other) : leaf('mtext', `\\${name}`)
}
