/*
 * Shows the profile against a fake host whose answers are set line by line. It opens at the home
 * of a specialist, changes over to the Vuzez itself, and then makes a save fail to see that the
 * written name survives. The register imports are there for their side effects.
 */
import '#core/look/index.css'
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { viewKeys, viewScope } from '#renderer/foundation/state/layout/viewScope.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { closeVuzezAbout, openHomeAbout, openVuzezAbout } from '#renderer/shell/stores/vuzezView.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import '#renderer/vuzez/crew/register.ts'
import '#renderer/vuzez/settings/register.ts'
import { ProfilePanel } from './ProfilePanel.tsx'
import './register.ts'

test('at the home of a specialist one can read about both, and a name that isn’t saved is there to try again', async () => {
  // `home_thread_id` has to match the thread made below, as that is how the open conversation
  // leads to its specialist.
  const medic = { ...{ id: 'medic', name: 'Medic', purpose: '', color: 'amber', soul: '' }, home_thread_id: 'home' }
  const world = createWorld()
  world.thread('home', { title: 'Medic', vuzez_id: 'medic' })
  world.answer = (line) => {
    if (line === 'GET /v1/ossels') return ok([medic])
    // The request succeeds but says that nothing was persisted, which is how a failed save looks
    // to the page.
    if (line === 'POST /v1/config')
      return ok({ persisted: false, requires_reload: false, message: 'The disk is full.' })
    if (line.endsWith('/settings/schema')) {
      return ok({ settings: ['vuzez_name', 'vuzez_color'].map((key) => ({ key, value: '' })) })
    }
    return undefined
  }
  // The active conversation is written before anything is shown, so the panel starts out at the
  // specialist's home.
  writePref(viewKeys(viewScope(hostState().workspace, null)).active, 'home')
  onTestFinished(closeVuzezAbout)
  openHomeAbout()
  showInWindow(<ProfilePanel />, { world })
  const about = (name: string) => page.getByRole('complementary', { name: `About ${name}` })
  await expect.element(about('Medic')).toBeVisible()
  openVuzezAbout()
  await expect.element(about('Vuzez')).toBeVisible()

  // The pencil beside the name has the same label, and the button in the name row comes after it.
  const edit = page.getByRole('button', { name: 'Edit name' }).last()
  const field = page.getByRole('textbox', { name: 'Name' })
  await edit.click()
  await userEvent.keyboard('Otto{Enter}')
  await expect.element(page.getByText('The disk is full.').first()).toBeVisible()
  await edit.click()
  // The name wasn't saved, yet the form opens with what was written.
  await expect.element(field).toHaveValue('Otto')
  await page.getByRole('button', { name: 'Cancel' }).click()
})
