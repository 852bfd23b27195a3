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

const where = (window: MainWindow) => window.page.locator('[data-where]')

test('work goes on in the cloud: asked to sign in there, one conversation, in the place that was chosen', async () => {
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
  await window.composer.press('Enter')
  await window.approval.getByText('hostname').waitFor()
  await window.button('Allow once').click()
  await expect.poll(async () => (await window.rows()).at(-1)).toContain('cloud')
  expect(await application.quit()).toBe(0)
})
