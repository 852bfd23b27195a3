/*
 * Checks how agents are sorted into blocked, ready, linked and rolled-up groups, and how a tree is
 * built from who started whom. The agents come from told story events read through `threadView`,
 * so the tests depend on that path as well as on the grouping. Short lines of text describe each
 * case.
 */
import { expect, test } from 'vitest'
import { createStory } from '#renderer/foundation/thread/testing/story.ts'
import { threadView } from '#renderer/foundation/thread/view.ts'
import { groupOverviewAgents, linkedAgentTree } from './agentGroups.ts'

/**
 * Taken once, so that all groupings here use the same moment.
 */
const now = Date.now()
const none: ReadonlySet<string> = new Set()

/** Each "id parent status". */
function agentsOf(...lines: string[]) {
  // `two mission_1 failed` becomes run `two` of agent `atwo` under `mission_1`. Each agent is
  // first told as running, and one without a status stays so; "-" stands for no parent.
  const story = createStory()
  story.start()
  for (const line of lines) {
    const [id = '', parent, status] = line.split(' ')
    const agent = { agent_id: `a${id}`, run_id: id, title: id, ...(parent !== '-' && { parent_run_id: parent }) }
    story.tell('agent.spawned', { ...agent, worker_status: 'running' })
    if (status) story.tell('agent.completed', { ...agent, worker_status: status })
  }
  return threadView(story.state).agents
}

test('a mission’s workers stand below its name, and only those who are at work', () => {
  const agents = agentsOf('mission_1 -', 'one mission_1', 'two mission_1 failed', 'three mission_1 completed')
  const shown = groupOverviewAgents(agents, now, { hasWorkspaceChanges: true, expanded: none })
  expect(shown.blocked.map(({ title }) => title)).toEqual(['two'])
  expect(shown.linked).toEqual([])
  expect(shown.rollups.map(({ initiative, total }) => [initiative, total])).toEqual([['mission_1', 2]])
  expect(shown.count).toBe(2)
})

test('who failed no longer needs anybody once their part is begun again', () => {
  const tries = agentsOf('mission_1 -', 'one mission_1 failed', 'two mission_1 failed', 'again mission_1')
  // Two parts may have one name.
  const [mission, one, two, again] = tries.map((agent) => ({ ...agent, title: 'Wings' }))
  // `again` follows `one` by agent id. All four share a title, so a match by name would clear
  // `two` as well, which must stay blocked.
  const agents = [mission!, one!, two!, { ...again!, follows: one!.agentId }]
  const shown = groupOverviewAgents(agents, now, { hasWorkspaceChanges: false, expanded: none })
  expect(shown.blocked.map(({ agentId }) => agentId)).toEqual(['atwo'])
  expect(shown.count).toBe(1)
})

test('agents that name each other as who has started them are shown once', () => {
  // `a` and `b` form a ring, and `c` hangs on `a`. A walk up the parents would not end by itself;
  // one root, `b`, is expected with `a` below it.
  const agents = agentsOf('a b', 'b a', 'c a')
  const [root, ...others] = linkedAgentTree(agents, now)
  expect(others).toEqual([])
  expect([root!.title, root!.started!.map(({ title }) => title)]).toEqual(['b', ['a']])
})

test('what changed in the folder belongs to the first that has told of none, and never to a worker', () => {
  const agents = agentsOf('mission_1 - completed', 'one mission_1 completed', 'two - completed')
  // Runs the same agents with nothing but the flag changed, so a difference in the result comes
  // from the flag.
  const ready = (hasWorkspaceChanges: boolean) =>
    groupOverviewAgents(agents, now, { hasWorkspaceChanges, expanded: none }).ready.map(({ title }) => title)
  // `two` is also completed and has no parent, yet only the earlier `mission_1` gets the changes;
  // without changes nobody is ready.
  expect([ready(true), ready(false)]).toEqual([['mission_1'], []])
})
