/*
 * Tests the Computer Use part of the application page against a fake host. Its tell pushes a
 * changed state to the window, and its asked lists what the window wanted from the host. The tests
 * go through switching on, pausing and resuming, and what Linux and macOS report as missing.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { ComputerUseState } from '#core/records/computerUse.ts'
import { openSettingsWindow } from '#renderer/settings/testing/settings.tsx'
import { createComputerUseHost } from '#renderer/shell/testing/computerUse.ts'

/**
 * The fake's tell and asked come back together with the engine, so a test can drive the state and
 * read the requests from one object.
 */
function open(first: Partial<ComputerUseState> = {}) {
  const host = createComputerUseHost(first)
  const { engine } = openSettingsWindow({
    at: '/application?row=this_computer',
    host: { computerUse: host.api, ensureMarketplace: async () => true },
  })
  return { ...host, engine }
}

const toggle = page.getByRole('switch', { name: 'Computer Use' })
const button = (name: string) => page.getByRole('button', { name, exact: true })
/** "Input automation tool: Missing", by the lines that show. */
const checks = () =>
  [...document.querySelectorAll('[data-setting^="computer_use"] li')].map((line) =>
    [...line.children].flatMap(({ textContent }) => textContent || []).join(': '),
  )

test('it is switched on here, and what goes wrong with that stays until it is looked at again', async () => {
  const { tell, asked } = open({ enabled: false, mode: 'off' })
  await toggle.click()
  await expect.element(toggle).toBeChecked()
  await expect.element(page.getByText('Ready', { exact: true }).first()).toBeVisible()
  // An error that makes the feature unavailable also disables the switch, which leaves Retry as
  // the way on.
  tell({ error: 'Computer Use runtime is unavailable.', available: false })
  await expect.element(toggle).toBeDisabled()
  await button('Retry').click()
  await expect.element(page.getByText('Computer Use runtime is unavailable.')).not.toBeInTheDocument()
  // Refreshes are left out because their number doesn't matter here. What remains shows that Retry
  // looked again without switching on a second time.
  expect(asked.filter((line) => line !== 'refresh')).toEqual(['enabled true'])
})

test('an agent in control can be paused, resumed and stopped, also when it has nothing open any more', async () => {
  const { tell, asked } = open()
  await expect.element(toggle).toBeChecked()
  // Without a session there is nothing to pause, so the button is absent although the switch is
  // on.
  expect(button('Pause').elements()).toEqual([])
  tell({ sessions: [{ sessionId: 's', target: 'Files', mode: null, action: null }] })
  await button('Pause').click()
  // The last session ends while paused. Resume has to stay, or the pause could not be lifted from
  // here.
  tell({ sessions: [] })
  await button('Resume').click()
  await expect.element(button('Stop')).not.toBeInTheDocument()
  // The pressed button goes away with the controls, so the focus must land on the switch.
  await expect.element(toggle).toHaveFocus()
  expect(asked).toEqual(['pause', 'resume'])
})

/**
 * The const assertion keeps the literal types, since a plain string would not fit the unions of id
 * and status.
 */
const input = { id: 'input', status: 'missing', detail: 'no_display' } as const
const ready = { id: 'node', status: 'ready', detail: null } as const
const helper = { id: 'helper', status: 'missing', detail: null } as const

test('Linux tells all that it needs', async () => {
  open({ checks: [ready, input] })
  // The parts of a line are joined with a colon, but the tool's name and its detail share one
  // part, so they run together without a space.
  await expect
    .poll(checks)
    .toEqual([
      'Script runtime (Node.js): Ready',
      'Input automation toolRidavuz was started without a display.: Missing',
    ])
})

test('a Mac tells what is missing, and leads to its own settings', async () => {
  const { asked } = open({
    platform: 'darwin',
    checks: [ready, helper],
    permissions: { accessibility: 'granted', screenRecording: 'denied' },
  })
  // The script runtime is passed in as ready but isn't listed here. The denied permission and the
  // missing helper each bring their own button.
  await expect
    .poll(checks)
    .toEqual([
      'Accessibility: Granted',
      'Screen Recording: Needs permission: Open System Settings',
      'macOS Accessibility helper: Missing: Repair',
    ])
  await button('Open System Settings').click()
  await button('Repair').click()
  await expect.element(page.getByText('Couldn’t repair the helper.').first()).toBeVisible()
  // Repairing sends the same request as switching on, and opening the settings asks for the one
  // permission that was denied.
  expect(asked).toEqual(['permission screen-recording', 'enabled true'])
})
