/*
 * Checks how the work board merges conversations, agents, missions and approvals into one ordered
 * list. Small builders make rows, agents and missions with just the fields that matter, and the
 * shared `sources` are overridden one part at a time, so that a test shows only what it changes.
 * Agents go through the real `subagentRunOf`, which means its defaults are tested along with the
 * list.
 */
import { expect, test } from 'vitest'
import type { ListedApproval } from '#core/engine/asks.ts'
import type { WorkerRow } from '#renderer/foundation/state/workers/rows.ts'
import { buildWorkBoardItems, subagentGroup, subagentRunOf, type WorkBoardSources } from './work.ts'

const row = (id: string, state: WorkerRow['state'], more: Partial<WorkerRow> = {}) =>
  ({
    ...{ id, title: id, state, needsYou: state === 'needs_you', updatedAt: '2026-01-01', repository: 'site' },
    ...{ agent: { kind: 'native', key: 'native' }, computerId: null, shared: false, environment: null },
    ...more,
  }) as WorkerRow
/**
 * With no parent run, its `missionId` is its own id; tests that want a worker of a mission
 * override it afterwards.
 */
const agent = (id: string, status: string, more = {}) =>
  subagentRunOf({ spec: { worker_id: id, run_id: id }, owner_session_id: 'a', status, ...more })
const run = (id: string, status: string) => ({
  ...{
    id,
    name: id,
    status,
    tasks: 2,
    tasksDone: 1,
    workers: 2,
    coordinatorThreadId: 'a',
    updatedAt: null,
    taskNames: new Map(),
  },
})

const sources: WorkBoardSources = {
  sessions: [row('a', 'resting'), row('b', 'needs_you'), row('c', 'blocked', { needsYou: true })],
  agentRuns: [
    ...[agent('x', 'running'), { ...agent('w', 'running'), missionId: 'm' }],
    // A mission of another folder.
    ...[agent('y', 'running'), { ...agent('v', 'running'), missionId: 'y' }],
  ],
  fleetRuns: [run('m', 'paused'), run('n', 'failed')],
  approvals: [{ approval_id: 'p', tool_name: 'run_command', outcome: 'pending', thread_id: 'a' } as ListedApproval],
  ...{ filters: {}, sort: 'attention', pinnedIds: new Set(['fleet:m']) },
}
const idsOf = (more: Partial<WorkBoardSources>) => buildWorkBoardItems({ ...sources, ...more }).map(({ id }) => id)

test('what needs the person comes first, after what they have pinned; a mission’s workers are part of it', () => {
  // `fleet:m` leads only by its pin, as a paused mission is idle. `session:b` and `approval:p`
  // share the first group, and the dated one precedes the undated. `session:c` is blocked, so it
  // counts as failed although it needs the person.
  const all = ['fleet:m', 'session:b', 'approval:p', 'agent:x', 'agent:y', 'session:c', 'fleet:n', 'session:a']
  expect(idsOf({})).toEqual(all)
  // The pin doesn't save `fleet:m` from the filter.
  expect(idsOf({ filters: { status: 'attention' } })).toEqual(['session:b', 'approval:p', 'session:c', 'fleet:n'])
  // `agent:x` is gone too, though the conversation that owns it is in `site`.
  expect(idsOf({ filters: { repository: 'site' } })).toEqual(['session:b', 'session:c', 'session:a'])
  expect(idsOf({ filters: { environment: 'cloud' } })).toEqual([])
})

test('a mission calls the person where no row shows what its workers ask', () => {
  const asks = (id: string) => ({
    ...agent(`w${id}`, 'waiting_for_user', { pending_request: { id } }),
    missionId: 'm',
  })
  const groupOf = (ownerSessionId: string, asked: string[], approvals: ListedApproval[] = []) =>
    buildWorkBoardItems({
      ...{ ...sources, approvals },
      agentRuns: asked.map((id) => ({ ...asks(id), ownerSessionId })),
    }).find(({ id }) => id === 'fleet:m')?.group
  const approval = { approval_id: 'p', tool_name: 'write', thread_id: 'home' } as ListedApproval
  // No row has the id `home`, so the mission must call; `a` has a row, which is enough.
  expect(groupOf('home', ['q'])).toBe('needs_you')
  expect(groupOf('a', ['q'])).toBe('idle')
  expect(groupOf('home', ['p'], [approval])).toBe('idle')
  // The other one asks a question.
  expect(groupOf('home', ['p', 'q'], [approval])).toBe('needs_you')
})

test('an agent that asks needs the person, whatever it is said to do', () => {
  expect(subagentGroup(agent('x', 'running', { pending_request: {} }))).toBe('needs_you')
  expect(['timed_out', 'succeeded', 'who knows'].map((status) => subagentGroup(agent('x', status)))).toEqual([
    'failed',
    'ready',
    'idle',
  ])
})
