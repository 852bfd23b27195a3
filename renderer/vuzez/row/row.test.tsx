/*
 * Checks the Vuzez's row by what a person sees, presses and focuses. Each test draws it through
 * show, which supplies defaults and two spies, and can draw it again with other props while it
 * stays mounted. That second drawing matters for the focus: the button has to remain the same
 * element as the row changes between opening a list and leading somewhere directly.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { VuzezRow, type VuzezRowProps } from './VuzezRow.tsx'

const needs = [
  { id: 'a', label: 'Audit the token store', detail: 'Approve a command' },
  { id: 'b', label: 'Port the settings', detail: 'Answer a question' },
]

/**
 * Each drawing starts from the defaults and not from the props before it, so again({ target:
 * 'home' }) also takes away needs, mark and caption. The row is found by its name, which stays the
 * same through all of this.
 */
function show(props: Partial<VuzezRowProps>) {
  const [onOpen, onChoose] = [vi.fn(), vi.fn()]
  const draw = (more: Partial<VuzezRowProps>) => (
    <div style={{ width: 268 }}>
      <VuzezRow {...{ name: 'Otto', caption: 'Idle', mark: null, target: 'home', onOpen, onChoose }} {...more} />
    </div>
  )
  const shown = showInWindow(draw(props))
  const row = page.getByRole('button', { name: /^Otto,/ })
  return { onOpen, onChoose, row, again: (more: Partial<VuzezRowProps>) => shown.show(draw(more)) }
}

const focused = () => document.activeElement?.textContent

// The caption is in the row for lantern and danger, or when there is no mark but something unread.
// So ready with 1200 unread shows just the number, while no mark with 2 unread shows "Idle" and
// the number. The label for screen readers has the caption in each case.
test.each([
  ['Needs you · Audit', 'lantern', 0, 'OttoNeeds you· Audit'],
  ['Ready · Explain', 'ready', 1200, 'Otto1,200'],
  ['Running · Port', 'live', 0, 'Otto'],
  ['Idle', null, 2, 'OttoIdle2'],
  ['Idle', null, 0, 'Otto'],
] as const)('"%s" with the mark %s and %i unread is shown as far as it matters', (caption, mark, unread, text) => {
  const { row } = show({ caption, mark, unread })
  expect(row.element().textContent).toBe(text)
  expect(row.element().getAttribute('aria-label')).toBe(`Otto, ${caption}`)
})

test('where several wait, a press lists them, and leads on to the one that is chosen', async () => {
  const { row, onOpen, onChoose, again } = show({ target: 'list', mark: 'lantern', caption: 'Needs you', needs })
  ;(row.element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  await expect.poll(focused).toContain('Audit the token store')
  // Leaving the list without a choice brings the focus back to the row.
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => document.activeElement).toBe(row.element())
  await row.click()
  await page.getByRole('menuitem', { name: /Port the settings/ }).click()
  // The press that opens the list must not count as onOpen; only the choice is reported, with its
  // id.
  expect([onChoose.mock.calls, onOpen.mock.calls]).toEqual([[['b']], []])

  await row.click()
  await expect.element(page.getByRole('menu')).toBeVisible()
  // The list closes when the row no longer leads to it, and the next press goes to onOpen.
  again({ target: 'home' })
  await expect.poll(() => document.querySelector('[role="menu"]')).toBeNull()
  await row.click()
  expect(onOpen).toHaveBeenCalledOnce()
})

test('whoever is on the row by keys stays there, however many begin and cease to wait', async () => {
  const list = { target: 'list', needs } as const
  const { row, onOpen, again } = show({ target: 'job', needs: needs.slice(0, 1) })
  const element = row.element() as HTMLElement
  element.focus()
  // Going from one who waits to several must not replace the button, or the focus would be lost.
  again(list)
  expect(document.activeElement).toBe(element)
  await userEvent.keyboard('{Enter}')
  await expect.poll(focused).toContain('Audit the token store')
  // With the list open the focus is inside it, so its closing from outside has to give the focus
  // back to the row.
  again({ target: 'job', needs: needs.slice(0, 1) })
  await expect.poll(() => document.activeElement).toBe(element)
  // Several wait again, but the list stays shut until somebody presses: its earlier opening must
  // not be remembered.
  again(list)
  expect(document.querySelector('[role="menu"]:not([hidden])')).toBeNull()
  again({ target: 'home' })
  await userEvent.keyboard('{Enter}')
  expect(onOpen).toHaveBeenCalledOnce()
})

test('one that waits is opened at once; the second mouse button has its menu', async () => {
  const { row, onOpen } = show({ target: 'job', needs: needs.slice(0, 1), menu: <MenuItem label="Full view" /> })
  // A press leads straight to the job here, so the button must not announce a menu.
  expect(row.element().hasAttribute('aria-haspopup')).toBe(false)
  await row.click()
  expect(onOpen).toHaveBeenCalledOnce()
  await row.click({ button: 'right' })
  await expect.element(page.getByRole('menuitem', { name: 'Full view' })).toBeVisible()
})
