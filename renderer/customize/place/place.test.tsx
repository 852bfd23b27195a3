/*
 * Runs the place, its rail and its detail sheet in a real browser page against the shell's overlay
 * store. The slots are filled anew before each test, with a page check that reads a shared list of
 * missing pages. The tests then follow what opening a page does to the address, the focus and the
 * rail, and in which order Escape closes things. Two small components stand in for the window and
 * for a list with a sheet.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { fill, hasCustomizePage } from '#renderer/foundation/slots.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { goToTargets } from '#renderer/shell/keyboard/goTo.ts'
import { CustomizeSlot } from '#renderer/shell/slots.ts'
import { closeCustomize, openCustomize, useCustomizeOverlay } from '#renderer/shell/stores/customize.ts'
import { pendingReveal } from '#renderer/shell/stores/reveal.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { Customize } from './Customize.tsx'
import { CustomizeRail } from './CustomizeRail.tsx'
import { DetailSheet } from './DetailSheet.tsx'
import { customizePageHere, groupsHere } from './groups.ts'
import '#renderer/shell/register.ts'

/**
 * Ids of the pages that this window is said not to have.
 */
let missing: string[] = []

beforeEach(() => {
  missing = ['ossels', 'profiles']
  // Reads the variable at each call, so a test may assign another list after this and still be
  // heard.
  fill(hasCustomizePage, (id) => !missing.includes(id))
  fill(CustomizeSlot, Customize)
  // The overlay store outlives a single test, so a place left open by one would be open in the
  // next.
  closeCustomize()
})

/**
 * Draws nothing while the overlay is closed, which is how the tests below can see that the place
 * is gone.
 */
const Window = () =>
  useCustomizeOverlay(({ open }) => open) && (
    <>
      <CustomizeRail />
      <Customize />
    </>
  )

const button = (name: string) => page.getByRole('button', { name, exact: true })

test('what isn’t there has no button, no key, and another page in its place', () => {
  missing = ['ossels', 'profiles', 'plugins', 'models']
  // Models and agents lose all their pages and fall away. Plugins loses only its first and keeps
  // the other three.
  expect(groupsHere().map(({ id, pages }) => [id, ...pages])).toEqual([['plugins', 'connectors', 'skills', 'hooks']])
  // The missing plugins page gives way to the first one left in its own group. Skills is there and
  // stays itself. The whole group of profiles is gone, so it gets the first page of the first
  // group left, connectors too.
  expect(['plugins', 'skills', 'profiles'].map((id) => customizePageHere(id as 'plugins'))).toEqual([
    'connectors',
    'skills',
    'connectors',
  ])
  expect(goToTargets().map(({ key }) => key)).toEqual(['H', 'C'])
})

test('the address and the focus follow the page, and the rail keeps the one that is open', async () => {
  showInWindow(<Window />)
  openCustomize('profiles')
  // Profiles is missing along with ossels, so its group is empty and the first page of the first
  // group is opened instead: models.
  await expect.element(page.getByRole('heading', { name: 'Models', level: 1 })).toHaveFocus()
  expect(location.hash).toBe('#/customize/models')

  const plugins = page.getByRole('navigation').getByRole('button', { name: 'Plugins' })
  await plugins.click()
  await page.getByRole('tab', { name: 'Hooks' }).click()
  await expect.element(page.getByRole('heading', { name: 'Hooks', level: 1 })).toBeVisible()
  // Pressed a second time, the group must stay on the tab that is open and not go back to its
  // first page.
  await plugins.click()
  expect(location.hash).toBe('#/customize/hooks')
})

test('a session that waits for the person shows here too, and one press leads there', async () => {
  const world = createWorld()
  world.thread('a', { title: 'Fix the login' })
  showInWindow(<Window />, { world })
  await world.settle()
  openCustomize('models')
  const waiting = page.getByRole('navigation').getByRole('button', { name: '1 needs you' })
  // Checked before the events are sent, so the button found later is known to come from them.
  expect(waiting.elements()).toEqual([])
  world.tell('a', 'turn.started', {})
  world.tell('a', 'approval.required', { approval_id: 'x', tool_name: 'exec_shell', input: { command: 'ls' } })
  await waiting.click()
  await expect.element(page.getByRole('main')).not.toBeInTheDocument()
  // The press closes the place and leaves the approval marked for revealing in its own thread.
  expect(pendingReveal('a')?.approvalId).toBe('x')
})

test('Escape empties the search first, and closes the place then', async () => {
  showInWindow(<Window />)
  openCustomize('hooks')
  const search = page.getByRole('searchbox')
  await userEvent.fill(search, 'x')
  await userEvent.keyboard('{Escape}')
  await expect.element(search).toHaveValue('')
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('main')).not.toBeInTheDocument()
})

/**
 * The sheet is open exactly while the overlay is at skills. Closing it moves the overlay to hooks,
 * so a closed sheet can be told from a closed place.
 */
function List() {
  const isOpen = useCustomizeOverlay(({ page }) => page === 'skills')
  return (
    <>
      <button type="button" onClick={() => openCustomize('skills')}>
        Row
      </button>
      {isOpen && (
        <DetailSheet label="Row" back="All" onClose={() => openCustomize('hooks')}>
          What it is
        </DetailSheet>
      )}
    </>
  )
}

// The same steps must hold in a wide and in a narrow window.
test.each([1440, 720])('at %s px a sheet closes by Escape and gives the focus back to its row', async (width) => {
  await page.viewport(width, 800)
  openCustomize('hooks')
  showInWindow(<List />)
  await button('Row').click()
  await expect.element(page.getByText('What it is')).toBeVisible()
  // Waits until the focus is inside the sheet, so that Escape is pressed from there.
  await expect.poll(() => document.activeElement?.closest('[data-customize-detail]')).not.toBeNull()
  await userEvent.keyboard('{Escape}')
  await expect.element(button('Row')).toHaveFocus()
  expect(page.getByText('What it is').elements()).toEqual([])
})

test('Escape closes the sheet before the place, also from the list beside it', async () => {
  await page.viewport(1440, 800)
  openCustomize('hooks')
  showInWindow(<List />)
  await button('Row').click()
  await expect.poll(() => document.activeElement?.closest('[data-customize-detail]')).not.toBeNull()
  // Takes the focus out of the sheet again, so this Escape comes from the row outside it.
  button('Row').element().focus()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByText('What it is')).not.toBeInTheDocument()
})
