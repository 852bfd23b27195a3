/** The Vuzez's own pages: what the person changes there holds everywhere, and what they write there isn't lost. */
import { expect, test } from 'vitest'
import { focusComes, keyboard } from '../helpers/hands.ts'
import { choose, sitDown } from './steps.ts'

test('memory is turned off and on again by keyboard alone', async () => {
  const { application, window } = await sitDown(keyboard)
  const { page, button } = window
  await choose(page, 'Control+K', 'about vuzez', 'About Vuzez')
  await focusComes(button('Close'))
  await keyboard.press(button(/^Memory/))
  await keyboard.press(button('Turn off memory'))
  await page.getByRole('heading', { name: 'Memory is off' }).waitFor()
  await keyboard.press(button('Back'))
  await focusComes(button(/^Memory.*Memory is off/))
  await page.keyboard.press('Enter')
  await keyboard.press(button('Turn on memory'))
  await button('Turn off memory').waitFor()
  await page.keyboard.press('Escape')
  await focusComes(button(/^Memory.*Nothing yet/))
  await page.keyboard.press('Escape')
  await focusComes(window.composer)
  expect(await application.quit()).toBe(0)
})
