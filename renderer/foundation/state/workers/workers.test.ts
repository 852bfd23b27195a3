/*
 * Checks how conversations become worker rows and what boards make of them. The first tests take
 * the two building blocks alone: finding a branch's pull request, and merging a row's state with
 * its summary and ending. Then one set of conversations goes through buildWorkerRows once, at
 * module level, and the last two tests share the resulting `workers`. Changing a fixture therefore
 * shifts the expected rows as well as the filters, sort orders and counts.
 */
import { expect, test } from 'vitest'
import type { ThreadListing } from '#core/engine/threads.ts'
import type { PullRequestSummary } from '#core/records/pullRequests.ts'
import type { RosterRow } from '#renderer/foundation/state/conversations/types.ts'
import { rowStateOf, withSummaryRowState } from '#renderer/foundation/state/summaries/rowState.ts'
import { summaryOf } from '#renderer/foundation/state/summaries/summaries.ts'
import { countWorkerRows, filterWorkerRows, sortWorkerRows, summarizeWorkerRows } from './boards.ts'
import { pullRequestForBranch, type WorkerRepository } from './pullRequests.ts'
import { buildWorkerRows } from './rows.ts'

const pull = (head: string, more: Partial<PullRequestSummary> = {}) =>
  ({ head, crossRepository: false, headOwner: null, ...more }) as PullRequestSummary
const fork = (headOwner: string | null) => pull('fix', { crossRepository: true, headOwner })
/**
 * Heads are b0, b1 and so on, so none of them is ever the branch 'fix'.
 */
const others = (count: number) => Array.from({ length: count }, (_, at) => pull(`b${at}`))

// The owner of a fork is compared with the viewer regardless of case: 'Ann' matches 'ann'. When
// either of them is null, the answer is 'unknown' rather than 'none'. A list of 29 without the
// branch proves that there is no pull request, while 30 count as a full page that may have left it
// out.
test.each<[string, PullRequestSummary[], string | null, string]>([
  ['its own', [pull('fix')], 'ann', 'open'],
  ['from the person’s fork', [fork('Ann')], 'ann', 'open'],
  ['from somebody else’s fork', [fork('bo')], 'ann', 'none'],
  ['from nobody knows whose', [fork(null)], 'ann', 'unknown'],
  ['for nobody knows whom', [fork('bo')], null, 'unknown'],
  ['none of a few', others(29), 'ann', 'none'],
  ['none of a full page', others(30), 'ann', 'unknown'],
])('a branch whose pull request is %s', (_, pullRequests, viewer, kind) => {
  expect(pullRequestForBranch({ state: 'ready', viewer, pullRequests }, 'fix').kind).toBe(kind)
})

test('a branch keeps its pull request while the list is read anew', () => {
  // While loading, a match in the old list still counts, but a missing branch proves nothing yet.
  const reading = { state: 'loading', viewer: 'ann', pullRequests: [pull('fix')] }
  expect(pullRequestForBranch(reading, 'fix').kind).toBe('open')
  expect(pullRequestForBranch(reading, 'other').kind).toBe('unknown')
})

// The cases fix which source wins. Pending attention lifts a ready row only while `failed` is
// null; with false the row stays ready. A running row stays running, even against a failed turn, a
// failed status and a 'blocked' ending at once.
test.each([
  ['ready', null, { pendingAttention: 1 }, undefined, 'needs_you lantern'],
  ['ready', false, { pendingAttention: 1 }, undefined, 'ready ready'],
  ['resting', null, { status: 'queued' }, undefined, 'running live'],
  ['resting', null, { status: 'failed' }, undefined, 'blocked danger'],
  ['resting', true, {}, undefined, 'blocked danger'],
  ['ready', null, {}, null, 'resting null'],
  ['resting', null, {}, 'ready', 'ready ready'],
  ['running', true, { status: 'failed' }, 'blocked', 'running live'],
] as const)(
  'a %s row whose last turn failed: %s, with %j and the ending %s, is %s',
  (state, failed, known, ending, is) => {
    const summary = { pendingAttention: 0, status: null, ...known }
    const row = withSummaryRowState(rowStateOf(state), failed, summary, ending)
    expect(`${row.state} ${row.mark}`).toBe(is)
  },
)

const row = (id: string, more: Partial<RosterRow> = {}) =>
  ({ id, title: id, group: false, row: rowStateOf('resting'), computerId: null, needs: null, ...more }) as RosterRow
const summaries = (...all: object[]) => new Map((all as ThreadListing[]).map((one) => [one.id, summaryOf(one)]))

/**
 * 'home' and 'c' have no summary here. The turn in progress makes 'b' running although its roster
 * row rests, and its folder is the scratch folder, so it ends up with no workspace.
 */
const index = summaries(
  { id: 'a', workspace: '/repo/.ridavuz/worktrees/a', branch: 'fix', updated_at: '2026-01-02', model: 'm' },
  { id: 'b', workspace: '/scratch', latest_turn_status: 'in_progress', updated_at: '2026-01-03' },
  { id: 'old', archived: true },
  { id: 'x', workspace: '/plain', executor: { kind: 'acp', agent_id: 'codex', agent_name: ' Codex ', model: 'c-1' } },
)
const repository: WorkerRepository = {
  ...{ name: 'ann/repo', root: '/repo', worktrees: [{ path: '/repo/.ridavuz/worktrees/a' }] },
  ...{ viewer: 'ann', state: 'ready', pullRequests: [pull('fix')] },
}
/**
 * Its word also opens the `needs` of 'x' below, so that the row must come out with 'allow it'
 * alone.
 */
const waiting = { ...rowStateOf('needs_you') }
const workers = buildWorkerRows({
  conversations: [
    ...[row('home'), row('a'), row('b'), row('old'), row('x', { row: waiting, needs: `${waiting.word} · allow it` })],
    row('c', { group: true, computerId: 'vm', cloudFailure: { person: 'ann', kind: 'outcome', version: '1' } }),
  ],
  ...{ homeId: 'home', index, scratch: '/scratch', repositories: [repository] },
  ports: new Map([['/plain', [8080, 80, 8080]]]),
})

test('workers stand where they work, with what is known of the place', () => {
  // join writes null as nothing, which explains the double and trailing spaces in the expected
  // lines.
  const seen = workers.map(({ id, state, repository, pull, agent, ports, needs }) =>
    [id, state, repository, pull.kind, agent.key, 'ports' in ports ? ports.ports.join() : '', needs].join(' '),
  )
  expect(seen).toEqual([
    ...[
      'a resting ann/repo open native  ',
      'b running  unknown native  ',
      'x needs_you plain unknown acp:codex 80,8080 allow it',
    ],
    'c blocked  unknown unknown  ',
  ])
})

test('boards choose, count and sort them', () => {
  const ids = (list: { id: string }[]) => list.map(({ id }) => id).join('')
  // 'c' is blocked and wants attention too, but it runs on a computer 'vm' and so isn't local.
  expect(ids(filterWorkerRows(workers, { environment: 'local', status: 'attention' }))).toBe('x')
  expect(ids(filterWorkerRows(workers, { environment: 'cloud' }))).toBe('c')
  // By 'recent', b (January 3) precedes a (January 2); c and x have no time and come last. By
  // 'repository', 'ann/repo' precedes 'plain', and the rows without one, b and c, follow.
  expect(['attention', 'recent', 'name', 'repository'].map((sort) => ids(sortWorkerRows(workers, sort)))).toEqual([
    ...['xcba', 'bacx', 'abcx', 'axbc'],
  ])
  expect(summarizeWorkerRows(workers)).toMatchObject({ total: 4, running: 1, attention: 2, ready: 0 })
  // It has no computer, yet its environment makes it count among the cloud rows beside 'c': a
  // total of 2, of which the repository filter leaves 1.
  const extra = { state: 'running', needsYou: false, repository: 'ann/repo', computerId: null, environment: 'known' }
  const counted = countWorkerRows(workers, { environment: 'all', repository: 'repo' }, [extra])
  expect(counted.counts).toEqual({ all: 1, attention: 0, running: 1, ready: 0 })
  expect(counted.cloud).toEqual({ total: 2, count: 1, running: 1, attention: 0 })
  // The group 'c' has the agent key 'unknown', which isn't listed among the agents.
  expect(countWorkerRows(workers).agents.map(({ agent, count }) => `${agent.key} ${count}`)).toEqual([
    ...['native 2', 'acp:codex 1'],
  ])
})
