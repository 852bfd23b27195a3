/*
 * Plays a host with simulated phones and goes the whole way through the panel: no pane on offer
 * without a phone, then a screen that takes presses, a failure, a change of device, and rest once
 * the pane is out of sight. The cases at the end check the arithmetic of `tapPoint` without a
 * page.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { one, showPanel, tab } from '#renderer/panes/panel/testing/panel.tsx'
import { tapPoint } from './tapPoint.ts'

function screenOf(width: number, height: number) {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const paint = canvas.getContext('2d')!
  paint.fillStyle = 'green'
  paint.fillRect(0, 0, width, height)
  return canvas.toDataURL()
}

test('whoever has a phone running is offered its screen, and can press on it', async () => {
  // The host below reads these at each call, so the test changes the phones while the pane is
  // running.
  const phones = { devices: [] as { id: string; label: string }[], fails: false, frames: 0 }
  const taps: unknown[] = []
  const picture = screenOf(90, 160)
  const simulators: HostApi['simulators'] = {
    list: async () => phones.devices,
    async frame(id) {
      phones.frames++
      // Only the first phone fails, so the second can still show its picture later.
      if (phones.fails && id === 'emulator-5554') throw new Error('gone')
      return picture
    },
    tap: async (...tap) => void taps.push(tap),
  }
  await showPanel({ host: { simulators } })
  const item = page.getByRole('menuitemcheckbox', { name: 'Simulator' })
  const isOpen = () => one('[role="menu"]') !== null
  tab('more').click()
  await expect.poll(isOpen).toBe(true)
  expect(item.query()).toBeNull()
  // The menu must be closed and opened again, because phones are looked for when somebody is about
  // to choose a pane.
  await userEvent.keyboard('{Escape}')
  await expect.poll(isOpen).toBe(false)

  phones.devices = [
    { id: 'emulator-5554', label: 'Pixel 8' },
    { id: '0F0E0D0C-0102-0304-0506-0708090A0B0C', label: 'Phone 15' },
  ]
  tab('more').click()
  await item.click()
  const screen = page.getByRole('button', { name: 'Pixel 8', exact: true })
  await expect.poll(() => screen.query()?.querySelector('img')?.naturalWidth).toBe(90)
  const image = screen.element().querySelector('img')!
  // The picture keeps its proportions inside the image's box, so the tighter side sets the scale.
  const scale = Math.min(image.width / 90, image.height / 160)
  // Pressed 20 picture pixels left of the middle: 45 − 20 = 25 across and 80 down.
  await userEvent.click(image, { position: { x: image.width / 2 - 20 * scale, y: image.height / 2 } })
  ;(screen.element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  // A precision of −0.4 allows a difference of about 1.26, enough for the rounding of the mouse
  // position.
  expect(taps[0]).toEqual(['emulator-5554', expect.closeTo(25, -0.4), expect.closeTo(80, -0.4)])
  // Enter gives a click without a place, so the tap lands in the middle of 90 by 160.
  expect(taps[1]).toEqual(['emulator-5554', 45, 80])

  phones.fails = true
  await expect.element(page.getByText('Unavailable')).toBeVisible()
  await page.getByRole('combobox', { name: 'Simulator' }).click()
  await page.getByRole('option', { name: 'Phone 15' }).click()
  await expect.element(page.getByRole('img', { name: 'Phone 15' })).toBeVisible()

  // Nobody fetches what nobody sees.
  tab('files').click()
  await expect.poll(() => one('[data-pane="simulator"]')).toBeNull()
  const { frames } = phones
  // The count must stand still for this long after the pane has gone.
  await new Promise((done) => setTimeout(done, 1300))
  expect(phones.frames).toBe(frames)
})

test.each([
  ['at half its size', { x: 110, y: 20 }, { left: 10, top: 0, width: 540, height: 960 }, { x: 200, y: 40 }],
  ['beside the screen', { x: 5, y: 20 }, { left: 0, top: 0, width: 740, height: 960 }, null],
])('a press %s', (_, press, box, point) => {
  // In the second case the picture is 540 wide in a box of 740, which leaves 100 free on either
  // side; x 5 lies in that margin.
  expect(tapPoint(press, box, { width: 1080, height: 1920 })).toEqual(point)
})
