/** The page of models, from a key that is refused all of a sudden to a computer without any model. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { lastRow } from './steps.ts'

const key = 'sk-proj-Theonethatisrevoked0123456789'
const nextKey = 'sk-proj-Theonethatcomesafterit9876543'

test('a refused key is replaced where its card leads, and the page chooses, refreshes and disconnects', async () => {
  const place = placeForTest({ fresh: true })
  const models = ['gpt-5.2', 'gpt-5-mini']
  const service = await startModelService({
    key,
    models,
    plays: { one: 'say One.', two: 'say Two.', three: 'say Three.' },
  })
  onTestFinished(service.end)
  const address = service.address('responses')
  writeFileSync(join(place.environment.RIDAVUZ_HOME!, 'config.toml'), `[providers.openai]\naddress = "${address}"\n`)
  const application = await startForTest(place, { environment: { RIDAVUZ_SECRET_BACKEND: 'file' } })
  const window = windowOf(application.page)
  const { page, button } = window

  await button('Trust this folder').click()
  await button(/^Show all \d+ providers$/).click()
  await page.getByRole('searchbox', { name: 'Find a provider or paste a key' }).waitFor()
  await page.keyboard.insertText(key)
  await page.getByRole('textbox', { name: 'API key' }).waitFor()
  await page.keyboard.press('Enter')
  await page.getByRole('dialog').getByRole('button', { name: 'gpt-5.2' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await window.send('one')
  await expect.poll(() => lastRow(window)).toContain('One.')
  await window.idle()

  service.revoke(nextKey)
  await window.send('two')
  await button('Open models').click()
  const provider = page.locator('[data-provider="openai"]')
  await provider.getByText('Last call failed').waitFor()
  await provider.getByRole('button', { name: 'Replace key' }).click()
  await page.getByRole('textbox', { name: 'API key' }).fill(nextKey)
  await page.keyboard.press('Enter')
  await provider.getByText('Ready · gpt-5.2').waitFor()
  expect(await page.content()).not.toContain(key)

  await button('Model for new sessions: GPT-5.2').click()
  await page.getByRole('menuitemradio', { name: 'GPT-5 mini' }).click()
  await button('Model for new sessions: GPT-5 mini').waitFor()
  service.models.push('gpt-6')
  await provider.hover()
  await provider.getByRole('button', { name: 'Refresh models' }).click()
  await page.getByText('is up to date · Models: 3').first().waitFor()

  // What went unanswered is heard with the next message, by the model that the conversation has.
  await button('Close').click()
  await window.send('three')
  await expect.poll(() => lastRow(window)).toContain('Three.')
  await window.idle()
  expect(service.asked().at(-1)?.heard?.model).toBe('gpt-5.2')
  await page.keyboard.press('Control+N')
  await expect.poll(() => page.locator('[data-model-chip]').textContent()).toBe('GPT-5 mini')

  await window.go('#/settings/models')
  await provider.hover()
  await provider.getByRole('button', { name: /^Disconnect / }).click()
  await provider.getByRole('button', { name: 'Disconnect', exact: true }).click()
  await page.locator('[data-models-ready-warning]').getByRole('button', { name: 'Add a model' }).waitFor()
  expect(await application.quit()).toBe(0)
})
