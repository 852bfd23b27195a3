import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { TopBanners } from './TopBanners.tsx'

const shown = () => document.querySelectorAll('[data-top-banner]').length
const button = (name: string) => page.getByRole('button', { name })

test('the last run’s banner stays until it is dismissed, and its button until the person has copied', async () => {
  const answers = [false, true]
  const dismissLastRun = vi.fn(async () => {})
  const copyDiagnostics = async () => answers.shift()!
  const window = showInWindow(<TopBanners />, {
    state: hostState({ unreadableSessions: 3 }),
    host: { copyDiagnostics, dismissLastRun },
  })
  await expect.element(page.getByText('Some sessions couldn’t be read.')).toBeVisible()
  await button('Copy diagnostics').click()
  await button('Copy diagnostics').click()
  await expect.element(page.getByText('Diagnostics are on your clipboard.')).toBeVisible()
  expect(button('Copy diagnostics').elements()).toEqual([])
  await button('Dismiss').click()
  window.tell(hostState({ lastRun: 'unexpected' }))
  expect([shown(), dismissLastRun.mock.calls.length]).toEqual([0, 1])
})

test('a page that is older than its Engine can be loaded anew', async () => {
  const reload = vi.fn(async () => {})
  const window = showInWindow(<TopBanners />, { host: { reload } })
  expect(shown()).toBe(0)
  window.tell(hostState({ updatedEngine: true }))
  await button('Reload').click()
  expect(reload).toHaveBeenCalledOnce()
})
