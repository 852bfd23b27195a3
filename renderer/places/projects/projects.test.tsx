/*
 * Tests the projects page in a real browser, through the router that draws it, along with the
 * filter on its own. Projects are written to the kept preferences first, and the host's answers
 * are replaced test by test. The checks look both at what is kept and at what is drawn.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { readLocalProjects } from '#renderer/foundation/projects/localProjects.ts'
import '#renderer/places/frame/register.ts'
import { PlaceRouter } from '#renderer/places/frame/PlaceRouter.tsx'
import { closePlace, openPlace } from '#renderer/shell/stores/place.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { button, choose } from '#renderer/sidebar/testing/sidebar.tsx'
import { filterProjects } from './filterProjects.ts'

/**
 * What is kept for nobody signed in, whereas `shown` reads the names off the page.
 */
const names = () => readLocalProjects(null).map(({ name }) => name)
const shown = () =>
  [...document.querySelectorAll('[data-local-projects] > li > button:first-of-type')].map((one) => one.textContent)

/**
 * The projects must be kept and the place open before the router is drawn. `host` comes last in
 * the spread, so a test can replace the recent folders as well.
 */
function show(kept: object[], host = {}) {
  writePref('local-projects:local', JSON.stringify(kept))
  openPlace({ kind: 'projects' })
  return showInWindow(<PlaceRouter />, { host: { recentFolders: async () => ['/w/pier'], ...host } })
}

// Closes the place that the test before may have left open.
beforeEach(async () => {
  closePlace()
  await page.viewport(1200, 800)
})

it('finds projects by all words of a filter, whatever they stand in', () => {
  const all = [
    { name: 'Field tests', owner: 'Aya Tanaka' },
    { name: 'Harbor', folders: ['/w/docs', '/w/Site'] },
  ]
  const found = (filter: string) => filterProjects(all, filter).map(({ name }) => name)
  // "tanaka FIELD" meets an owner and a name, "site  docs " two folders of one project. "harbor
  // field" finds nothing, as its words stand in different projects, and a blank keeps both.
  expect(['tanaka FIELD', 'site  docs ', 'harbor field', ' '].map(found)).toEqual([
    ...[['Field tests'], ['Harbor'], [], ['Field tests', 'Harbor']],
  ])
})

it('makes the first project from a recent folder, and takes a removal back', async () => {
  await show([])
  await expect.element(button('pier')).toBeVisible()
  button('pier').element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.poll(shown).toEqual(['pier'])
  // The recent folder's button is gone by now; the focus must have moved to the new project's row.
  await expect.element(button('pier')).toHaveFocus()
  button('More for pier').element().focus()
  await userEvent.keyboard('{Enter}')
  await choose('Remove from list')
  await expect.poll(names).toEqual([])
  // The row went away with the focus in it, which must stay within the place and not fall back to
  // the body.
  expect(document.activeElement?.closest('[data-place]')).not.toBeNull()
  await userEvent.keyboard('{ControlOrMeta>}z{/ControlOrMeta}')
  await expect.poll(shown).toEqual(['pier'])
})

it('opens each folder of a project', async () => {
  // Opening `/w/gone` fails, any other folder succeeds.
  const openFolder = vi.fn(async (folder: string) => folder !== '/w/gone')
  await show([{ name: 'Pier', folders: ['/w/pier', '/w/gone'] }], { openFolder })
  await button('More for Pier').click()
  await choose('gone')
  await expect.element(page.getByText('That didn’t work')).toBeVisible()
  await button('Pier').click()
  // Only the folder that could be opened closes the place; after the failed one the page was still
  // there to click on.
  await expect.poll(() => document.querySelector('[data-place]')).toBeNull()
  expect(openFolder.mock.calls.flat()).toEqual(['/w/gone', '/w/pier'])
})

it('keeps the words of a new project until it is made', async () => {
  await show([], { pickFolder: async () => '/w/quay/' })
  await button('New project').click()
  await userEvent.fill(page.getByRole('textbox'), 'Autumn')
  await button('Create project').click()
  // A name alone is not enough: the dialog stays and asks for the folder.
  await expect.element(page.getByText('Choose a folder first.')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await button('New project').click()
  // The name has outlived the closed dialog.
  await expect.element(page.getByRole('textbox')).toHaveValue('Autumn')
  await button('Choose folder').click()
  await expect.element(page.getByText('/w/quay/')).toBeVisible()
  await button('Create project').click()
  await expect.poll(names).toEqual(['Autumn'])
  await button('New project').click()
  // Once the project is made, the next dialog starts empty.
  await expect.element(page.getByRole('textbox')).toHaveValue('')
  await userEvent.keyboard('{Escape}')
})

it('leaves a project its name when somebody chooses its folder again', async () => {
  // Handed out one by one: the first pick gives `/w/site`, the second `/w/quay`, which Harbor
  // already holds.
  const picked = ['/w/site', '/w/quay']
  await show([{ name: 'Harbor', folders: ['/w/pier', '/w/quay'] }], { pickFolder: async () => picked.shift()! })
  await button('New project').click()
  await button('Choose folder').click()
  await expect.element(page.getByRole('textbox')).toHaveValue('site')
  await button('Choose folder').click()
  await expect.element(page.getByRole('textbox')).toHaveValue('quay')
  await button('Create project').click()
  await expect.poll(() => document.querySelector('[role="dialog"]')).toBeNull()
  // The field said "quay", which is just the folder's own name, so Harbor is not renamed. No
  // second project appears either.
  expect(names()).toEqual(['Harbor'])
})
