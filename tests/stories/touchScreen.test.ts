/** On a small touch screen, lists come from below, and a finger moves them. */
import { expect, onTestFinished, test } from 'vitest'
import { placeForTest, pictureFile } from '../helpers/forTest.ts'
import { keyboard } from '../helpers/hands.ts'
import { until } from '../helpers/processes.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'
import { sitDown } from './steps.ts'

test('who needs the person comes from below, is flung away, closed by Escape, and chosen', async () => {
  const place = placeForTest()
  const service = await startModelService()
  onTestFinished(service.end)
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
  const { application, window } = await sitDown(keyboard, place)
  const { page } = window
  for (const file of ['one', 'two']) {
    await window.send(`play\ncall write_file {"path":"${file}.txt","content":"${file}"}`)
    await window.approval.waitFor()
    await page.keyboard.press('Control+n')
    await page.locator('[data-hero]').waitFor()
  }

  const screen = await page.context().newCDPSession(page)
  await screen.send('Emulation.setTouchEmulationEnabled', { enabled: true })
  await page.setViewportSize({ width: 600, height: 800 })
  const finger = (type: 'touchStart' | 'touchMove' | 'touchEnd', x = 0, y = 0) =>
    screen.send('Input.dispatchTouchEvent', { type, touchPoints: type === 'touchEnd' ? [] : [{ x, y }] })
  const middle = async (selector: string) => {
    const { x, y, width, height } = (await page.locator(selector).first().boundingBox())!
    return [x + width / 2, y + height / 2] as const
  }
  async function tap(selector: string) {
    // Only where it stays: what is on its way would be missed.
    await page.locator(selector).first().click({ trial: true })
    await finger('touchStart', ...(await middle(selector)))
    await finger('touchEnd')
  }

  const row = '[data-vuzez-target="list"]'
  const sheet = page.locator('[role="menu"][data-presentation="sheet"]')
  /** At the lower edge, and nothing moves any more. */
  const opens = async () => {
    await tap(row)
    await until('the list lies at the lower edge', async () => {
      const box = await sheet.boundingBox()
      return box !== null && Math.abs(box.y + box.height - 800) < 1 && box.width === 600
    })
  }
  await opens()
  await page.screenshot({ path: pictureFile('who needs the person, on a small touch screen') })
  expect(await sheet.getByRole('menuitem').count()).toBe(2)

  const { y } = (await sheet.boundingBox())!
  await finger('touchStart', 300, y + 6)
  for (let at = y + 6; at < 795; at += 12) await finger('touchMove', 300, at)
  await finger('touchEnd')
  await sheet.waitFor({ state: 'hidden' })

  await opens()
  await page.keyboard.press('Escape')
  await sheet.waitFor({ state: 'hidden' })
  await opens()
  await tap('[data-vuzez-need]')
  await sheet.waitFor({ state: 'hidden' })
  await window.approval.waitFor()
  expect(await application.quit()).toBe(0)
})
