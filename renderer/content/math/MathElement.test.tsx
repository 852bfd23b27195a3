/*
 * Draws formulas in a window and inspects the elements that come out, first from MathElement alone
 * and then from MarkdownView with formulas amid other text.
 */
import { expect, test } from 'vitest'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { MathElement } from './MathElement.tsx'
import { broken, formulas } from './testing/samples.ts'

test('formulas are MathML whatever they hold, and fetch nothing', () => {
  // Odd and even lengths spread the samples over both kinds of display.
  const { element } = showInWindow(
    [...formulas, ...broken].map((latex) => <MathElement key={latex} latex={latex} block={latex.length % 2 === 0} />),
  )
  // For seven samples parseTex is expected to give null, which is shown as code and has no math
  // element.
  expect(element.querySelectorAll('math').length).toBe(formulas.length + broken.length - 7)
  const inside = [...element.querySelectorAll('math *')]
  expect(new Set(inside.map((each) => each.namespaceURI))).toEqual(new Set(['http://www.w3.org/1998/Math/MathML']))
  expect(element.querySelector('[href], [src], [onerror], img, script, a')).toBeNull()
})

test('a reply shows its formulas in letters of their own, and a person’s dollar signs stay', async () => {
  const { show } = showInWindow(<MarkdownView text={'So $x^2$ and\n\n$$\\sum_{i=1}^n i$$'} />)
  await expect.poll(() => document.querySelectorAll('math').length).toBe(2)
  expect(document.fonts.check('1em "Noto Sans Math"', '∑')).toBe(true)
  expect([...document.querySelectorAll('math')].map((each) => each.getAttribute('display'))).toEqual([
    'inline',
    'block',
  ])

  // Only $e^x$ becomes a formula, whose text reads "ex"; the dollar signs of $(date) and $a
  // remain.
  show(<MarkdownView text="Is $e^x$ a=$(date) b=$a ?" mentions />)
  await expect.poll(() => document.querySelector('p')?.textContent).toBe('Is ex a=$(date) b=$a ?')
})
