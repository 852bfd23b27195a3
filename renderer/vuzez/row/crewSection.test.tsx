/*
 * Runs the crew section in a browser against a made-up world, from the host's answers to what
 * stands in the sidebar. The first test renders the section alone and follows the count, the
 * shortcuts, the list and the focus. The second renders the whole sidebar and changes a helper
 * through events. In both, the world has to be changed before the reload or the event that makes
 * the window look at it.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { threadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { showSidebar, worldOf } from '#renderer/sidebar/testing/sidebar.tsx'
import '#renderer/vuzez/crew/register.ts'
import './register.ts'
import { CrewSection } from './CrewSection.tsx'

/**
 * A specialist as the host lists it. With null for home it has no conversation of its own yet.
 */
const one = (id: string, home: string | null = null) => ({
  ...{ id, name: id, purpose: '', color: 'amber', soul: '', revision: '1', home_thread_id: home },
})

test('who works, and who needs the person, is led to from below the Vuzez', async () => {
  const world = createWorld()
  // Six who have completed their turn: they count for the toggle and stand in the list, but get no
  // shortcut.
  const helpers = ['one', 'two', 'three', 'four', 'five', 'six'].map((id) => ({
    ...{ id, title: id, latest_turn_status: 'completed', pending_attention_count: 0 },
  }))
  // Pushed last, yet expected first in the list, which shows that those who need the person are
  // moved up.
  helpers.push({ id: 'asks', title: 'Asks first', latest_turn_status: 'in_progress', pending_attention_count: 1 })
  world.thread('plan', { title: 'Release 2', helpers })
  // A thread with a parent that isn't a helper; the expected count of nine has no place for it.
  world.thread('copy', { title: 'A copy', parent_thread_id: 'plan' })
  world.thread('home', { title: 'medic', latest_turn_status: 'completed' })
  world.answer = (line) => (line === 'GET /v1/ossels' ? ok([one('medic', 'home'), one('auditor')]) : undefined)
  const { api } = showInWindow(<CrewSection onNavigate={() => {}} />, { world })
  void threadSummaries(api).reload()

  // Two specialists and seven helpers make nine.
  const toggle = page.getByRole('button', { name: 'Specialist ossels +9' })
  await expect.element(toggle).toBeVisible()
  expect(toggle.element().querySelector('i')?.dataset['tone']).toBe('attention')
  const shortcuts = [...document.querySelectorAll('[data-sidebar-live-crew] button')]
  expect(shortcuts.map(({ textContent }) => textContent)).toEqual(['Asks first'])

  await toggle.click()
  const shown = () => [...document.querySelectorAll('[data-sidebar-child]')].map(({ textContent }) => textContent)
  // Five of the seven helpers are shown at first, and the other two wait behind the button.
  await expect.poll(shown).toHaveLength(5)
  expect(shown()[0]).toBe('Asks first')
  await page.getByRole('button', { name: 'Show 2 more' }).click()
  expect(shown()).toHaveLength(7)
  // Pressing the conversation's title folds its helpers away, all seven of them.
  await page.getByRole('button', { name: 'Release 2' }).click()
  expect(shown()).toEqual([])
  await userEvent.keyboard('{Escape}')
  await expect.element(toggle).toHaveFocus()

  // Who ends their work takes nobody's focus along.
  document.querySelector<HTMLElement>('[data-sidebar-live-crew] button')!.focus()
  // Cutting the list to six drops the one who asks, and with it the focused shortcut. The focus
  // must land on the Vuzez's button.
  world.thread('plan', { title: 'Release 2', helpers: helpers.slice(0, 6) })
  await threadSummaries(api).reload()
  await expect.element(page.getByRole('button', { name: /^Vuzez,/ })).toHaveFocus()
})

test('whom another conversation calls is there at once, also while they ask', async () => {
  const world = worldOf({ plan: {}, open: {} })
  await showSidebar({ world })
  await world.settle()
  const toggle = page.getByRole('button', { name: 'Specialist ossels +1' })
  const tone = () => toggle.element().querySelector('i')?.dataset['tone']
  const helper = { id: 'one', title: 'One', latest_turn_status: 'in_progress', pending_attention_count: 0 }
  const told = { agent_id: 'one', name: 'One' }

  // The listing changes before the event is told, so that whatever is read because of the event
  // already agrees with it.
  world.listing('plan')!['helpers'] = [helper]
  world.tell('plan', 'agent.spawned', { ...told, worker_status: 'running' })
  await expect.element(toggle).toBeVisible()
  expect(tone()).toBe('live')
  world.listing('plan')!['helpers'] = [{ ...helper, pending_attention_count: 1 }]
  // The same helper now waits for the person, so the tone must change while the count stays at
  // one.
  world.tell('plan', 'agent.progress', { ...told, worker_status: 'waiting_for_user' })
  await expect.poll(tone).toBe('attention')
})
