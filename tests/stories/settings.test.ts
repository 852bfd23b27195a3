/*
 * Walks through the settings by keyboard, gathers each row that shows under its id, and then
 * searches for every one of them by its label. After that it changes two answers and looks for
 * both in a second window and again after a restart. The helpers lean on the search field: it has
 * the focus once the settings are open, and its disappearance tells that they are closed. The
 * second start uses the same place as the first, which is what lets the changed answers come back.
 */
import type { Locator, Page } from 'playwright'
import { expect, test } from 'vitest'
import { startForTest } from '../helpers/forTest.ts'
import { focusComes, keyboard } from '../helpers/hands.ts'
import { windowOf } from '../helpers/window.ts'
import { openProject, sitDown } from './steps.ts'

const FIELD = { name: 'Find a setting' }

async function openSettings(page: Page) {
  // Two windows are open later on, and the shortcut is meant for this one.
  await page.bringToFront()
  await page.keyboard.press('Control+,')
  await focusComes(page.getByRole('textbox', FIELD))
}

/** First the search, then the settings. */
async function closeSettings(page: Page) {
  for (const _ of [1, 2]) await page.keyboard.press('Escape')
  await page.getByRole('textbox', FIELD).waitFor({ state: 'detached' })
}

async function find(page: Page, words: string) {
  // `insertText` replaces what is selected but clears nothing by itself, so a second search relies
  // on this key to select the earlier words.
  await page.keyboard.press('Control+F')
  await focusComes(page.getByRole('textbox', FIELD))
  // In one go, as an input method writes: there is much to find.
  await page.keyboard.insertText(words)
}

/** The rows that show, by id, and how each is called. */
const rows = async (page: Page) =>
  new Map(
    await page.locator('[data-settings-page] [data-setting]').evaluateAll((rows) =>
      rows.flatMap((row) => {
        const id = row.getAttribute('data-setting')!
        // `flatMap` drops a hidden row through the empty list. A row without a label goes by its
        // id.
        return row.checkVisibility()
          ? [[id, row.querySelector('[data-setting-label]')?.textContent ?? id] as const]
          : []
      }),
    ),
  )

/** From the answer that holds to the one after it. */
async function chooseNext(answer: Locator) {
  await keyboard.press(answer)
  await answer.page().keyboard.press('ArrowRight')
  await answer.page().keyboard.press('Enter')
}

test('by keyboard alone every setting is found, and a changed one holds in all windows and after a restart', {
  timeout: 240_000,
}, async () => {
  const { application, window, place } = await sitDown(keyboard)
  const here = window.page
  await openSettings(here)

  // Keyed by id, so a setting that shows on two pages is searched for once, under the name read
  // last.
  const all = new Map<string, string>()
  for (const link of await here.locator('[data-settings-nav]').all()) {
    await keyboard.press(link)
    await here.getByRole('heading', { level: 1, name: (await link.textContent())! }).waitFor()
    // Reading the rows does not wait for them, so the page must have finished loading first.
    await here.locator('[data-settings-page] [aria-busy]').waitFor({ state: 'detached' })
    const advanced = here.getByRole('button', { name: 'Advanced settings', expanded: false })
    // The locator matches closed sections only. Each one that opens drops out of the count, and
    // the loop ends at zero.
    while (await advanced.count()) await keyboard.press(advanced.first())
    for (const [id, name] of await rows(here)) all.set(id, name)
  }
  // With nothing gathered, the loop below would pass without checking a single setting.
  expect([...all.keys()]).toEqual(expect.arrayContaining(['theme', 'transcript_detail', 'reduce_motion']))
  for (const [id, name] of all) {
    await find(here, name)
    // Other rows may match the same words, so the wanted id only has to be among them.
    await expect.poll(async () => [...(await rows(here)).keys()], { message: name }).toContain(id)
  }

  // One that the pages keep, and one that the Engine keeps.
  await find(here, 'theme system')
  await chooseNext(here.getByRole('button', { name: 'System', exact: true }))
  await find(here, 'detail in sessions')
  await chooseNext(here.getByRole('button', { name: 'Summary', exact: true }))
  await here.getByRole('button', { name: 'Every step', exact: true, pressed: true }).waitFor()
  await closeSettings(here)

  async function expectBoth(page: Page) {
    await openSettings(page)
    await find(page, 'detail in sessions')
    await page.getByRole('button', { name: 'Every step', exact: true, pressed: true }).waitFor()
    // Light is the answer that follows System, where `chooseNext` moved it.
    expect(await page.locator('html').getAttribute('data-theme')).toBe('light')
    await closeSettings(page)
  }
  const there = windowOf(await application.openWindow(here))
  await openProject(keyboard, application, there)
  await there.ready()
  await expectBoth(there.page)
  // The first run has to be over before the second starts on the same place.
  expect(await application.quit()).toBe(0)

  const again = await startForTest(place)
  await windowOf(again.page).ready()
  await expectBoth(again.page)
  expect(await again.quit()).toBe(0)
})
