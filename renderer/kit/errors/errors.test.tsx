/*
 * Checks the short texts that describe a render failure, and then the boundary itself in a real
 * browser. `Region` throws for as long as `broken` is true, so a test decides when the region is
 * mended. Before each test the flag, the recorded console calls and the React root are set up
 * anew; afterwards the page is emptied, because `alert` searches the whole document.
 */
import '#core/look/index.css'
import type { ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { page } from 'vitest/browser'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { RenderErrorBoundary } from './RenderErrorBoundary.tsx'
import { componentTrail, describeRenderError } from './renderErrorTexts.ts'

// Whitespace, line breaks included, shrinks to one space. The last row shows the cut at 300
// characters: `Error: ` takes 7, so 293 of the 1000 remain.
it.each([
  [new TypeError('x is not\n  a function'), 'TypeError: x is not a function'],
  ['the words of a person', 'string'],
  [{ secret: 1 }, 'object'],
  [new Error('y'.repeat(1000)), `Error: ${'y'.repeat(293)}`],
])('describes what was thrown in one short line: %#', (thrown, line) => {
  expect(describeRenderError(thrown)).toBe(line)
})

it('names at most six components around the failure', () => {
  // Eight frames go in and `H` and `I` fall away. The names also cover dots, `$`, `_` and digits,
  // which belong to a component's name.
  const stack = ['A', 'B.C', '$d', 'e_1', 'F', 'G', 'H', 'I'].map((name) => `\n    at ${name} (file.js:1)`).join('')
  expect(componentTrail(`${stack}\nnonsense at J`)).toBe(' · in A < B.C < $d < e_1 < F < G')
  expect(componentTrail('\n in Old')).toBe(' · in Old')
  expect(componentTrail(undefined)).toBe('')
})

/**
 * Lives outside React, so changing it causes no render: the region notices only when it is next
 * drawn.
 */
let broken: boolean

function Region() {
  if (broken) throw new TypeError('no\nlist')
  return <p>All is well</p>
}

describe('a region that fails', () => {
  let root: Root
  let host: HTMLElement
  const log = vi.spyOn(console, 'error')
  // Others may write to the console as well; the prefix picks out what the boundary wrote.
  const lines = () => log.mock.calls.map(([line]) => String(line)).filter((line) => line.startsWith('[ridavuz]'))
  const show = (node: ReactNode) => flushSync(() => root.render(node))
  const alert = () => document.querySelector<HTMLElement>('[role="alert"]')

  beforeEach(() => {
    broken = true
    // The reset clears the calls of the test before, but drops the silent replacement too, so that
    // is put back each time.
    log.mockReset().mockImplementation(() => {})
    // By default React reports a caught error to the console itself. The empty handler keeps that
    // report out.
    root = createRoot((host = document.body.appendChild(document.createElement('div'))), { onCaughtError() {} })
  })
  afterEach(() => {
    root.unmount()
    document.body.replaceChildren()
  })

  it('leaves the rest alone, says so once, and is drawn anew on request', async () => {
    show(
      <>
        <p>Beside it</p>
        <RenderErrorBoundary name="sidebar" compact claim="side">
          <Region />
        </RenderErrorBoundary>
      </>,
    )
    expect(host.textContent).toContain('Beside it')
    expect(lines()).toEqual([expect.stringMatching(/^\[ridavuz\] sidebar failed to render: TypeError: no list · in /)])
    await expect.element(page.getByRole('heading', { level: 2 })).toHaveTextContent('This page ran into a problem')
    expect([alert()!.dataset['renderName'], alert()!.hasAttribute('data-vuzez-side')]).toEqual(['sidebar', true])
    // A compact card does not take the focus, so somebody working elsewhere in the window is not
    // interrupted.
    expect(document.activeElement).toBe(document.body)

    await page.getByRole('button', { name: 'Try again' }).click()
    // `broken` is still true at the first retry: the region throws again, which adds a second line
    // and brings the card back.
    expect([lines().length, alert() !== null]).toEqual([2, true])
    broken = false
    await page.getByRole('button', { name: 'Try again' }).click()
    expect([host.textContent, alert()]).toEqual(['Beside itAll is well', null])
  })

  it('as a whole screen takes the focus, and recovers when it is to show something else', () => {
    const at = (place: string) => (
      <RenderErrorBoundary resetKey={place}>
        <Region />
      </RenderErrorBoundary>
    )
    show(at('a'))
    expect(document.activeElement?.textContent).toBe('Try again')
    broken = false
    show(at('a'))
    // The region could be drawn by now, but the key is still `a`, and a failed boundary does not
    // try its children. Only the change to `b` clears the failure.
    expect(alert()).not.toBeNull()
    show(at('b'))
    expect(host.textContent).toBe('All is well')
  })

  it('shows what the page gives for this case, also nothing', () => {
    const withFallback = (fallback: ReactNode) => (
      <RenderErrorBoundary fallback={fallback}>
        <Region />
      </RenderErrorBoundary>
    )
    // The boundary asks whether the `fallback` prop is present, not what it holds. Null therefore
    // shows nothing instead of the standard card.
    show(withFallback(null))
    expect(host.textContent).toBe('')
    show(withFallback('Elsewhere'))
    expect(host.textContent).toBe('Elsewhere')
  })
})
