/*
 * Follows an agent's name from the conversation's own record to the list of runnable agents, and
 * then to the names kept in storage once that list is empty.
 */
import { beforeEach, expect, test } from 'vitest'
import { createFakeHost, ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { threadExecutor } from './executor.ts'
import { loadRunnableAgents } from './runnableAgents.ts'

beforeEach(() => localStorage.clear())

test('an agent keeps its name in older conversations when it can no longer run', async () => {
  const agent = { id: 'codex', name: 'Codex', state: 'installed', runnable: true }
  let agents = [agent]
  const { host } = createFakeHost(() => ok({ agents }))
  const executor = { kind: 'cli', agent_id: 'codex', agent_name: 'codex-cli', model: ' ' }
  const nameOf = () => threadExecutor({ executor })
  expect(nameOf()).toEqual({ kind: 'acp', key: 'acp:codex', id: 'codex', name: 'codex-cli' })
  await loadRunnableAgents(host, '1.0.0')
  agents = []
  // Another version empties the list and reads it anew. An empty answer stores no names, so
  // `Codex` from the first reading is still found.
  await loadRunnableAgents(host, '1.0.1')
  expect(nameOf()).toMatchObject({ name: 'Codex' })
  expect([threadExecutor({ executor: null }).kind, threadExecutor(undefined).kind]).toEqual(['native', 'unknown'])
})
