import { expect, onTestFinished, test } from 'vitest'
import type { Automation } from '#core/engine/automations.ts'
import { createMovableTime } from '#engine/testing/time.ts'
import { engineAfterLines } from '../helpers/engine.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { keyboard } from '../helpers/hands.ts'
import { until } from '../helpers/processes.ts'
import { windowOf } from '../helpers/window.ts'
import { choose } from './steps.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'

test('a routine is made, paused, caught up on and deleted by keyboard alone', async () => {
  const place = placeForTest()
  const service = await startModelService({ plays: { 'Say what changed.': 'say Nothing did.' } })
  onTestFinished(service.end)
  const time = createMovableTime(place.root)
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
  const application = await startForTest(place, {
    environment: engineAfterLines(place, `export NODE_OPTIONS='${time.environment.NODE_OPTIONS}'`),
  })
  const window = windowOf(application.page)
  const { page, button } = window
  await window.trust()

  await choose(page, 'Control+K', 'automations', 'Open automations')
  await page.getByRole('heading', { name: 'Automations' }).waitFor()
  await keyboard.press(button('New automation').first())
  await page.keyboard.type('Brief')
  await keyboard.type(page.getByRole('textbox', { name: 'Instructions' }), 'Say what changed.')
  await window.reload()
  await keyboard.press(button('New automation').first())
  await until('the words are there again', async () => {
    const fields = await page.getByRole('textbox').all()
    return (await Promise.all(fields.map((field) => field.inputValue()))).join() === 'Brief,Say what changed.'
  })
  await page.keyboard.press('Control+Enter')
  const row = page.locator('[data-routine]')
  await row.getByText('Every day at 09:00').waitFor()
  const isOnRow = () => row.evaluate((one) => one.contains(document.activeElement))
  await keyboard.press(button('Pause'))
  await row.getByText('Paused').waitFor()
  await until('the focus is still on the row', isOnRow)
  await keyboard.press(button('Resume'))
  await row.getByText('Next').waitFor()

  // The computer sleeps over its hour.
  const { next_run_at } = (await (await application.engine()).request<Automation[]>('GET', '/v1/automations'))[0]!
  time.set(Date.parse(next_run_at!) + 600_000)
  await keyboard.press(button('Run now: Brief'))
  await page.locator('[data-task-status="completed"]').waitFor()
  await page.locator('[data-missed]').waitFor({ state: 'detached' })
  await keyboard.press(row.getByRole('button', { name: 'More for Brief' }))
  await page.getByRole('menuitem', { name: 'Delete' }).waitFor()
  await page.keyboard.press('d')
  await keyboard.press(page.getByRole('dialog').getByRole('button', { name: 'Delete' }))
  await page.getByText('No automations yet.').waitFor()
  await until('the focus is on the page', () =>
    page.locator('[data-routines]').evaluate((one) => one.contains(document.activeElement)),
  )
  expect(await application.quit()).toBe(0)
})
