import { cpSync, renameSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Automation, Trigger } from '#core/engine/automations.ts'
import { createMovableTime } from '#engine/testing/time.ts'
import { engineAfterLines } from '../helpers/engine.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { pointer } from '../helpers/hands.ts'
import { until } from '../helpers/processes.ts'
import { windowOf } from '../helpers/window.ts'
import { choose } from './steps.ts'

/** A computer that can be taken to another time zone: it has the system's settings to itself. */
function travelling(root: string) {
  const settings = join(root, 'etc')
  cpSync('/etc', settings, { recursive: true, verbatimSymlinks: true })
  const goTo = (zone: string) => {
    symlinkSync(`/usr/share/zoneinfo/${zone}`, join(root, 'zone'))
    renameSync(join(root, 'zone'), join(settings, 'localtime'))
  }
  const inThere = 'mount --bind "$0" /etc && exec "$@"'
  const enter = ['unshare', '--map-root-user', '--mount', 'sh', '-c', inThere, settings]
  return { goTo, network: { enter, reach: async (address: string) => address } }
}

const clockIn = (timeZone: string, at: string | null | undefined) =>
  new Date(at!).toLocaleTimeString('en-GB', { timeZone, hour: '2-digit', minute: '2-digit' })

test('a check-in comes though the last window was to close, and all hours follow the computer to another zone', async () => {
  const place = placeForTest()
  const time = createMovableTime(place.root)
  const { goTo, network } = travelling(place.root)
  goTo('Europe/Prague')
  const application = await startForTest(place, {
    network,
    environment: engineAfterLines(place, `export NODE_OPTIONS='${time.environment.NODE_OPTIONS}'`),
  })
  const window = windowOf(application.page)
  const { page, button } = window
  await window.trust()
  await window.talk('list')
  const engine = await application.engine()
  const rights = { allow_shell: false, trust_mode: false, auto_approve: false }
  const daily = { name: 'Brief', prompt: 'list', rrule: 'FREQ=DAILY;BYHOUR=9;BYMINUTE=0', ...rights }
  await engine.request('POST', '/v1/automations', daily)

  await choose(page, 'Control+K', 'check in')
  const about = page.getByRole('textbox', { name: 'What is it about?' })
  await about.fill('read later.txt')
  await pointer.press(button('Set check-in'))
  await about.waitFor({ state: 'detached' })
  await choose(page, 'Control+K', 'automations', 'Open automations')
  const [checkIn] = await engine.request<Trigger[]>('GET', '/v1/triggers')
  const due = page.locator('[data-check-in]')
  await due.getByText(clockIn('Europe/Prague', checkIn!.fire_at)).waitFor()

  // The host looks where the computer is when somebody comes back to a window, each Engine once a minute.
  goTo('Asia/Tokyo')
  await application.closeWindow(page)
  const asked = await application.dialog('message')
  await asked.getByText('2 automations won’t run until you open Ridavuz again.').waitFor()
  await pointer.press(asked.getByRole('button', { name: 'Cancel' }))

  time.set(time.now() + 61_000)
  await until('the routine has followed', async () => {
    const [routine] = await engine.request<Automation[]>('GET', '/v1/automations')
    return clockIn('Asia/Tokyo', routine!.next_run_at) === '09:00'
  })
  await until('its hours are those of there', async () => {
    // Else rows look at the clock twice a minute.
    await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
    return due.getByText(clockIn('Asia/Tokyo', checkIn!.fire_at)).isVisible()
  })
  await page
    .locator('[data-routine]')
    .getByText(/^Next .*, 09:00$/)
    .waitFor()

  time.set(checkIn!.fire_at)
  await page.locator('[data-check-in-status="fired"]').getByText('Done').waitFor()
  const said = (await engine.thread(checkIn!.destination_thread_id!)).turns.map(({ input_summary: words }) => words)
  expect(said).toEqual(['list', 'read later.txt'])
  expect(await application.quit()).toBe(0)
})
