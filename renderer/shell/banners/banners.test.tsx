import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { UpdateCommand } from '#core/records/application.ts'
import type { HostState, UpdateState } from '#core/records/hostState.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { showUpdateAgain } from '#renderer/shell/stores/updateRow.ts'
import { createComputerUseHost } from '#renderer/shell/testing/computerUse.ts'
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

test('a new version shows until it is put off, and what goes wrong with it stays', async () => {
  let answer = (_: HostState) => {}
  const update = vi.fn((_: UpdateCommand) => new Promise<HostState>((done) => (answer = done)))
  const window = showInWindow(<TopBanners />, { host: { update } })
  const tell = (phase: UpdateState['phase'], more: Partial<UpdateState> = {}) =>
    window.tell(
      hostState({
        update: { phase, version: '2.9.0', current: '2.8.1', percent: null, channel: 'stable', problem: null, ...more },
      }),
    )
  const says = () => document.querySelector('[data-update-row] p')?.textContent ?? null
  tell('available')
  await button('Later').click()
  expect(says()).toBeNull()
  showUpdateAgain()
  await expect.poll(says).toBe('Ridavuz 2.9.0 is here.')
  tell('downloading')
  await expect.element(page.getByRole('progressbar', { name: 'Download' })).toHaveAttribute('aria-valuenow', '0')
  tell('waiting', { commands: ['vite', 'npm run dev'] })
  await expect.poll(says).toBe('Ridavuz will update when this ends: vite, npm run dev')
  await button('Stop and quit').click()
  expect(update).toHaveBeenLastCalledWith({ op: 'end_commands' })
  tell('error', { problem: 'download' })
  await expect.poll(says).toBe('Couldn’t download the update. Try again later.')
  await button('Try again').click()
  expect(update).toHaveBeenLastCalledWith({ op: 'check' })
  tell('checking', { version: null })
  tell('error', { version: null, problem: 'check' })
  await expect.poll(says).toMatch('Couldn’t check for updates.')

  answer(hostState())
  const drawn = () => new Promise((done) => setTimeout(done))
  // The next one fails by itself.
  const checkedAgain = async () => {
    tell('checking', { version: null })
    await drawn()
    tell('error', { version: null, problem: 'check' })
    await drawn()
    return says()
  }
  await expect.poll(checkedAgain).toBeNull()
})

test('a check that failed by itself bothers nobody', () => {
  const update = { version: null, current: '2.8.1', percent: null, channel: 'stable', problem: 'check' } as const
  showInWindow(<TopBanners />, { state: hostState({ update: { phase: 'error', ...update } }) })
  expect(shown()).toBe(0)
})

test('an agent at the person’s screen shows what it uses there, and is paused and stopped from there', async () => {
  const { api, asked, tell } = createComputerUseHost()
  showInWindow(<TopBanners />, { host: { computerUse: api } })
  const says = () => document.querySelector('[data-computer-use-bar] p')?.textContent ?? null
  const using = (target: string | null) => ({ sessionId: `${target}`, target, mode: null, action: null })
  expect(says()).toBeNull()
  tell({ sessions: [using('Files'), using(null), using('Board')] })
  await expect.poll(says).toBe('Computer Use activeFiles, Board')
  await button('Pause').click()
  await expect.poll(says).toBe('Computer Use pausedFiles, Board')
  await expect.element(button('Resume')).toHaveFocus()
  tell({ cleanupPending: true })
  await expect.poll(says).toBe('Finishing Computer Use cleanupFiles, Board')
  tell({ cleanupPending: false })
  await button('Resume').click()
  await button('Revoke access').click()
  await expect.poll(says).toBeNull()
  expect(asked).toEqual(['pause', 'resume', 'revoke'])
})

test('its question is answered by a press that was meant for it, and Escape is a no', async () => {
  const { api, asked, tell } = createComputerUseHost()
  showInWindow(<TopBanners />, { host: { computerUse: api } })
  const ask = (id: string) =>
    tell({
      pendingConsent: { id, expiresAt: 0, headline: 'Use Files on your screen?', reason: 'To sort', lines: ['Types'] },
    })
  const question = page.getByRole('dialog', { name: 'Use Files on your screen?' })
  ask('one')
  await expect.element(question.getByText('To sort')).toBeVisible()
  await userEvent.keyboard('{Enter}')
  await userEvent.keyboard('{Escape}')
  await expect.element(question).not.toBeInTheDocument()
  ask('two')
  await question.getByRole('button', { name: 'Allow' }).click()
  await expect.element(question).not.toBeInTheDocument()
  expect(asked).toEqual(['one false', 'two true'])
})
