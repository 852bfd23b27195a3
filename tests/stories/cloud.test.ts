import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { createLaunch } from '#platform/computers/machine.ts'
import { startPlatform } from '#platform/platform.ts'
import { answerSignIn } from '#platform/testing/person.ts'
import { openedAddress, withPlatform } from '../helpers/account.ts'
import { engineProgram } from '../helpers/engine.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { type MainWindow, windowOf } from '../helpers/window.ts'

/** Its computers are as real as can be: Engines in sandboxes. */
async function startCloud(place: ReturnType<typeof placeForTest>) {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-cloud-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  const launch = await createLaunch({
    ...{ program: engineProgram, settings: join(place.environment['RIDAVUZ_HOME']!, 'config.toml') },
    ...{ environment: process.env, clock: systemClock, log: console.error },
  })
  const platform = await startPlatform({ folder, launch })
  onTestFinished(platform.stop)
  return platform
}

async function chooseModel({ page }: MainWindow, words: string) {
  await page.locator('[data-model-chip]').click()
  const field = page.getByPlaceholder('Find a model')
  await field.fill(words)
  await page.getByRole('option').first().waitFor()
  await field.press('Enter')
  await field.waitFor({ state: 'detached' })
}

const where = (window: MainWindow) => window.page.locator('[data-where]')

test('work begins in the cloud: asked to sign in and for a missing key, one conversation whatever happens', async () => {
  const place = placeForTest()
  const platform = await startCloud(place)
  const application = await startForTest(place, { environment: withPlatform(place, platform.url) })
  const window = windowOf(application.page)
  await window.trust()

  await window.composer.pressSequentially('run hostname')
  await where(window).click()
  await window.page.locator('[data-where-cloud]').click()
  await window.page.locator('[data-sign-in-ask]').getByRole('button', { name: 'Sign in' }).click()
  const { to } = await answerSignIn(await openedAddress(place), 'Ada')
  await (await fetch(to!)).text()
  await window.page.locator('[data-where-choice^="cloud:"]').click()
  await window.page.keyboard.press('Escape')
  await expect.poll(window.draft).toBe('run hostname')
  await chooseModel(window, 'gpt-5')
  await window.composer.press('Enter')
  await window.page.locator('[data-cloud-key-field]').press('Escape')
  await expect.poll(window.draft).toBe('run hostname')
  await chooseModel(window, 'guide')
  await window.composer.press('Enter')
  await window.approval.getByText('hostname').waitFor()
  await window.button('Allow once').click()
  await expect.poll(async () => (await window.rows()).at(-1)).toContain('cloud')
  expect(await window.sidebar.locator('[data-session-id]').count()).toBe(1)
  expect(await application.quit()).toBe(0)
})
