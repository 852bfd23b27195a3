import { expect, onTestFinished, test } from 'vitest'
import type { PageGlobals } from '#core/bridge/hostApi.ts'
import { startPlatform } from '#platform/platform.ts'
import { withPlatform } from '../helpers/account.ts'
import { startEngine } from '../helpers/engine.ts'
import { pictureFile, placeForTest, startForTest } from '../helpers/forTest.ts'
import { windowOf } from '../helpers/window.ts'
import { choose } from './steps.ts'

test('in replay mode whoever is signed in sees the repositories that are looked after', async () => {
  const platform = await startPlatform()
  onTestFinished(() => platform.stop())
  const place = placeForTest()
  const engine = await startEngine(place, place.folder)
  const application = await startForTest(place, {
    environment: {
      ...withPlatform(place, platform.url),
      RIDAVUZ_REPLAY: '1',
      RIDAVUZ_ENGINE_URL: engine.endpoint,
      RIDAVUZ_ENGINE_TOKEN: engine.token,
    },
  })
  const { page } = application
  await windowOf(page).ready()
  await page.evaluate(() => (globalThis as unknown as PageGlobals).ridavuz.signIn({}))
  await choose(page, 'Control+K', 'automations', 'Open automations')
  const repository = page.locator('[data-repository]').first()
  await repository.waitFor()
  await page.screenshot({ path: pictureFile('repositories') })
  expect(await application.quit()).toBe(0)
})
