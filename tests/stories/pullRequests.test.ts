/** What others propose, and working on it. */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { focusComes, keyboard } from '../helpers/hands.ts'
import { type MainWindow, placeOf, windowOf } from '../helpers/window.ts'
import { sitDownAtRepository, wayHomeOf } from './repository.ts'
import { openProject } from './steps.ts'

const heading = (page: Page) => page.getByRole('heading', { name: 'Pull requests', exact: true })
const titles = (page: Page) =>
  page.locator('[data-pull]').evaluateAll((rows) => rows.map((row) => row.querySelector('.cut')!.textContent))

/** By the command for it, from wherever one writes. */
async function goToPulls({ page }: MainWindow) {
  // With two windows open the keys should go to the one that was handed in.
  await page.bringToFront()
  await page.keyboard.press('Control+K')
  await page.getByRole('combobox').fill('Pull requests')
  // Enter takes what the list offers at that moment, so the wanted entry has to be there first.
  await page.getByRole('option', { name: 'Pull requests' }).first().waitFor()
  await page.keyboard.press('Enter')
  await focusComes(heading(page))
}

/** While it still reads, the button does nothing. */
async function refresh({ page, button }: MainWindow) {
  await page.getByRole('button', { name: 'Refresh', disabled: false }).waitFor()
  await keyboard.press(button('Refresh'))
}

/** Answers what the workflow says afterwards. */
async function setUpReviews({ page, button }: MainWindow, folder: string) {
  // Goes through the whole dialog and reads the results from disk. It waits until the dialog is
  // gone, so that the next keys don't end up in it.
  await keyboard.press(button('Set up reviews'))
  const dialog = page.getByRole('dialog', { name: 'Pull request reviews' })
  await dialog.getByRole('checkbox', { name: 'Add review guidelines' }).check()
  await dialog.getByRole('textbox', { name: 'Review guidelines' }).fill('Be kind.')
  await keyboard.press(dialog.locator('[data-review-setup-apply]'))
  await dialog.getByText('.ridavuz/REVIEW.md').first().waitFor()
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  // The guidelines were typed without a line break at the end; the file has one.
  expect(readFileSync(join(folder, '.ridavuz/REVIEW.md'), 'utf8')).toBe('Be kind.\n')
  return readFileSync(join(folder, '.github/workflows/ridavuz-review.yml'), 'utf8')
}

test('a proposal is worked on by keyboard, and nothing that it brought along runs', { timeout: 240_000 }, async () => {
  const { remote, place, git, application, window, treeOf } = await sitDownAtRepository()
  const marker = join(place.root, 'marker')
  // The proposal brings a hook that would leave a file outside the repository if it ever ran.
  const files = { 'hello.txt': 'Hello\n', '.githooks/pre-commit': `#!/bin/sh\ntouch '${marker}'\n` }
  remote.openPull({ title: 'Say hello', head: 'hello', files, checks: [{ name: 'build', conclusion: 'FAILURE' }] })
  remote.openPull({ title: 'Say goodbye', head: 'goodbye', files: { 'bye.txt': 'Bye\n' } })
  // A relative path is looked up in the tree where git works, and worktrees share this setting. So
  // in the tree of the proposal it points at the hook that the proposal brought.
  git(place.folder, 'config', 'core.hooksPath', '.githooks')
  const { page } = window

  await goToPulls(window)
  // What was there when the window opened is still fresh.
  await refresh(window)
  // The newest comes first: the one opened second stands on top.
  await expect.poll(() => titles(page)).toEqual(['Say goodbye', 'Say hello'])
  expect(await setUpReviews(window, place.folder)).toContain('uses: harbor/review@v')
  writeFileSync(join(place.folder, '.github/workflows/ridavuz-review.yml'), 'name: Mine\n')
  // With the guidelines gone, finding them again proves that the second round did its work, while
  // the workflow that somebody changed stays "name: Mine".
  rmSync(join(place.folder, '.ridavuz/REVIEW.md'))
  expect(await setUpReviews(window, place.folder)).toBe('name: Mine\n')
  await page.keyboard.press('j')
  // Two steps down reach the second row, "Say hello", which is #1 because it was opened first.
  await page.keyboard.press('j')
  await page.keyboard.press('f')
  await focusComes(window.composer)
  // After the title come one or more filled lines, then an empty one, then the word about the
  // failing check.
  await expect.poll(window.draft).toMatch(/^Work on PR #1: Say hello\n(.+\n)+\nCI checks are currently failing/)
  await page.keyboard.press('Enter')
  await window.answered()
  await expect.poll(() => window.sidebar.innerHTML()).toContain(' · #1 · ')

  writeFileSync(join(treeOf('hello'), 'hello.txt'), 'Good morning\n')
  const home = wayHomeOf(page, keyboard)
  await home.open()
  await home.take('Commit', 'Committed on hello', async () => {
    await keyboard.type(home.dialog.getByRole('textbox', { name: 'Commit message' }), 'Be polite')
    // A space is what ticks a checkbox by keyboard.
    await keyboard.type(page.getByRole('checkbox', { name: 'Stage all & commit' }), ' ')
  })
  // The commit has to exist for the next line to mean something: a commit is the moment at which a
  // pre-commit hook would run.
  expect(git(treeOf('hello'), 'log', '-1', '--format=%s')).toBe('Be polite')
  expect(existsSync(marker)).toBe(false)

  const there = windowOf(await application.openWindow(page))
  await placeOf(page, { left: 0, top: 30, width: 1300, height: 860 })
  await placeOf(there.page, { left: 130, top: 60, width: 1300, height: 860 })
  await openProject(keyboard, application, there)
  await goToPulls(there)
  // Both are there before the third is opened, so the count of three afterwards can come only from
  // reading anew.
  await expect.poll(() => titles(there.page)).toHaveLength(2)
  remote.openPull({ title: 'Say nothing', head: 'nothing', files: { 'nothing.txt': '' } })
  // Whatever changes among the conversations is a reason to read anew, and this may still be on its way.
  await expect.poll(() => refresh(there).then(() => titles(there.page))).toHaveLength(3)
  await there.page.keyboard.press('Escape')
  await heading(there.page).waitFor({ state: 'detached' })
})
