/*
 * Runs the git calls against a fake host and compares both the requests that leave and the results
 * that come back. Most cases share one status and one scope, and `engine` builds a host that
 * answers from that status, so a case only names what differs. The later cases take failure
 * answers through `engineCall` itself and check the rules for branch names.
 */
import { expect, it } from 'vitest'
import type { GitStatus } from '#core/engine/git.ts'
import { type Answers, createFakeHost, lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { agentBranchName, isValidBranchPrefix } from './branches.ts'
import { engineCall } from './engineCall.ts'
import * as git from './git.ts'

/**
 * Head, index and revision carry different marks, so a request shows which guard built it. Only
 * `a` has a `rev` beginning with `c-`; `pathsGuard` refuses `b`.
 */
const status: GitStatus = {
  ...{ git_repo: true, status_unavailable: false, detached: false, branch: 'b', head_oid: 'h1' },
  ...{ index_token: 'i1', revision: 'r1', staged: 0, unstaged: 2, untracked: 0, branches: [], remotes: [] },
  ...{ branch_preconditions: true, named_push: true },
  files: [
    { path: 'a', index: ' ', worktree: 'M', staged: false, status: 'modified', rev: 'c-a' },
    { path: 'b', index: ' ', worktree: 'M', staged: false, status: 'modified', rev: 'x' },
  ],
}
/**
 * The space in the id makes the encoding visible as `%20` in the path.
 */
const scope = { threadId: 't 1', workspace: '/w', scoped: true }
type Host = ReturnType<typeof createFakeHost>['host']

function engine(now: Partial<GitStatus> = {}, answers?: Answers) {
  const current = { ...status, ...now }
  // A read answers with the status itself, a change with the status under `current`, which is
  // where `change` takes it from.
  return createFakeHost(answers ?? ((_, line) => ok(line.startsWith('GET') ? current : { ok: true, current })))
}

it.each<[string, (host: Host) => Promise<unknown>, string, object]>([
  [
    'stage',
    (host) => git.stageGitPaths(host, scope, status, ['a']),
    'stage',
    { paths: ['a'], expect: { files: { a: 'c-a' } } },
  ],
  ['stage all', (host) => git.stageAllGit(host, scope, status), 'stage', { all: true, expect: { revision: 'r1' } }],
  ['commit', (host) => git.commitGit(host, scope, status, 'm'), 'commit', { message: 'm', expect: { index: 'i1' } }],
  ['switch', (host) => git.switchGitBranch(host, scope, status, 'x', false), 'branch', { name: 'x', create: false }],
  ['push', (host) => git.pushGit(host, scope, status, '', true), 'push', { branch: 'b', set_upstream: true }],
])('sends with a %s what the person has seen, and whose checkout is meant', async (_, act, route, body) => {
  const { host, sent } = engine()
  expect(await act(host)).toMatchObject({ ok: true, value: { head_oid: 'h1' } })
  // The lists must be equally long, so this also proves that a single request went out. The row's
  // own `expect` is laid over the head: staging `a` expects `h1` together with `c-a`.
  expect(sent).toMatchObject([
    {
      path: `/v1/git/${route}?thread_id=t%201`,
      expectedWorkspace: '/w',
      body: { ...body, expect: { head: 'h1', ...('expect' in body ? (body.expect as object) : {}) } },
    },
  ])
})

const unborn = { ...status, head_oid: null }
const unknown = { ...status, status_unavailable: true }
/**
 * Without `named_push`, `pushGit` refuses unless an upstream is to be set, and then reads the
 * status again first.
 */
const plain = { ...status, named_push: false, branch_preconditions: false }

// `pathsGuard` stops at the first file it can't vouch for, hence `b` alone. Confirmed files are
// compared position by position, so the same two in another order are refused, and both are named.
it.each<[string, (host: Host) => Promise<unknown>, object]>([
  ['a file that nobody can name', (host) => git.stageGitPaths(host, scope, status, ['a', 'b']), { files: ['b'] }],
  ['a state that can’t be told', (host) => git.stageAllGit(host, scope, unknown), { files: [] }],
  ['a commit without an index', (host) => git.commitGit(host, scope, { ...status, index_token: null }, 'm'), {}],
  ['a push without a commit', (host) => git.pushGit(host, scope, unborn), {}],
  [
    'other files than were confirmed',
    (host) => git.discardGitPaths(host, scope, status, ['a', 'b'], { paths: ['b', 'a'] }),
    { files: ['a', 'b'] },
  ],
  [
    'an Engine that can’t keep to the conversation',
    (host) => git.readGitStatus(host, { ...scope, scoped: false }),
    { code: 'git_scope_unavailable' },
  ],
  [
    'a push that can’t name its branch',
    (host) => git.pushGit(host, scope, plain),
    { code: 'git_named_push_unavailable' },
  ],
])('sends nothing for %s', async (_, act, failure) => {
  const { host, sent } = engine()
  // -1 means never sent. The row comes last, so its own code replaces `unguarded`.
  expect(await act(host)).toMatchObject({ ok: false, status: -1, code: 'unguarded', ...failure })
  expect(sent).toEqual([])
})

it('doesn’t push what has come since, where a push can’t be bound to a commit', async () => {
  // The branch is `b` both times and only the head has moved, from `h1` to `h2`. The 409 is made
  // on this side, after the second read and before any POST.
  const { host, asked } = engine({ head_oid: 'h2' })
  expect(await git.pushGit(host, scope, plain, null, true)).toMatchObject({ status: 409, code: 'git_state_changed' })
  expect(asked('POST')).toEqual([])
})

// The limit is rounded down, then held between 1 and 500.
it.each([
  [0, '1'],
  [999, '500'],
  [12.7, '12'],
])('reads %s commits as %s', async (limit, asked) => {
  const { host, sent } = engine({}, () => ok({ commits: [] }))
  await git.readGitGraph(host, { ...scope, threadId: null }, limit)
  expect(sent[0]?.path).toBe(`/v1/git/graph?limit=${asked}`)
})

// A code at the top wins over the one inside `error`, while a message inside `error` would win
// over the top one. An `error` of 7 fits neither allowed shape, so the whole body is dropped, and
// `m` with it.
it.each([
  [lost, { status: 503, code: null, message: '' }],
  [
    { status: 404, body: { error: 'No repository' } },
    { status: 404, code: null, message: 'No repository' },
  ],
  [refusal(409, 'git_state_changed', 'Changed'), { status: 409, code: 'git_state_changed', message: 'Changed' }],
  [
    { status: 409, body: { code: 'top', error: { code: 'in' }, message: 'm', files: ['a'] } },
    { code: 'top', message: 'm', files: ['a'] },
  ],
  [
    { status: 400, body: { error: 7, message: 'm' } },
    { status: 400, code: null, message: '' },
  ],
  [ok(null), { status: 200, code: 'unreadable' }],
])('reads %j as a failure', async (answer, failure) => {
  const { host } = createFakeHost(() => answer)
  expect(await engineCall(host, 'GET /v1/git')).toMatchObject({ ok: false, ...failure })
})

// `.lock` is refused at the end of an inner part too, not just at the end of the name.
it.each([
  ['team/feature.x', true],
  ...['team//x', '.hidden', 'a..b', 'x.lock', 'x/y.lock/z', 'x.', ''].map((text): [string, boolean] => [text, false]),
])('takes %j for the beginning of branches: %s', (text, isValid) => expect(isValidBranchPrefix(text)).toBe(isValid))

// With a count of 1 the branch comes back untouched, spaces and slash included. With more, it is
// trimmed, loses its last slash and gets a suffix from the agent; `***` leaves nothing usable, so
// `agent` stands in.
it.each([
  [' feat/login/ ', 'Claude Code', 2, 'feat/login-claude-code'],
  ['feat', null, 2, 'feat-ridavuz'],
  ['feat', '***', 3, 'feat-agent'],
  [' feat/login/ ', 'x', 1, 'feat/login/'],
])('calls the branch %j of agent %s among %s %j', (branch, agent, count, name) =>
  expect(agentBranchName(branch, agent, count)).toBe(name),
)
