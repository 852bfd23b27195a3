import { expect, it } from 'vitest'
import type { GitStatus } from '#core/engine/git.ts'
import type { JobOperation } from '#core/engine/jobs.ts'
import type { EngineJob } from '#renderer/foundation/state/polled/resources.ts'
import { bringBackOutcomeText } from '#renderer/review/integrateActions/merge.ts'
import { conflictPrompt } from '#renderer/review/integrateActions/conflictPrompt.ts'
import type { IntegratePanelData } from './data.ts'
import { type Place, pullOf, trafficOf, workOf } from './facts.ts'
import { noMarks } from './useMarks.ts'
import { legsOf } from './Way.tsx'
import { pullRequestTitleFromBranch } from './words.ts'

const [main, tree] = ['/work', '/work/.ridavuz/worktrees/side']

const dataOf = (status: Partial<GitStatus>, { isMain = false, ahead = 1 } = {}): IntegratePanelData => ({
  status: {
    ...{ git_repo: true, workspace: tree, branch: 'side', head_oid: 'h', default_branch: 'main', files: [] },
    ...{ status_unavailable: false, detached: false, staged: 0, unstaged: 0, untracked: 0 },
    ...{ branches: ['main', 'side'], remotes: ['origin'] },
    ...status,
  },
  tree: {
    ...{ path: isMain ? main : tree, branch: 'side', head: 'h', main: isMain, managed: !isMain },
    ...{ locked: false, prunable: false },
  },
  ...{ repository: main, parentBranch: 'main', branches: [], scripts: null },
  preview: {
    ...{ kind: 'ready', path: tree, branch: 'side', head: 'h', detached: false, managed: true },
    ...{ counts: { staged: 0, unstaged: 0, untracked: 0 }, dirtyFiles: 0, ahead, behind: 0 },
    baseBranch: status.upstream ?? 'main',
  },
})

const file = { path: 'a', index: 'M', worktree: 'M', staged: true, status: 'modified' }

it.each<[string, IntegratePanelData, Parameters<typeof pullOf>[0], (string | null)[]]>([
  ['changes', dataOf({ files: [file] }), { kind: 'none' }, ['commit', 'commit_push', 'commit_push_pr']],
  ['commits that nobody has sent', dataOf({}), { kind: 'none' }, [null, 'push', 'pr']],
  ['nothing yet', dataOf({}, { ahead: 0 }), { kind: 'none' }, [null, null]],
  [
    'nothing yet on a branch of its own',
    dataOf({ upstream: 'origin/main', ahead: 0 }, { ahead: 0 }),
    { kind: 'none' },
    [null, null],
  ],
  [
    'everything sent',
    dataOf({ upstream: 'origin/side', ahead: 0 }, { ahead: 0 }),
    { kind: 'none' },
    [null, null, 'pr'],
  ],
  ['a code host out of reach', dataOf({}), { kind: 'unavailable', message: '' }, [null, 'push']],
  ['commits where there is no remote', dataOf({ remotes: [] }), null, [null, 'bring_back']],
  ['no remote in the first checkout', dataOf({ remotes: [] }, { isMain: true }), null, [null]],
])('goes on from %s', (_, data, lookup, kinds) => {
  const place = { hasRemote: data.status.remotes.length > 0, isMain: data.tree.main }
  const legs = legsOf(workOf(data), pullOf(lookup), { ...place, isBlocked: false, canBringBack: true })
  expect(legs.map(({ kind }) => kind)).toEqual(kinds)
})

it('has no way to go where the base itself is shown, and lists a file twice that was changed after it was staged', () => {
  expect(workOf(dataOf({ branch: 'main' }, { isMain: true })).hasWay).toBe(false)
  expect(workOf(dataOf({}, { isMain: true })).hasWay).toBe(true)
  const { staged, unstaged } = workOf(dataOf({ files: [file] }))
  expect([staged, unstaged]).toEqual([[file], [file]])
})

const operation = (more: Partial<JobOperation>) =>
  ({
    ...{ id: 'k', store_id: 's', thread_id: 'other', workspace: main, cwd: main, purpose: 'run', status: 'running' },
    ...{ job_id: 'j', job_status: null, exit_code: null, created_at_ms: 1, updated_at_ms: 1 },
    ...more,
  }) as JobOperation
const job = (cwd: string) => ({ id: 'j', threadId: 'other', status: 'Running', stale: false, cwd }) as EngineJob
const look = { ...job(tree), owner: 'client', background: false }
const ended = { status: 'completed', job_status: 'Completed', exit_code: 0, purpose: 'archive' } as const
const theirs = { workspace: tree, cwd: tree }

it.each<[string, Partial<Place>, { canRun: boolean; canRemove: boolean }]>([
  ['nothing', {}, { canRun: true, canRemove: true }],
  [
    'a server in the repository itself',
    { operations: [operation({})], jobs: { inside: [], around: [job(main)] } },
    { canRun: true, canRemove: false },
  ],
  [
    'a look at the code host',
    { operations: [operation({ ...theirs, purpose: 'command' })], jobs: { inside: [job(tree)], around: [job(tree)] } },
    { canRun: true, canRemove: true },
  ],
  [
    'a look that has just begun, and isn’t among the operations yet',
    { jobs: { inside: [look], around: [look] } },
    { canRun: true, canRemove: true },
  ],
  [
    'an earlier folder of that name, long put away',
    { operations: [operation({ ...theirs, ...ended })] },
    { canRun: true, canRemove: true },
  ],
  ['its own server', { jobs: { inside: [job(tree)], around: [job(tree)] } }, { canRun: false, canRemove: false }],
  ['another window', { marks: { ...noMarks, isBeingPutAway: true } }, { canRun: false, canRemove: false }],
  ['who knows what', { operations: null }, { canRun: false, canRemove: false }],
])('knows what can begin beside %s', (_, more, expected) => {
  const place = { threadId: 't', folder: tree, marks: noMarks, operations: [], jobs: { inside: [], around: [] } }
  expect(trafficOf({ ...place, ...more })).toMatchObject(expected)
})

it.each([
  ['vl/fix-the_lamp', null, 'Fix the lamp'],
  ['users/ada/feat/lamp', null, 'Lamp'],
  ['ridavuz/0a1b2c', 'Mend the lamp', 'Mend the lamp'],
  ['ridavuz/0a1b2c', null, 'Ridavuz 0a1b2c'],
])('calls the pull request of %s with %j %j', (branch, conversation, title) =>
  expect(pullRequestTitleFromBranch(branch, conversation)).toBe(title),
)

it('hands a conflict to the agent with all that git has said, but no secret', () => {
  const detail = 'CONFLICT in a.txt\nhttps://ada:hunter22@example.org/x.git'
  const { conflict } = bringBackOutcomeText('side', { kind: 'conflict', detail }, null)
  const words = conflictPrompt(conflict!)
  expect(words).toMatch(/^Bringing branch `side` back into `the main branch` hit .*\n\nCONFLICT in a\.txt\n/)
  expect(words).not.toContain('hunter22')
})
