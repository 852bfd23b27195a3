/*
 * Runs dispatch cards in a real browser page, feeding them agent events and reading back what they
 * draw. Each test spawns a running agent through one helper, then presses buttons or sends a
 * completion event for the same agent and run.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { CommandOutcome } from '#renderer/foundation/thread/types.ts'
import { one, showCards, textsOf } from '#renderer/transcript/tools/testing/cards.tsx'
import { DispatchCard } from './DispatchCard.tsx'

/**
 * Spread into each event, so that a later one updates the card of the spawned agent.
 */
const agent = { agent_id: 'w1', run_id: 'r1', title: 'Tests · lost chunks' }
const button = (name: string) => page.getByRole('button', { name })

/**
 * Only stopRun is replaced; the other commands come from the test bench.
 */
function spawn(stopRun: () => Promise<CommandOutcome>, mayStop = true) {
  const talk = showCards(({ agents }, commands) =>
    agents.map((one) => (
      <DispatchCard key={one.key} agent={one} commands={{ ...commands, stopRun }} mayStop={mayStop} />
    )),
  )
  talk.tell('agent.spawned', { ...agent, worker_status: 'running' })
  return talk
}

test('a stop that fails says so on the card, until one works', async () => {
  const retry = vi.fn(async (): Promise<CommandOutcome> => ({ kind: 'stopping', message: null }))
  // The failed outcome brings its own retry, which the card must call instead of stopRun.
  spawn(async () => ({ kind: 'not_sent', message: 'Not sent.', retry }))
  await button('Stop').click()
  await button('Try again').click()
  // One retry, and its stopping outcome clears the alert.
  await expect.poll(() => [retry.mock.calls.length, one('[data-dispatch] [role="alert"]')]).toEqual([1, null])
})

test('it folds when the agent is done, keeps its links, and the focus follows the person’s toggle', async () => {
  const { tell } = spawn(vi.fn(), false)
  // Open because it runs; no Stop button, as mayStop is false.
  await expect.poll(() => textsOf('[data-dispatch] button')).toEqual(['Hide details', 'Open agent'])
  const issue = { title: 'Uploads', url: 'https://linear.app/team/issue/abc-123/uploads' }
  const pr = { title: 'Resume', url: 'https://github.com/acme/site/pull/7' }
  tell('agent.completed', { ...agent, worker_status: 'completed', dispatch: { issue, pr } })
  // Folded now: the issue shows as ABC-123, the key in its address put in capitals, not as its
  // title.
  await expect
    .poll(() => one('[data-dispatch]')?.textContent)
    .toMatch(/^Tests · lost chunks.*ABC-123acme\/site #7Resume/)
  await button('Tests · lost chunks').click()
  await expect.element(button('Hide details')).toHaveFocus()
  await button('Hide details').click()
  await expect.element(button('Tests · lost chunks')).toHaveFocus()
})

test('the setup log of an agent that is stuck is shown without secrets', async () => {
  const { tell } = spawn(vi.fn())
  // The words before the token must survive the redaction.
  const setup_log = { text: `clone with ghp_${'a'.repeat(30)}` }
  tell('agent.completed', { ...agent, worker_status: 'failed', setup_log })
  await button('Setup log').click()
  await expect.element(page.getByRole('dialog')).toHaveTextContent('clone with [redacted]')
})
