/*
 * Quits the application in three awkward situations: with an agent at work and a question open,
 * with automations still to come, and with a crashed page. Each test starts an application in a
 * place of its own and expects it to exit with code 0. Where processes could be left behind, it
 * also waits until that place has none.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { placeForTest, startForTest } from './helpers/forTest.ts'
import { pointer } from './helpers/hands.ts'
import { onThisMachine, until } from './helpers/processes.ts'
import { windowOf } from './helpers/window.ts'

test('a signal ends everything within 14 s, though an agent works and a question waits for its answer', async () => {
  const place = placeForTest()
  const application = await startForTest(place)
  const { page } = application
  await windowOf(page).ready()
  const engine = await application.engine()
  await engine.say(await engine.begin(place.folder), 'run sleep 600')
  await page.keyboard.press('Control+q')
  // Seeing the Cancel button shows that the question is open. It is left unanswered, so quitting
  // has to get past it.
  await (await application.dialog('message')).getByRole('button', { name: 'Cancel' }).waitFor()

  // Time runs from here, after the dialog is up, and includes the wait for the last process, not
  // just the application's own exit.
  const began = Date.now()
  expect(await application.quit()).toBe(0)
  await until('nothing is left running', () => place.processes().length === 0)
  expect(Date.now() - began).toBeLessThan(onThisMachine(14_000))
})

test('quitting tells how much of what runs by itself won’t, in whichever folder it works', async () => {
  const place = placeForTest()
  const application = await startForTest(place)
  const { page } = application
  await windowOf(page).ready()
  const engine = await application.engine()
  const elsewhere = join(place.root, 'elsewhere')
  mkdirSync(elsewhere)
  const rights = { allow_shell: false, trust_mode: false, auto_approve: false }
  const threads = await Promise.all([place.folder, elsewhere].map(engine.begin))
  // One daily routine for each of the two folders and the one trigger below make the 3 automations
  // that the dialog must count.
  for (const folder of [place.folder, elsewhere]) {
    const routine = { name: 'Brief', prompt: 'list', rrule: 'FREQ=DAILY', cwds: [folder], ...rights }
    await engine.request('POST', '/v1/automations', routine)
  }
  // An hour ahead, so it is still to come when the dialog counts.
  const later = { thread_id: threads[0], message: 'list', fire_at: new Date(Date.now() + 3_600_000).toISOString() }
  await engine.request('POST', '/v1/triggers', later)
  await page.keyboard.press('Control+q')
  const dialog = await application.dialog('message')
  await dialog.getByText('3 automations won’t run until you open Ridavuz again.').waitFor()
  await pointer.press(dialog.getByRole('button', { name: 'Quit' }))
  expect(await application.exit).toBe(0)
})

test('a page that has crashed keeps nobody from quitting', async () => {
  const place = placeForTest()
  const application = await startForTest(place)
  const { page, context } = application
  await windowOf(page).ready()
  const session = await context.newCDPSession(page)
  // Not awaited, and its rejection is swallowed, because the page that should answer is the one
  // that goes down.
  session.send('Page.crash').catch(() => {})
  const dialog = await application.dialog('message')
  await dialog.getByText('This window stopped unexpectedly.').waitFor()
  await pointer.press(dialog.getByRole('button', { name: 'Quit' }))
  // The button in the dialog does the quitting here, so the test only waits for the exit.
  expect(await application.exit).toBe(0)
  await until('nothing is left running', () => place.processes().length === 0)
})
