import { MathElement } from './MathElement.tsx'

/** With its letters: in others, the first formulas would move the text again. */
export async function loadMath(): Promise<typeof MathElement> {
  // Without them, the browser has letters of its own.
  await document.fonts.load('1em "Noto Sans Math"', '∑').catch(() => {})
  return MathElement
}
