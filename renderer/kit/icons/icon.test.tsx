/*
 * Renders one icon bare, one with size, name and class, and one that points onward, then compares
 * the attributes of the three drawings. The width of the line is 1.7 at 16 px, so at 12 px it has
 * to be 1.7 × 16 / 12 = 2.27.
 */
import { createRoot } from 'react-dom/client'
import { flushSync } from 'react-dom'
import { expect, it } from 'vitest'
import { ChevronRightIcon, CloseIcon } from './icons.ts'

it('draws the glyph in the size that is asked for, and speaks only when it has a name', () => {
  const host = document.body.appendChild(document.createElement('div'))
  const root = createRoot(host)
  flushSync(() =>
    root.render(
      <>
        <CloseIcon />
        <CloseIcon size={12} aria-label="Close" className="mine" />
        <ChevronRightIcon />
      </>,
    ),
  )
  const [plain, named, onward] = [...host.querySelectorAll('svg')]
  expect([plain!.childElementCount, plain!.ariaHidden, plain!.getAttribute('class')]).toEqual([2, 'true', 'icon'])
  expect([named!.ariaHidden, named!.role, named!.getAttribute('class')]).toEqual([null, 'img', 'icon mine'])
  // The line stays as thick as on an icon of 16 px.
  expect([named!.style.width, Number(named!.style.strokeWidth).toFixed(2)]).toEqual(['12px', '2.27'])
  // Only the glyph made with `onward` carries the mark.
  expect([plain, onward].map((svg) => svg!.hasAttribute('data-onward'))).toEqual([false, true])
  root.unmount()
  host.remove()
})
