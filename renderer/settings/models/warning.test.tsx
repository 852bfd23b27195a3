import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { createModelEngine } from '#renderer/composer/models/testing/engine.ts'
import { closeConnect, useConnectRequest } from '#renderer/foundation/routes/connect.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { writeHash } from '#renderer/foundation/routes/hash.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { SettingsModal } from '#renderer/settings/modal/SettingsModal.tsx'
import { ConnectHost } from '#renderer/shell/slots.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'

/** Says which of the two is in trouble. */
function open(...failing: number[]) {
  const engine = createModelEngine()
  for (const at of failing) {
    Object.assign(engine.providers[at]!, { model_provider_id: `route-${at}`, lastCheck: { ok: false } })
  }
  const world = createWorld()
  world.answer = engine.answer
  writeHash('#/settings/models')
  showInWindow(<SettingsModal onClose={() => {}} />, { world })
}

const warning = () => document.querySelector('[data-models-ready-warning]')?.textContent ?? null

test('while one provider is fine nobody is warned', async () => {
  open(0)
  await expect.element(page.getByText('Last call failed')).toBeVisible()
  expect(warning()).toBeNull()
})

test('when all are in trouble one press leads to the key of the first', async () => {
  fill(ConnectHost, () => <p>{JSON.stringify(useConnectRequest())}</p>)
  open(0, 1)
  await expect.poll(warning).toBe('Ready: 0Needs attention: 2Fix connection')
  await page.getByRole('button', { name: 'Fix connection' }).click()
  await expect.element(page.getByText('{"provider":"route-0","replace":true}')).toBeInTheDocument()
  closeConnect()
})

test('a model can also be added while one searches the settings', async () => {
  open()
  const add = page.getByRole('button', { name: 'Add a model' })
  await expect.element(add).toBeVisible()
  await page.getByRole('textbox', { name: 'Find a setting' }).fill('model')
  await expect.element(page.getByRole('heading', { name: 'Models' }).getByRole('button')).toBeVisible()
  await expect.element(add).toBeVisible()
})
