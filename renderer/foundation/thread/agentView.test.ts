/*
 * Builds agents from a blank record plus a few fields and checks what the view makes of them:
 * state and reason, steps with their durations, texts for usage, changes and pull requests, and
 * elapsed time. Most expectations are the English texts themselves, so a change of wording in the
 * locale breaks them too. Times come from the story's helper, which counts in seconds, while the
 * views answer in milliseconds.
 */
import { describe, expect, test } from 'vitest'
import {
  agentElapsedMs,
  agentState,
  agentView,
  changesSummary,
  pullRequestView,
  stepLabel,
  usageText,
} from './agentView.ts'
import { newThreadAgent } from './agents.ts'
import { timeOf } from './testing/story.ts'
import type { AgentCompletion, ThreadAgent } from './types.ts'

/**
 * A new agent isn't spawned, and would read as "starting" in each case; so this one is, unless the
 * fields say otherwise.
 */
const agentOf = (fields: Partial<ThreadAgent>): ThreadAgent => ({
  ...newThreadAgent('w1', 'w1'),
  spawned: true,
  ...fields,
})
/**
 * `more` is spread last, so a case can replace any default, even the status.
 */
const ended = (workerStatus: string, more: Partial<AgentCompletion> = {}): Partial<ThreadAgent> => ({
  completed: {
    ...{ limitKind: null, continuable: null, usage: null, stoppedBy: null, reason: null, fix: null, setupLog: null },
    ...{ workerStatus, confirmed: true, ...more },
  },
})

describe('An agent', () => {
  // The order of checks matters in several rows: `stopping` beats a waiting question, and a limit
  // kind turns "failed" from blocked into stopped. An interrupted agent can continue unless
  // `continuable` is plainly false; null, the default here, is no refusal.
  test.each<[agent: Partial<ThreadAgent>, state: string, reason?: string]>([
    [{ spawned: false }, 'starting'],
    [{}, 'running'],
    [{ waiting: ['a1'] }, 'needs_you'],
    [{ waiting: ['a1'], stopping: true }, 'stopping'],
    [ended('completed'), 'ready'],
    [ended('failed', { reason: 'No luck' }), 'blocked', 'No luck'],
    [ended('failed', { limitKind: 'wall_time' }), 'stopped', 'Time limit reached'],
    [ended('budget_exhausted'), 'stopped', 'Run limit reached'],
    [ended('interrupted'), 'can_continue'],
    [ended('interrupted', { continuable: false }), 'stopped'],
    [ended('vanished'), 'unconfirmed'],
  ])('%j is %s', (agent, state, reason = undefined) => {
    expect(agentState(agentOf(agent), true)).toEqual({ state, reason: reason ?? null })
  })

  test('doesn’t need who may not answer', () => {
    const agent = agentOf({ workerStatus: 'waiting_for_user' })
    expect([agentView(agent).state, agentView(agent, { canAnswer: false }).state]).toEqual(['needs_you', 'running'])
    // `toBe` asks for the very same object, so a view has to be kept for an agent that hasn't
    // changed.
    expect(agentView(agent)).toBe(agentView(agent))
  })

  test('tells its steps, and how long each took', () => {
    // The first step lasts from 1 to 3 seconds, thus 2000 ms, and the second from 3 to 7, thus
    // 4000. The third has no successor, so it has no duration until the agent ends at 8, which
    // gives 1000.
    const steps = [
      { n: 1, label: ' Cloned ', at: timeOf(1) },
      { n: 2, label: null, at: timeOf(3) },
      { n: 3, label: 'made_fix', at: timeOf(7) },
    ]
    const running = agentView(agentOf({ steps }))
    expect(running.steps).toEqual([
      { text: 'Cloned', state: 'done', durationMs: 2000 },
      { text: 'Step 2', state: 'done', durationMs: 4000 },
      { text: 'Making the fix', state: 'running', durationMs: null },
    ])
    const done = agentView(agentOf({ steps, endedAt: timeOf(8), ...ended('completed') }))
    expect(done).toMatchObject({ stepText: 'Made the fix', canStop: false })
    expect(done.steps[2]).toMatchObject({ state: 'done', durationMs: 1000 })
    // A label that isn't among the known steps comes back as it was, whichever tense is asked for.
    expect(stepLabel('Fed the otters', true)).toBe('Fed the otters')
  })

  test('shows where it works, for whom, and what it brought', () => {
    const url = 'https://github.com/ann/otters/pull/7'
    const changes = [{ path: 'a.ts', added: 1000, removed: 2 }]
    const dispatch = { environment: 'Lab', requester: { id: 'ben', name: 'Ben' }, changes, pr: { url, draft: true } }
    const view = agentView(agentOf({ title: 'The fix', profileId: 'release--notes', dispatch, ...ended('completed') }))
    // `result` is there only because the agent completed; in any other state it would be null.
    expect(view).toMatchObject({
      heading: 'Cloud agent · The fix',
      startedFrom: 'Started from Release notes · asked by Ben',
      pr: { repo: 'ann/otters', number: 7, state: 'draft' },
      result: { changed: { text: '1 file changed · +1,000 −2' }, pr: { url }, primary: { action: 'review_changes' } },
    })
  })
})

// Zero tokens still count as known, but a cost of zero is left out. 4000 millionths are $0.004,
// below a cent, and 12,345,678 round to $12.35.
test.each<[usage: object | null, text: string | null]>([
  [null, null],
  [{}, null],
  [{ input_tokens: 1000, output_tokens: 200 }, '1,200 total tokens'],
  [{ output_tokens: 5 }, 'Received · 5 tokens'],
  [{ input_tokens: 0, cost_microusd: 4000 }, 'Sent · 0 tokens · <$0.01'],
  [{ cost_microusd: 12_345_678 }, '$12.35'],
  [{ total_tokens: 7, cost_microusd: 0 }, '7 total tokens'],
])('%j was used: %s', (usage, text) => expect(usageText(usage)).toBe(text))

test('Lines are summed only where every file tells them', () => {
  expect(changesSummary([])).toBeNull()
  const files = [
    { path: 'a', added: 1, removed: 1 },
    { path: 'b', added: 2 },
  ]
  // One file without `removed` spoils that sum alone: added is still 1 + 2 = 3, but the text drops
  // the lines altogether.
  expect(changesSummary(files)).toMatchObject({ added: 3, removed: null, text: '2 files changed' })
})

test('A pull request is named by its record before its address', () => {
  const url = 'https://github.com/ann/otters/pull/7'
  expect(pullRequestView({ url, repository: 'ann/seals', draft: false })).toMatchObject({
    ...{ repo: 'ann/seals', number: 7, state: 'open' },
  })
  // With neither a record nor an address that can be read, nothing is guessed; a missing `draft`
  // leaves the state null and not "open".
  expect(pullRequestView({ url: 'https://elsewhere.org/7' })).toMatchObject({ repo: null, number: null, state: null })
})

test('An agent grows older until it ends', () => {
  expect(agentElapsedMs({ startedAt: null, endedAt: null }, 9)).toBeNull()
  expect(agentElapsedMs({ startedAt: 5, endedAt: null }, 9)).toBe(4)
  // An end before the start, 3 − 5, is held at zero.
  expect(agentElapsedMs({ startedAt: 5, endedAt: 3 }, 9)).toBe(0)
})
