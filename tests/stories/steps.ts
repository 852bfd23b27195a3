/** What every story has in it. */
import type { Locator, Page } from 'playwright'
import { expect } from 'vitest'
import type { Application } from '../helpers/application.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { focusComes, type Hands, keyboard } from '../helpers/hands.ts'
import { until } from '../helpers/processes.ts'
import { type MainWindow, windowOf } from '../helpers/window.ts'

/** The application on a folder that has just been trusted. */
export async function sitDown(hands: Hands, place = placeForTest(), options?: Parameters<typeof startForTest>[1]) {
  const application = await startForTest(place, options)
  const window = windowOf(application.page)
  await hands.press(window.button('Trust this folder'))
  await window.button(/^Permissions: /).waitFor()
  return { application, window, place }
}

/** Types a message and sends it by its key. */
export async function say(hands: Hands, window: MainWindow, text: string, key = 'Enter') {
  await hands.type(window.composer, text)
  await window.page.keyboard.press(key)
  await expect.poll(window.draft).toBe('')
}

/** In a window that has no folder yet. */
export async function openProject(hands: Hands, application: Application, window: MainWindow) {
  await hands.press(window.sidebar.getByRole('button', { name: 'Choose folder' }))
  await hands.chooseFolder(await application.dialog('chooser'), 'project')
}

export async function goTo(hands: Hands, window: MainWindow, title: string) {
  await hands.press(window.session(title))
  await window.transcript.waitFor()
}

/** Shows the messages that one can go back to. Two keys within a moment do it, and a busy machine can miss that. */
export async function askWhereTo({ page }: MainWindow) {
  const list = page.getByRole('listbox', { name: 'Go back to a message' })
  await until('the messages show', async () => {
    for (const _ of [1, 2]) await page.keyboard.press('Escape')
    return list.waitFor({ timeout: 3_000 }).then(
      () => true,
      () => false,
    )
  })
}

/** By keyboard, the row with this name in the list that a key opens. */
export async function choose(page: Page, key: string, words: string, name = words) {
  await page.keyboard.press(key)
  // A form behind it may have some too.
  await focusComes(page.getByRole('combobox').last())
  await page.keyboard.type(words)
  const option = page.getByRole('option', { name }).first()
  await option.waitFor()
  while ((await option.getAttribute('data-highlighted')) === null) await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
}

/** By keyboard, an item of the menu that a button opens. */
export async function pick(button: Locator, name: string) {
  const page = button.page()
  await keyboard.press(button)
  const item = page.getByRole('menuitem', { name })
  await item.waitFor()
  while ((await item.getAttribute('data-highlighted')) === null) await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
}

/** For the next conversation, or the one that is open. `within`: on a page that has a field of its own. */
export async function chooseModel({ page }: MainWindow, words: string, within = '') {
  await page.locator(`${within} [data-model-chip]`).click()
  const field = page.getByPlaceholder('Find a model')
  await field.fill(words)
  await page.getByRole('option').first().waitFor()
  await field.press('Enter')
  await field.waitFor({ state: 'detached' })
}

/** How wide each image of the draft is, once the browser has read it. */
export const imageWidths = ({ page }: MainWindow) =>
  page
    .getByRole('list', { name: 'Images' })
    .locator('img')
    .evaluateAll((images: HTMLImageElement[]) => images.map(({ naturalWidth }) => naturalWidth))

export const lastRow = async (window: MainWindow) => (await window.rows()).at(-1) ?? ''

/** The Vuzez's profile, beside the page. */
export async function openAbout(page: Page) {
  await choose(page, 'Control+K', 'about vuzez', 'About Vuzez')
  await focusComes(page.getByRole('complementary', { name: 'About Vuzez' }))
}
