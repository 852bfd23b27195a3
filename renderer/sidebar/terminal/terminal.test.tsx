/*
 * Runs the sidebar with the terminal group filled in, against a fake Engine and a host that fails
 * once. The first press makes the conversation but can't confirm the owner afterwards; the second
 * has to open that same conversation without another request.
 */
import './register.ts'
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { activeId, button, showSidebar, worldOf } from '#renderer/sidebar/testing/sidebar.tsx'

it('lists what was begun in a terminal, and makes a conversation of it once', async () => {
  const world = worldOf({ a: { session_id: 'known' }, fresh: {} })
  const listed = world.answer
  const resumed: string[] = []
  let isAway = false
  world.answer = (line, request) => {
    if (line.startsWith('GET /v1/sessions/summary')) {
      // Each of these is hidden for a different reason: 'known' is the session of conversation a,
      // 'empty' has no messages and 'inner' has a depth of 1. With the archived 'gone' below, only
      // 'tides' remains.
      const hidden = [{ id: 'known' }, { id: 'empty', message_count: 0 }, { id: 'inner', spawn_depth: 1 }]
      return ok([
        ...hidden,
        { id: 'gone', archived: true },
        { id: 'tides', title: 'Tides of May', workspace: '/w/pier' },
      ])
    }
    if (!line.includes('/resume-thread')) return listed(line, request)
    resumed.push(line)
    // Set while the resume request is answered, so the check before it succeeds and the next
    // reading of the host fails.
    isAway = true
    return ok({ thread_id: 'fresh' })
  }
  async function state() {
    if (!isAway) return hostState()
    isAway = false
    throw new Error('The host doesn’t answer.')
  }
  await showSidebar({ world, host: { state } })
  await button('From the terminal').click()
  const rows = () => [...document.querySelectorAll('[data-terminal-session]')].map((row) => row.textContent)
  // The row's text is its title and the folder's last part with nothing between them: 'Tides of
  // May' and 'pier'.
  await expect.poll(rows).toEqual(['Tides of Maypier'])
  await page.getByRole('button', { name: /^Tides of May/ }).click()
  await expect.element(page.getByText('Couldn’t open this terminal session. Try again.').first()).toBeVisible()
  await page.getByRole('button', { name: /^Tides of May/ }).click()
  await expect.poll(activeId).toBe('fresh')
  await expect.poll(rows).toEqual([])
  // Two presses, one request.
  expect(resumed).toEqual(['POST /v1/sessions/tides/resume-thread'])
})
