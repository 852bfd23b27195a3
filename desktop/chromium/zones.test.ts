/*
 * Checks createZones twice: alone, with a test clock and made-up pages that note what they are
 * told, and then in a started shell, where a page's own Date shows the result.
 */
import { expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { createSignal } from '#core/signal.ts'
import { startTestShell } from './testShell.ts'
import { createZones } from './zones.ts'

test('pages are told a new time zone, also those that open later, and then the old one again', async () => {
  const clock = createTestClock()
  let zone = 'Europe/Prague'
  const zones = createZones({ clock, zone: () => zone })
  const told: string[] = []
  const open = (name: string) => {
    const ended = createSignal()
    const tell = (_: string, { timezoneId }: { timezoneId: string }) => void told.push(`${name} ${timezoneId}`)
    zones.add({ tell, onEnded: ended.on } as never)
    return ended.tell
  }
  const close = open('a')
  await clock.advance(120_000)
  zone = 'Asia/Tokyo'
  await clock.advance(60_000)
  close()
  const end = open('b')
  zone = 'Europe/Prague'
  await clock.advance(60_000)
  // Page a heard nothing while the zone was still that of the start; b came after the change and
  // was told on arrival.
  expect(told).toEqual(['a Asia/Tokyo', 'b Asia/Tokyo', 'b '])
  end()
  await clock.advance(60_000)
  // With no page left, the next look sets no further timer.
  expect(clock.waiting).toBe(0)
})

test('a page goes by the zone that it was told', async () => {
  let asked = 0
  // Midnight in UTC is 9 in Tokyo; the first answer alone is UTC.
  const desktop = await startTestShell({ '/': '<!doctype html>' }, { zone: () => (asked++ ? 'Asia/Tokyo' : 'UTC') })
  try {
    await desktop.shell.app.start()
    const { page } = await desktop.open()
    expect(await page.call('() => new Date(0).getHours()')).toBe(9)
  } finally {
    await desktop.end()
  }
})
