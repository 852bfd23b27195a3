/*
 * Runs one story in two windows of the same application and compares what a person sees with what
 * is really asked for. The chip in each page gives the name on show, and the last request that the
 * local model service heard gives the name that was used. The steps build on each other: each
 * choice starts from the model that the step before left behind.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { placeForTest } from '../helpers/forTest.ts'
import { keyboard } from '../helpers/hands.ts'
import { type MainWindow, windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { goTo, openProject, sitDown } from './steps.ts'

const chip = ({ page }: MainWindow) => page.locator('[data-model-chip]').textContent()

/**
 * Waiting for the first option keeps the typed words from going to the page before the list can
 * take them. The dialog has to be gone before this returns, since callers go on typing in the page
 * at once.
 */
async function choose({ page }: MainWindow, words: string) {
  await page.keyboard.press("Control+'")
  await page.getByRole('option').first().waitFor()
  await page.keyboard.type(words)
  await page.keyboard.press('Enter')
  await page.getByRole('dialog', { name: 'Choose a model' }).waitFor({ state: 'detached' })
}

test('whichever window changes the model, both name the one that the service is asked for', async () => {
  const place = placeForTest()
  const models = ['claude-opus-5', 'gpt-5.5', 'stand-in']
  const service = await startModelService({ models, plays: { one: 'say One.', two: 'say Two.' } })
  onTestFinished(service.end)
  // The words typed into the list later, such as "chat stand" or "responses gpt", join one of
  // these names with a part of a model's name.
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['messages', 'responses', 'chat'])
  const { application, window: here } = await sitDown(keyboard, place)
  // Looks at the newest request anew on each call, so it has to be called after the answer has
  // come. It gives undefined as long as nothing was asked.
  const asked = () => service.asked().at(-1)?.heard?.model
  await expect.poll(() => chip(here)).toBe('claude-opus-5')

  await choose(here, 'chat stand')
  await here.talk('one')
  expect([await chip(here), asked()]).toEqual(['stand-in', 'stand-in'])

  const there = windowOf(await application.openWindow(here.page))
  await openProject(keyboard, application, there)
  await goTo(keyboard, there, 'one')
  await expect.poll(() => chip(there)).toBe('stand-in')
  await choose(there, 'responses gpt')
  await expect.poll(() => Promise.all([chip(there), chip(here)])).toEqual(['gpt-5.5', 'gpt-5.5'])
  await here.page.bringToFront()
  await here.talk('two')
  expect(asked()).toBe('gpt-5.5')

  // New conversations begin as before.
  await here.page.keyboard.press('Control+N')
  await expect.poll(() => chip(here)).toBe('claude-opus-5')
  // The person writes another one into their settings file, and the window shows it without being touched.
  const file = join(place.environment['RIDAVUZ_HOME']!, 'config.toml')
  // Given a string to look for, replace changes only the first place where the name stands, and
  // the rest of the file is written back as it was read.
  writeFileSync(file, readFileSync(file, 'utf8').replace('claude-opus-5', 'gpt-5.5'))
  await expect.poll(() => chip(here)).toBe('gpt-5.5')
  expect(await application.quit()).toBe(0)
})
