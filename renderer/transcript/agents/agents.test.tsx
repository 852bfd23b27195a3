/*
 * Renders agent rows, suggested tasks and linked sessions in a real browser page and checks what a
 * person would see after each click. The first two tests feed events through `tell` and read the
 * rows that come of them. The other two render a component straight from fixed data. Changes that
 * arrive later are awaited with `expect.element` or `expect.poll`, while plain `expect` calls read
 * the page once, so each of those has to follow a step that has already waited or needs no wait.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { CommandOutcome, ThreadView } from '#renderer/foundation/thread/types.ts'
import { one, showCards, textsOf } from '#renderer/transcript/tools/testing/cards.tsx'
import { OverviewAgentRow } from './OverviewAgentRow.tsx'
import { SuggestedTasks } from './SuggestedTasks.tsx'
import { LinkedSessions } from './LinkedSessions.tsx'
import { showInWindow } from '#renderer/shell/testing/window.tsx'

const spawned = { agent_id: 'w1', run_id: 'w1', title: 'Tests', worker_status: 'running' }
const button = (name: string) => page.getByRole('button', { name, exact: true })

test('an agent that stands in two lists is stopped once, and says so in both', async () => {
  // A placeholder until `stopRun` is called; then it becomes the resolver of that promise, so the
  // test decides when the stop ends.
  let end = (_: CommandOutcome) => {}
  const stopRun = vi.fn(() => new Promise<CommandOutcome>((done) => (end = done)))
  const stopping = new Map<object, object>()
  const { tell } = showCards(({ agents }: ThreadView, commands) => {
    // One conversation has one object for its commands.
    const own = (stopping.get(commands) ?? { ...commands, stopRun }) as typeof commands
    // Stops under way are looked up by the identity of the commands object. A fresh spread on each
    // render would be a new key, and a stop begun in one list would be unknown to the other.
    stopping.set(commands, own)
    return ['above', 'below'].map((place) => (
      <ul key={place} aria-label={place}>
        {agents.map((agent) => (
          <OverviewAgentRow key={agent.key} agent={agent} commands={own} mayStop />
        ))}
      </ul>
    ))
  })
  tell('agent.spawned', spawned)
  const more = button('More for Tests')
  await more.first().click()
  await page.getByRole('menuitem', { name: 'Stop' }).click()
  await more.nth(1).click()
  // Seeing Copy proves that the second menu is open. Without this wait the check for a missing
  // Stop could pass merely because no menu was there yet.
  await expect.element(page.getByRole('menuitem', { name: 'Copy' })).toBeVisible()
  expect(page.getByRole('menuitem', { name: 'Stop' }).query()).toBeNull()
  // Until here the stop was pending. Refusing it now must bring its message onto the page.
  end({ kind: 'not_allowed', message: 'You can’t stop it.' })
  await expect.element(page.getByText('You can’t stop it.')).toBeVisible()
  expect(stopRun).toHaveBeenCalledOnce()
})

test('what an agent shows has no key in it, and its menu opens all about it', async () => {
  const { tell } = showCards(({ agents }, commands) => (
    <ul>
      {agents.map((agent) => (
        <OverviewAgentRow key={agent.key} {...{ agent, commands }} mayStop={false} />
      ))}
    </ul>
  ))
  tell('agent.spawned', spawned)
  // The made-up token is 30 letters long; the row, and later the dialog, must keep the start of
  // the command and show the redaction.
  tell('agent.progress', { agent_id: 'w1', step: 1, label: `curl -H "authorization: Bearer ${'a'.repeat(30)}"` })
  await expect.poll(() => one('[data-agent-row] small')?.textContent).toMatch(/^curl .*redacted/)
  await button('Tests').click()
  await expect.element(page.getByRole('dialog', { name: 'Agent · Tests' })).toBeVisible()
  await expect.element(page.getByRole('dialog').getByText(/^curl .*redacted/)).toBeVisible()
})

test('a hidden task comes back, and the focus stays in the list', async () => {
  const suggestions = ['One', 'Two'].map((title) => ({ id: title, title, description: `Do ${title}.` }))
  const onHide = vi.fn()
  showInWindow(<SuggestedTasks {...{ suggestions, onHide }} />)
  await button('Hide').first().click()
  await expect.element(page.getByText('Do Two.')).toBeVisible()
  // The button that was pressed belonged to the first task, so focus must have moved into the one
  // that is left.
  expect(document.activeElement?.closest('[data-suggested-task="Two"]')).not.toBeNull()
  await button('Undo').click()
  await expect.element(page.getByText('Do One.')).toBeVisible()
  expect(onHide.mock.calls).toEqual([
    ['One', true],
    ['One', false],
  ])
})

test('linked sessions stand below who has started them, the most urgent first', () => {
  const session = (id: string, state: 'ready' | 'running' | 'needs-you') => ({ id, title: id, state, detail: null })
  // Given with the ready one first, so the expected `asks` before `done` shows that the list sorts
  // them.
  const started = [session('done', 'ready'), session('asks', 'needs-you')]
  showInWindow(<LinkedSessions sessions={[session('works', 'running'), { ...session('root', 'ready'), started }]} />)
  expect([...document.querySelectorAll<HTMLElement>('[data-session]')].map(({ dataset }) => dataset.session)).toEqual([
    ...['root', 'asks', 'done', 'works'],
  ])
  expect(textsOf('ul[aria-label="Started by root"] [data-session]')).toHaveLength(2)
})
