import { expect, test } from 'vitest'
import { checkVerdict, summarizeCheckRollup, summarizeChecks } from './checks.ts'
import { parseAccountPullRequests, parseRepoPullRequests } from './lists.ts'
import { isRepoName, parsePullRequestRef, splitRepoName } from './names.ts'
import { readGhRun } from './problems.ts'
import { repoPullRequestsArgs } from './queries.ts'
import { parsePullRequestChecks, readMergeMethodsAnswer, readPullRequestView } from './single.ts'

test.each([
  ['IN_PROGRESS', 'SUCCESS', 'pending'],
  ['completed', 'neutral', 'passed'],
  ['COMPLETED', 'STALE', 'stale'],
  ['COMPLETED', 'PENDING', 'unknown'],
  ['', 'EXPECTED', 'pending'],
  [null, 'ERROR', 'failed'],
  ['NEW_WORD', '', 'unknown'],
])('a check that is %s and ended in %s is %s', (status, conclusion, verdict) => {
  expect(checkVerdict(status, conclusion)).toBe(verdict)
})

test('one word of the code host stands for the checks that it didn’t list', () => {
  const nodes = Array.from({ length: 30 }, () => ({ status: 'COMPLETED', conclusion: 'SUCCESS' }))
  const state = (word: string | null, totalCount: number | null = 45, listed = nodes) => {
    const summary = summarizeCheckRollup({ state: word, contexts: { totalCount, nodes: listed } })
    return `${summary.state} ${summary.total}`
  }
  expect([state('PENDING'), state('SUCCESS'), state(null), state('FAILURE', 30), state('PENDING', null)]).toEqual([
    'pending 45',
    'passing 45',
    'unknown 45',
    'failing 30',
    'passing 30',
  ])
  expect([state(null, 0, []), summarizeCheckRollup(null).state, summarizeChecks(null).total]).toEqual([
    'none 0',
    'unknown',
    0,
  ])
})

test.each<[text: string, number: number | null, repo: string | null]>([
  ['42', 42, null],
  [' #42 ', 42, null],
  ['https://github.com/ada/engine/pull/7/files?w=1#top', 7, 'ada/engine'],
  ['https://github.com/ada/engine/pull/7', 7, 'ada/engine'],
  ...['0', '42abc', '42/files', '12345678', 'http://github.com/a/b/pull/1', 'https://example.com/a/b/pull/1', ''].map(
    (text): [string, null, null] => [text, null, null],
  ),
])('“%s” names pull request %s', (text, number, repo) => {
  expect(parsePullRequestRef(text)).toEqual(number === null ? null : { number, repo })
})

test('a repository has an owner and a name', () => {
  expect(['a/b', ' a.b/c_d ', 'a', 'a/', '/b', 'a/b/c', '-a/b', 'a b/c'].filter(isRepoName)).toEqual([
    'a/b',
    ' a.b/c_d ',
  ])
  expect(splitRepoName(' ada / engine ')).toEqual({ owner: 'ada', repo: 'engine', full: 'ada/engine' })
  expect(splitRepoName('ada/')).toEqual({ owner: null, repo: 'ada/', full: null })
  expect(splitRepoName('a/b/c').owner).toBeNull()
})

const node = {
  number: 7,
  title: 'Say hello',
  url: 'http://insecure.example',
  isDraft: 'yes',
  headRefName: 'hello',
  reviewDecision: 'approved',
  repository: { nameWithOwner: 'ada/engine' },
  reviewRequests: { nodes: [{ requestedReviewer: { login: 'bo' } }, { requestedReviewer: { slug: 'core' } }, {}] },
  commits: { nodes: [{ commit: { statusCheckRollup: { contexts: { nodes: [{ state: 'PENDING' }] } } } }] },
}

test('a list keeps what can be read, and says when something is missing', () => {
  const search = {
    issueCount: 3,
    pageInfo: { hasNextPage: true, endCursor: 'has blanks' },
    nodes: [node, { ...node, number: 0 }, { ...node, commits: 'none' }, { ...node, repository: null }, null],
  }
  const list = parseAccountPullRequests(
    JSON.stringify({
      data: { viewer: { login: ' ada ' }, search },
      errors: [{ message: 'Resource protected by SAML' }],
    }),
  )
  expect(list).toMatchObject({
    viewer: 'ada',
    warning: 'saml',
    page: { total: 3, hasNextPage: false, endCursor: null },
  })
  expect(list!.pullRequests).toEqual([
    expect.objectContaining({
      repo: 'ada/engine',
      url: null,
      draft: false,
      review: 'approved',
      requested: ['bo', 'core'],
    }),
  ])
  expect(list!.pullRequests[0]!.checks.state).toBe('pending')
  expect(parseAccountPullRequests('{"data":{"search":null}}')).toBeNull()
  expect(parseRepoPullRequests('<html>')).toBeNull()
})

test('a run that failed still counts when it brought a list with errors', () => {
  const pullRequests = { nodes: [node] }
  const output = JSON.stringify({ data: { repository: { pullRequests } }, errors: [{ message: 'Something' }] })
  const answer = readGhRun({ exitCode: 1, output, errors: 'gh: Something' }, parseRepoPullRequests)
  expect(answer).toMatchObject({ ok: true, value: { warning: 'partial', repo: null } })
  expect(answer.ok && answer.value.pullRequests[0]).not.toHaveProperty('repo')
})

test.each([
  [127, '', { kind: 'missing' }],
  [4, 'To get started, please run:  gh auth login', { kind: 'signed_out' }],
  [1, 'gh: Bad credentials (HTTP 401)', { kind: 'signed_out' }],
  [1, 'no git remotes found', { kind: 'not_github' }],
  [1, 'lost https://ada:hunter22@example.com', { kind: 'unavailable', message: 'lost https://[redacted]@example.com' }],
  [0, '', { kind: 'unavailable', message: '' }],
])('a run that ends with %s and “%s” is told as %o', (exitCode, errors, problem) => {
  expect(readGhRun({ exitCode, output: '', errors }, () => null)).toEqual({ ok: false, problem })
})

test('only a cursor of the code host’s own kind is sent back to it', () => {
  expect(repoPullRequestsArgs('Y3Vyc29y==').slice(-2)).toEqual(['-f', 'after=Y3Vyc29y=='])
  for (const after of [null, 'a b', 'x'.repeat(513)]) expect(repoPullRequestsArgs(after)).toHaveLength(8)
})

test('checks come with their verdicts; without any, nobody knows', () => {
  const checks = [
    { name: 'test', conclusion: 'STALE', status: 'COMPLETED', url: 'ftp://x' },
    { name: 'lint', conclusion: 'SUCCESS' },
  ]
  const read = (value: unknown) => parsePullRequestChecks(JSON.stringify({ mergeable: 'MERGEABLE', checks: value }))
  expect(read(checks)).toMatchObject({
    mergeable: 'MERGEABLE',
    headSha: null,
    checks: [{ verdict: 'stale', url: null, workflow: '' }, { verdict: 'passed' }],
    summary: { state: 'unknown', unknown: 1, passed: 1 },
  })
  expect([read([])!.summary.state, read(null)!.summary.state, read('x')!.checks]).toEqual(['none', 'unknown', null])
})

test('the pull request of a branch is that of no other branch', () => {
  const view = { number: 1234, url: 'u', title: 't', state: 'OPEN', headRefName: 'other' }
  const run = (over: object) => ({ exitCode: 0, errors: '', output: JSON.stringify({ ...view, ...over }) })
  expect(readPullRequestView('1234', run({}))).toEqual({ kind: 'none' })
  const statusCheckRollup = [
    { status: 'IN_PROGRESS' },
    { state: 'FAILURE' },
    { status: 'COMPLETED', conclusion: 'SKIPPED' },
  ]
  expect(readPullRequestView('a', run({ headRefName: 'a', statusCheckRollup }))).toMatchObject({
    kind: 'found',
    pr: { number: 1234, checks: { passed: 1, failed: 1, pending: 1 } },
  })
  const none = { exitCode: 1, output: '', errors: 'No open pull requests found for branch "a"' }
  expect(readPullRequestView('a', none)).toEqual({ kind: 'none' })
  expect(readPullRequestView('a', { ...none, errors: 'no network' })).toEqual({
    kind: 'unavailable',
    message: 'no network',
  })
})

test('all ways of merging are offered until the repository forbids some', () => {
  const methods = (exitCode: number, output: string) => readMergeMethodsAnswer({ exitCode, output, errors: '' })
  expect(methods(0, '{"squashMergeAllowed":false,"rebaseMergeAllowed":false}')).toEqual(['merge'])
  expect([methods(1, '{"squashMergeAllowed":false}'), methods(0, '')].map(({ length }) => length)).toEqual([3, 3])
})
