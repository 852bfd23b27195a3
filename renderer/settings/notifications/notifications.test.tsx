import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { NotificationPrefs } from '#core/records/preferences.ts'
import { openSettingsWindow, shownRows } from '#renderer/settings/testing/settings.tsx'

test('the host keeps what the person wants to hear of, and a choice that it refuses goes back', async () => {
  const stored = { needsYou: true, finished: true, failed: true, finishedSound: false } as NotificationPrefs
  let refuses = false
  const notificationPrefs = {
    get: async () => ({ ...stored }),
    async set(patch: Partial<NotificationPrefs>) {
      if (refuses) throw new Error('Disk full')
      return { ...Object.assign(stored, patch) }
    },
    openSystemSettings: async () => true,
  }
  openSettingsWindow({ at: '/notifications', host: { notificationPrefs } })
  await page.getByRole('switch', { name: 'Sound when finished' }).click()
  await expect.poll(() => stored.finishedSound).toBe(true)
  refuses = true
  const finished = page.getByRole('switch', { name: 'Work is finished' })
  await finished.click()
  await expect.element(page.getByText('Couldn’t save this setting.').first()).toBeVisible()
  await expect.element(finished).toBeChecked()
  expect(shownRows()).toEqual(['notify_needs_you', 'notify_finished', 'notify_failed', 'notify_finished_sound'])
})
