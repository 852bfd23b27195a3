/*
 * Renders Mermaid diagrams in a browser page and checks what a reader meets: zooming, switching to
 * the source, copying, arrowheads and the list of words for screen readers. Widths are read from
 * the svg's attribute, so they show the zoom directly.
 */
import axe from 'axe-core'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { holdTimers } from '#renderer/kit/testing/timers.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { MermaidDiagram } from './MermaidDiagram.tsx'
import { drawn } from './testing/samples.ts'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const note = page.getByText('Showing diagram source')
const kind = () => document.querySelector('[data-mermaid-diagram]')?.getAttribute('data-mermaid-kind')

test('a drawing grows and shrinks in steps, and gives way to its source', async () => {
  const source = 'graph TD\nA-->B\n'
  const { show } = showInWindow(<MermaidDiagram code={source} />)
  const drawing = page.getByRole('img', { name: 'Mermaid flowchart diagram' })
  const width = () => drawing.element().getAttribute('width')
  expect([kind(), width()]).toEqual(['flowchart', '264'])

  await button('Zoom in').click()
  expect(width()).toBe('330')
  // Focus stays on the button after the click, so each Enter presses it again: 150, 175, then 200
  // percent, and 264 * 2 is 528.
  for (let step = 0; step < 3; step++) await userEvent.keyboard('{Enter}')
  expect(width()).toBe('528')
  await expect.element(button('Zoom in')).toBeDisabled()
  // The button must keep focus when it becomes disabled, or keyboard users would lose their place
  // at the limit.
  await expect.element(button('Zoom in')).toHaveFocus()

  await button('Source').click()
  expect(document.querySelector('pre')?.textContent).toBe('graph TD\nA-->B')
  expect([button('Zoom in').query(), note.query()]).toEqual([null, null])
  show(<MermaidDiagram code={'graph TD\nB'} />)
  await button('Diagram').click()
  // The zoom of 200% outlasts both the visit to the source and the change of code.
  expect(width()).toBe('528')
  await button('Reset zoom, 200%').click()
  await expect.element(button('Reset zoom, 100%')).toHaveTextContent('100%')
})

test('what can’t be drawn whole shows its source and can be copied', async () => {
  const source = 'graph TD\nA -->|yes B\n'
  const copied = vi.fn()
  // Reads the focused field at the moment of copying, as the text is only there for that long.
  document.addEventListener('copy', () => copied((document.activeElement as HTMLTextAreaElement).value), { once: true })
  showInWindow(<MermaidDiagram code={source} />)
  expect(kind()).toBe('fallback')
  await expect.element(note).toHaveRole('status')
  expect(button('Diagram').query()).toBeNull()
  holdTimers()
  await button('Copy').click()
  await expect.element(button('Copied')).toBeVisible()
  // The copy keeps the closing line break, which the source view leaves out.
  expect(copied).toHaveBeenCalledWith(source)
})

test('each drawing has arrowheads of its own', () => {
  const { element } = showInWindow(
    ['A-->B', 'C<-->D'].map((line) => <MermaidDiagram key={line} code={`graph TD\n${line}`} />),
  )
  const ids = [...element.querySelectorAll('marker')].map(({ id }) => id)
  // A set drops duplicates, so equal sizes mean that no id occurs twice.
  expect(new Set(ids).size).toBe(ids.length)
  for (const path of element.querySelectorAll('[marker-end]')) {
    // Cuts off "url(#" and the closing bracket, which leaves the bare id.
    const id = path.getAttribute('marker-end')!.slice(5, -1)
    expect(path.closest('svg')?.querySelector(`[id="${id}"]`)).not.toBeNull()
  }
})

test('who can’t see it hears what leads where', async () => {
  const { element, show } = showInWindow(<MermaidDiagram code={drawn['order']!} />)
  const lines = () =>
    page
      .getByRole('listitem')
      .all()
      .map((line) => line.element().textContent)
  expect(lines()).toContain('Review to Approved: approve')
  expect(lines()[0]).toBe('Start to Draft Only the author sees it')
  for (const name of ['upload', 'animals', 'shop', 'uploads']) {
    show(<MermaidDiagram code={drawn[name]!} />)
    // The sample's name is the message of the assertion, so a failure tells which diagram it was.
    expect(lines().length, name).toBeGreaterThan(1)
    const { violations } = await axe.run(element, { rules: { 'color-contrast': { enabled: false } } })
    expect(violations.map(({ id }) => id)).toEqual([])
  }
})
