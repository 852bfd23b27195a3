/*
 * Walks the shortcut sheet through one continuous session in a browser: open, search, clear,
 * close. The overrides and the preference are written before the bench is shown, and each step
 * starts from the state that the last one left. Most expectations read the page through `rows`,
 * which turns each entry into one line of text.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { showBench } from '#renderer/shell/actions/testing/bench.tsx'
import { setShortcutOverrides } from '#renderer/shell/actions/shortcuts/overrides.ts'

const one = (selector: string) => document.querySelector<HTMLElement>(selector)
/** "New session: Ctrl+N C" */
const rows = () =>
  [...document.querySelectorAll('[data-shortcuts] dl > div')].map((row) => {
    const caps = [...row.querySelectorAll('kbd')].map(({ textContent }) => textContent)
    return `${row.querySelector('dt')?.textContent}: ${caps.join(' ')}`
  })

test('the question mark opens and closes it; it lists the keys that work now, and finds them by name or key', async () => {
  setShortcutOverrides({ 'conversation.pin': ['Mod+1', 'Alt+P', 'F9'] })
  // With this preference plain Enter makes a new line, which the '↩' row below checks.
  writePref('send-key', 'mod-enter')
  await showBench()
  one('[data-row-id]')!.focus()
  await userEvent.keyboard('?')
  await expect.poll(rows).toContain('New session: Ctrl+N C')
  expect(rows()).toContain('Pin session: Ctrl+1 Alt+P F9')
  expect(rows()).toContain('New line: ↩')
  expect(rows().filter((row) => row.includes('1..9'))).toHaveLength(1)
  expect(rows().join()).not.toMatch(/terminal/i)

  const field = page.getByRole('searchbox', { name: 'Search' })
  await field.fill('g h')
  expect(rows()).toEqual(['Open home: G H'])
  await field.fill('message box')
  expect(rows().length).toBeGreaterThan(5)
  await field.fill('nothing like it')
  expect(one('[data-shortcuts-empty]')).not.toBeNull()
  // Escape in a filled search field brings the whole list back; the sheet stays open.
  await userEvent.keyboard('{Escape}')
  await expect.poll(rows).toContain('New session: Ctrl+N C')
  // The focus leaves the search field first, since a question mark typed there would be text.
  one('[role="dialog"]')!.focus()
  await userEvent.keyboard('?')
  await expect.poll(() => one('[data-shortcuts]')).toBeNull()
})
