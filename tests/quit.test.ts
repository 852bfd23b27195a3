import { expect, test } from 'vitest'
import type { Application } from './helpers/application.ts'
import { placeForTest, startForTest } from './helpers/forTest.ts'
import { until } from './helpers/processes.ts'

/** The question that stands before the person. */
const question = ({ context }: Application) =>
  until('a question', () => context.pages().find((page) => page.url().includes('message.html')))

test('a signal ends everything within 14 s, though an agent works and a question waits for its answer', async () => {
  const place = placeForTest()
  const application = await startForTest(place)
  const { page } = application
  await page.getByText('Engine ready in').waitFor()
  const engine = await application.engine()
  await engine.say(await engine.begin(place.folder), 'run sleep 600')
  await page.keyboard.press('Control+q')
  await (await question(application)).getByRole('button', { name: 'Cancel' }).waitFor()

  const began = Date.now()
  expect(await application.quit()).toBe(0)
  await until('nothing is left running', () => place.processes().length === 0, 1_000)
  expect(Date.now() - began).toBeLessThan(14_000)
})

test('a page that has crashed keeps nobody from quitting', async () => {
  const place = placeForTest()
  const application = await startForTest(place)
  const { page, context } = application
  await page.getByText('Engine ready in').waitFor()
  const session = await context.newCDPSession(page)
  session.send('Page.crash').catch(() => {})
  const dialog = await question(application)
  await dialog.getByText('This window stopped unexpectedly.').waitFor()
  await dialog.getByRole('button', { name: 'Quit' }).click()
  expect(await application.exit).toBe(0)
  await until('nothing is left running', () => place.processes().length === 0, 1_000)
})
