/*
 * Shows the block that tells where work runs in a browser page and reads back what a person would
 * see. The first test opens it and compares its rows in order. The second tries several shapes of
 * agent and looks only at the heading line.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { AgentView } from '#renderer/foundation/thread/types.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { AgentExecutionFacts, ExecutionFacts } from './ExecutionFacts.tsx'

test('opens to what the work could touch, and says what nobody knows', async () => {
  // Says nothing of the desktop, so the last row below reads Unknown and not No access.
  const access = { commands: 'none', files: 'read', browser: 'allowed' } as const
  showInWindow(<ExecutionFacts location={null} workspace="/work" access={access} />)
  await page.getByText('Where it runs · Unknown computer').click()
  const facts = [...document.querySelectorAll('dl > div')].map((row) => [...row.children].map((one) => one.textContent))
  expect(facts).toEqual([
    ['Folder', '/work'],
    ['Commands', 'No access'],
    ['Files', 'Read-only'],
    ['Browser', 'Granted'],
    ['Desktop', 'Unknown'],
  ])
})

// An environment's name wins over the cloud flag, as Lab does.
test.each([
  [{ environment: 'Lab', cloud: true }, 'Lab'],
  [{ environment: null, cloud: true }, 'Cloud computer'],
  [{ environment: null, cloud: false, execution: { local: true, environment: null } }, 'This computer'],
])('an agent of %j worked on: %s', async (agent, place) => {
  showInWindow(<AgentExecutionFacts agent={agent as AgentView} />)
  await expect.element(page.getByText(`Where it runs · ${place}`)).toBeVisible()
})
