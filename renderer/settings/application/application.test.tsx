/*
 * Opens the settings window on the application page with host methods played by plain objects,
 * then clicks and reads what a person would. The record tests change the stored object behind the
 * window's back to play another window or a failing disk. The update test pushes states with
 * window.tell and collects the commands sent in between. Most waits go through expect.element or
 * expect.poll, because reads and writes of the host are asynchronous.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { UpdateCommand } from '#core/records/application.ts'
import type { HostState, UpdateState } from '#core/records/hostState.ts'
import type { KeepAwakePrefs } from '#core/records/preferences.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { openSettingsWindow, shownRows } from '#renderer/settings/testing/settings.tsx'

const toggle = (name: string) => page.getByRole('switch', { name, exact: true })
const awake = toggle('Keep this computer awake')
const onBattery = toggle('Also on battery')

/**
 * The returned object is the live store: replacing prefs plays a change from another window, and
 * refuses makes set throw while get goes on answering. What a test passes as host is spread last,
 * so it can replace keepAwake too.
 */
function open(at: string, host: Partial<HostApi> = {}) {
  const stored = { prefs: { on: true, battery: true }, refuses: false }
  const keepAwake = {
    get: async () => stored.prefs,
    async set(prefs: KeepAwakePrefs) {
      if (stored.refuses) throw new Error('Disk full')
      stored.prefs = prefs
      return prefs
    },
  }
  openSettingsWindow({ at: `/application${at}`, host: { keepAwake, ...host } })
  return stored
}

test('the computer’s sleep is the host’s: off leaves the choice for the battery alone', async () => {
  const stored = open('')
  await awake.click()
  await expect.element(onBattery).toBeDisabled()
  await expect.element(onBattery).not.toBeChecked()
  // Only the display of the battery switch went off. The record keeps battery true, which is why
  // the next click shows it checked again.
  expect(stored.prefs).toEqual({ on: false, battery: true })
  await awake.click()
  await expect.element(onBattery).toBeChecked()
})

test('what another window has changed stays, and shows when one comes back', async () => {
  const stored = open('')
  // Waits for the first read to land. Otherwise the window could pick up the replaced record below
  // at once, and the test would prove nothing.
  await expect.element(onBattery).toBeChecked()
  stored.prefs = { on: true, battery: false }
  await awake.click()
  // A change reads the record again before it writes: { on: true, battery: false } with on set to
  // false gives false for both. Writing what the window showed would have put battery back to
  // true.
  await expect.poll(() => stored.prefs).toEqual({ on: false, battery: false })
  stored.prefs = { on: true, battery: true }
  // The hook reads again on focus, so this plays the person's return to the window.
  dispatchEvent(new Event('focus'))
  await expect.element(onBattery).toBeChecked()
})

test('what couldn’t be saved goes back to what the host has, and is said', async () => {
  const stored = open('')
  // Reading still works, so after the failed write the hook asks again and gets on: true, which
  // turns the switch back.
  stored.refuses = true
  await awake.click()
  await expect.element(page.getByText('Couldn’t save this setting. Try again.').first()).toBeVisible()
  await expect.element(awake).toBeChecked()
})

test('diagnostics count as copied only when the person has said yes to it', async () => {
  // Taken from the front, one for each click: the first is a refusal, the second a yes.
  const answers = [false, true]
  open('?row=diagnostics', {
    appInfo: async () => ({ version: '3.2.1', packaged: true, platform: 'linux' }),
    copyDiagnostics: async () => answers.shift()!,
  })
  await expect.element(page.getByText('3.2.1')).toBeVisible()
  const copy = page.getByRole('button', { name: 'Copy diagnostics' })
  await copy.click()
  await expect.element(page.getByText('Paste them into an email')).toBeVisible()
  await copy.click()
  await expect.element(page.getByText('Diagnostics are on your clipboard.')).toBeVisible()
  // Rows whose host method open doesn't supply are absent, such as the pull request lookup, and so
  // are the update rows, as no update state was given.
  expect(shownRows()).toEqual(['keep_awake', 'keep_awake_battery', 'app_version', 'diagnostics'])
})

test('the account at the code host is asked only while the person lets it', async () => {
  let stored = { keepInTray: true, ghAccountLookup: true }
  const appPrefs = {
    get: async () => stored,
    // Merges what it gets, so a whole record and a part of one both work. The assignment is also
    // the answer.
    set: async (patch: Partial<typeof stored>) => (stored = { ...stored, ...patch }),
  }
  open('', { appPrefs })
  await toggle('Find my pull requests').click()
  // Polled because the write comes after another read and may still be under way when the click is
  // done.
  await expect.poll(() => stored).toEqual({ keepInTray: true, ghAccountLookup: false })
})

/**
 * An idle update with nothing found yet. A test names only the fields that differ.
 */
const update = (change: Partial<UpdateState> = {}): HostState =>
  hostState({
    update: {
      phase: 'idle',
      version: null,
      current: '2.8.1',
      percent: null,
      channel: 'stable',
      problem: null,
      ...change,
    },
  })

test('an update goes from the question whether there is one to the restart, and the focus stays with it', async () => {
  // Collects the commands in order. The answer to a command is a plain idle state, and the phases
  // that the row goes through come from window.tell.
  const asked: UpdateCommand[] = []
  const window = openSettingsWindow({
    at: '/application?row=updates',
    state: update({ latest: true }),
    host: {
      update: async (command) => {
        asked.push(command)
        return update()
      },
    },
  })
  await expect.element(page.getByText('Updates', { exact: true })).toBeVisible()
  const says = () => document.querySelector('[data-setting="updates"]')!.textContent
  const press = async (name: string) => {
    await page.getByRole('button', { name, exact: true }).click()
    // A button that vanishes with the focus on it would leave the focus on the body, for which
    // closest gives null. So each press also checks that the focus is still in a row.
    await expect.poll(() => document.activeElement!.closest('[data-setting]')).not.toBeNull()
  }
  // The state already says latest, but nobody has checked from this row, so the general line
  // stands.
  expect(says()).toContain('Ridavuz looks for updates by itself.')
  await press('Check now')
  await expect.poll(says).toContain('You have the latest Ridavuz. Version 2.8.1')
  // Nobody has asked this channel yet.
  window.tell(update({ channel: 'beta' }))
  // The told state carries no latest, so the earlier check no longer counts and the general line
  // is back.
  await expect.poll(says).toContain('Ridavuz looks for updates by itself.')
  const version = '2.9.0'
  window.tell(update({ phase: 'available', version }))
  await press('Download')
  window.tell(update({ phase: 'downloading', version, percent: 62 }))
  await expect.element(page.getByRole('progressbar', { name: 'Updates' })).toHaveAttribute('aria-valuetext', '62%')
  // Downloading offers no button, so the focus can't be on one. It has to rest somewhere in the
  // row.
  expect(document.activeElement!.closest('[data-setting="updates"]')).not.toBeNull()
  window.tell(update({ phase: 'error', version, problem: 'mismatch' }))
  await expect.poll(says).toContain('The download didn’t match what was published')
  window.tell(update({ phase: 'ready', version }))
  await press('Restart to update')
  // With commands given, the row has a second button that sends end_commands. The next state has
  // none, and the press on Not now then sends cancel.
  window.tell(update({ phase: 'waiting', version, commands: ['npm run dev'] }))
  await expect.poll(says).toContain('Ridavuz will update when this ends: npm run dev')
  await press('Stop and quit')
  window.tell(update({ phase: 'waiting', version }))
  await press('Not now')
  expect(asked.map(({ op }) => op)).toEqual(['check', 'download', 'restart', 'end_commands', 'cancel'])
})

test('a copy that doesn’t update itself has no rows for it', async () => {
  openSettingsWindow({ at: '/application?row=diagnostics', host: { copyDiagnostics: async () => false } })
  // Waits until the page is drawn, as an empty page would pass the next check too.
  await expect.element(page.getByRole('button', { name: 'Copy diagnostics' })).toBeVisible()
  expect(shownRows()).not.toContain('updates')
})
