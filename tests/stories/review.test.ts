/** Reading what the agent has done, before anything else happens to it. */
import { execFileSync } from 'node:child_process'
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { placeForTest } from '../helpers/forTest.ts'
import { focusComes, keyboard } from '../helpers/hands.ts'
import { type MainWindow, placeOf, windowOf } from '../helpers/window.ts'
import { goTo, openProject, say, sitDown } from './steps.ts'

const review = (page: Page) => page.getByRole('region', { name: 'Review' })

async function openReview({ page }: MainWindow) {
  await page.bringToFront()
  await page.keyboard.press('Control+Shift+G')
  // The list fills after the panel opens, so a first entry is the sign that files can be picked.
  await review(page).getByRole('listitem').first().waitFor()
}

const lines = (page: Page, path: string) => page.getByRole('textbox', { name: `Changes in ${path}` })
const seen = (page: Page, path: string) => page.getByRole('checkbox', { name: `Viewed: ${path}` })

test('by keyboard one goes through what the agent has written, and all windows know what was seen', async () => {
  const place = placeForTest()
  execFileSync('git', ['init', '--quiet'], { cwd: place.folder, env: { ...process.env, ...place.environment } })
  const { application, window: here } = await sitDown(keyboard, place)
  for (const words of ['write notes.md: A first thought', 'write plan.md: The second one']) {
    await say(keyboard, here, words)
    // Writing a file waits for permission. Each turn is then seen to its end before the next words
    // are sent, so both files exist when the review opens.
    await keyboard.allow(here)
    await here.idle()
  }

  await openReview(here)
  /** In the list. What git can do with it has the name too. */
  const file = (name: string) => review(here.page).getByRole('button', { name }).first()
  await keyboard.press(file('notes.md'))
  // The bracket goes on to the next file: from notes.md to plan.md, with the focus.
  await here.page.keyboard.press(']')
  await focusComes(file('plan.md'))
  await expect.poll(() => lines(here.page, 'plan.md').innerText()).toContain('The second one')
  await keyboard.press(seen(here.page, 'plan.md'))
  await expect.poll(() => seen(here.page, 'plan.md').isChecked()).toBe(true)

  const there = windowOf(await application.openWindow(here.page))
  await placeOf(here.page, { left: 0, top: 30, width: 1300, height: 860 })
  await placeOf(there.page, { left: 130, top: 60, width: 1300, height: 860 })
  await openProject(keyboard, application, there)
  // The review belongs to a conversation, so the second window has to go to the same one, found by
  // its first words.
  await goTo(keyboard, there, 'write notes.md')
  await openReview(there)
  await expect.poll(() => seen(there.page, 'plan.md').isChecked()).toBe(true)
  // notes.md was opened in the first window but not ticked: having looked at a file doesn't mark
  // it as viewed.
  expect(await seen(there.page, 'notes.md').isChecked()).toBe(false)
  await keyboard.press(seen(there.page, 'plan.md'))
  // Now the other way round: unticked in the second window, it has to change in the first without
  // a reload.
  await expect.poll(() => seen(here.page, 'plan.md').isChecked()).toBe(false)
})
