/*
 * Starts a shell command that would take ten minutes and ends it the way the person does, by the
 * id of its row. The agent's call then answers with what was written so far, and its turn isn't
 * aborted.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { createFakeTurn } from '#engine/agent/fakeTurn.ts'
import { createToolbox } from '#engine/tools/toolbox.ts'
import { createFixture, type Fixture } from '#engine/workspace/fixture.ts'

let at: Fixture
beforeEach(() => {
  at = createFixture()
})
afterEach(() => at.remove())

it('ends one command of the agent for the person, and lets the agent go on', async () => {
  const { turn, rows } = createFakeTurn({ workspace: at.folder, prompt: '' })
  const tools = await createToolbox({ workspaces: at.workspaces, clock: systemClock }).toolsFor(turn)
  const shell = tools.find(({ name }) => name === 'exec_shell')!
  const said = shell.run({ id: 'call', input: { command: 'echo so far; sleep 600' }, turn })
  await expect.poll(() => rows[0]?.shown.at(-1)).toBe('so far')
  expect(at.workspaces.commands.stop('item_1')).toBe(true)
  expect((await said).text).toMatch(/^Stopped after [\d.]+ s\.\n\nso far$/)
  expect(turn.signal.aborted).toBe(false)
  // Polled, since the name leaves the map only after `ended` has resolved.
  await expect.poll(() => at.workspaces.commands.stop('item_1')).toBe(false)
})
