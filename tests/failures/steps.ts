/** What the tests of failures share. */
import { expect } from 'vitest'
import type { startApplication } from '../helpers/application.ts'
import type { Engine } from '../helpers/engine.ts'
import { pictureFile, placeForTest, startForTest } from '../helpers/forTest.ts'
import { type MainWindow, windowOf } from '../helpers/window.ts'

/** The application on a trusted folder. */
export async function sitDown(place = placeForTest(), options?: Parameters<typeof startApplication>[1]) {
  const application = await startForTest(place, options)
  const window = windowOf(application.page)
  await window.trust()
  return { application, window, place }
}

/** How a failure looks can only be judged by eye. */
export const leavePicture = ({ page }: MainWindow, name: string) =>
  page.screenshot({ path: pictureFile(`failure ${name}`), animations: 'disabled' })

/** What stands above the composer when a message hasn't left. */
export const problemOf = ({ page }: MainWindow) => page.locator('[data-composer-problem]')

/** From now on, notes all that is said in such a place, however briefly. */
async function watch({ page }: MainWindow, selector: string) {
  const told = await page.evaluateHandle((selector) => {
    const told = new Set<string>()
    new MutationObserver(() => {
      for (const { textContent } of document.querySelectorAll(selector)) told.add(textContent)
    }).observe(document.body, { subtree: true, childList: true, characterData: true })
    return told
  }, selector)
  return () => told.evaluate((told) => [...told])
}

export const watchProblems = (window: MainWindow) => watch(window, '[data-composer-problem]')
export const watchStatus = (window: MainWindow) => watch(window, '[data-status-line]')

export const saidIn = async (window: MainWindow) =>
  (await window.rows()).filter((row) => row.startsWith('person: ')).map((row) => row.slice('person: '.length))

/** The window shows these messages, and the Engine has them: each once, all in one conversation. */
export async function expectSaid(window: MainWindow, engine: Engine, messages: string[]) {
  await expect.poll(() => saidIn(window)).toEqual(messages)
  const threads = await engine.threads()
  expect(threads).toHaveLength(1)
  const { items } = await engine.thread(threads[0]!.id)
  expect(items.filter(({ kind }) => kind === 'user_message').map(({ detail }) => detail)).toEqual(messages)
}
