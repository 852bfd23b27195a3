/*
 * Checks how pull requests from repositories and from the account become one list, how the loader
 * keeps that list up to date, and what prompt the agent gets. Most loader tests go through `load`,
 * which gives each a store and a test clock of its own, and a host whose answers hang until the
 * test gives them. So a test decides in which order answers arrive. The one about other windows
 * uses the shared `PullRequestStore` instead. Lists are compared as the short strings that `told`
 * makes of them.
 */
import { expect, it, vi } from 'vitest'
import { createStore } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { createTestClock } from '#core/clock.ts'
import type { GhAnswer, PullRequestList } from '#core/records/pullRequests.ts'
import { type ThreadSummary, summaryOf } from '#renderer/foundation/state/summaries/summaries.ts'
import { pullRequestFoldersKey } from './findRepositories.ts'
import { cloneTarget } from './linkFolders.ts'
import { createPullRequestLoader } from './load.ts'
import { groupPullRequestsByAccount, mergePullRequestRepositories } from './merge.ts'
import { pullRequestSessionPrompt } from './open.ts'
import { noPullRequests, PullRequestStore } from './state.ts'
import { checks, listed, pull, repository, worktreesHost } from './testing/pulls.ts'
import type { PullRequestRepository } from './types.ts'

/**
 * Needs only an id and a workspace, since the cast hides from `summaryOf` that the other fields
 * are absent. What is in `more` wins, such as `archived` or `parent`.
 */
const thread = (id: string, workspace: string, more: Partial<ThreadSummary> = {}) => ({
  ...summaryOf({ id, workspace } as Parameters<typeof summaryOf>[0]),
  ...more,
})

/** As "name: 2 1 (state)". */
const told = (repositories: readonly PullRequestRepository[]) =>
  repositories.map(
    ({ name, root, pullRequests, state }) =>
      `${name ?? root}: ${pullRequests.map(({ number }) => number).join(' ')} (${state})`,
  )

it('makes one list of what repositories and the account say', () => {
  const view = { viewer: 'ada', folder: '/second', threadId: 't' }
  const unknown = pull(2, { checks: checks('unknown') })
  // `Ada/App` and `ada/app` differ only in their capitals and have to become one entry. The
  // account's `nobody` has no owner before a slash, and number 8 must not turn up in the result.
  const merged = mergePullRequestRepositories(
    [
      repository('/plain'),
      repository('/first', { name: 'Ada/App', pullRequests: [unknown] }),
      repository('/second', { name: 'ada/app', threadId: 'here', state: 'loading', pullRequests: [pull(1)] }),
      repository('/broken', { name: 'zoe/tool', state: 'problem', problem: { kind: 'timeout' } }),
    ],
    [
      pull(2, { repo: 'ada/app', title: 'Another title' }),
      pull(5, { repo: 'zoe/tool' }),
      pull(7, { repo: 'Bo/Docs' }),
      pull(8, { repo: 'nobody' }),
    ],
    view,
  )
  // Number 2 stands before 1 because it was updated a day later. One copy of `ada/app` is still
  // loading and `zoe/tool` had a timeout, yet both are ready here, as there is something to show.
  // `/plain` has no name and comes last.
  expect(told(merged)).toEqual([
    'ada/app: 2 1 (ready)',
    'Bo/Docs: 7 (ready)',
    'zoe/tool: 5 (ready)',
    '/plain:  (ready)',
  ])
  const [app, docs] = merged
  // `/second` leads although `/first` was given earlier: it is the folder in `view`. The
  // conversation comes from it too.
  expect(app).toMatchObject({ root: '/second', threadId: 'here', sourceRoots: ['/second', '/first'] })
  // The repository's own word counts, but for checks that only the other list knows.
  expect(app!.pullRequests[0]).toMatchObject({ title: 'Change 2', checks: { state: 'passing' } })
  // Known from the account alone, so there is no checkout: the root is made from the name as
  // written, the id from its small letters, and the conversation is the one in `view`.
  expect(docs).toMatchObject({ id: 'bo/docs', root: 'github:Bo/Docs', local: false, threadId: 't' })
  // `/plain` belongs to no account. Its group is kept with a count of 0, after the accounts.
  expect(groupPullRequestsByAccount(merged, view).map(({ id, pullCount }) => `${id} ${pullCount}`)).toEqual([
    ...['ada 2', 'bo 1', 'zoe 1', '__local__ 0'],
  ])
})

/**
 * A question that the loader has put and that still hangs. A null `root` means the account's list,
 * a null `after` the first page.
 */
interface Asked {
  root: string | null
  after: string | null
  answer(is: GhAnswer<PullRequestList>): void
}

function load(threads: ThreadSummary[] = [], more: Partial<HostApi> = {}) {
  const asked: Asked[] = []
  // Hands out the promise's own resolve function, so a question stays open until the test calls
  // `answer`, and it never rejects.
  const ask = (root: string | null, after?: string | null) =>
    new Promise<GhAnswer<PullRequestList>>((answer) => void asked.push({ root, after: after ?? null, answer }))
  const worktrees = worktreesHost({
    listAccountPullRequests: (options) => ask(null, options?.after),
    listRepoPullRequests: (root, options) => ask(root ?? null, options?.after),
  })
  const api = { worktrees, request: async () => ({ status: 404, body: null }), ...more } as unknown as HostApi
  const store = createStore(() => noPullRequests)
  const clock = createTestClock()
  const loader = createPullRequestLoader(store, clock)
  const request = { api, threads, scratchFolder: '/scratch', folder: '/work', folders: [] }
  return { store, clock, loader, request, asked, now: () => told(store.getState().repositories) }
}

it('shows each answer as it comes; one to an earlier question changes nothing', async () => {
  const { store, loader, request, asked, now } = load([
    thread('a', '/work'),
    thread('b', '/lib'),
    thread('c', '/scratch'),
  ])
  const first = loader.load(request)
  // Asked are `/work`, `/lib` and the account. The third conversation is in the scratch folder,
  // which adds no question.
  await vi.waitFor(() => expect(asked).toHaveLength(3))
  // Empties the array in place: the next wait for three then counts only the questions of the
  // second load.
  const late = asked.splice(0)
  const second = loader.load(request)
  await vi.waitFor(() => expect(asked).toHaveLength(3))
  for (const { answer } of late) answer(listed([pull(9)], { repo: 'old/news' }))
  await first
  expect([store.getState().status, now()]).toEqual(['loading', ['/work:  (loading)', '/lib:  (loading)']])

  // Picks a question by its root, so that answers can come in any order; null finds the account's.
  const of = (root: string | null) => asked.find((one) => one.root === root)!
  of('/work').answer(listed([pull(1)], { repo: 'ada/app' }))
  await vi.waitFor(() => expect(now()).toEqual(['ada/app: 1 (ready)', '/lib:  (loading)']))
  of('/lib').answer({ ok: false, problem: { kind: 'not_github' } })
  of(null).answer({ ok: false, problem: { kind: 'refused' } })
  await second
  // A refused account doesn't spoil the whole: the status is still ready, and the viewer is known
  // from the answer for `/work`.
  expect(store.getState()).toMatchObject({ status: 'ready', viewer: 'ada', accountProblem: { kind: 'refused' } })
  expect(now()).toEqual(['ada/app: 1 (ready)', '/lib:  (problem)'])
})

it('keeps what it shows while it asks again, and brings the next page once', async () => {
  const { store, loader, request, asked, now } = load()
  const page = { total: 3, hasNextPage: true, endCursor: 'next' }
  const whole = loader.load(request)
  await vi.waitFor(() => expect(asked).toHaveLength(2))
  for (const { root, answer } of asked.splice(0)) {
    answer(root ? listed([pull(3)], { repo: 'ada/app', page }) : listed([pull(4, { repo: 'bo/docs' })]))
  }
  await whole
  // Three calls at once, but a single question: the second finds the page already on its way, and
  // the account's list has no further page. The next line looks without waiting, so `loadMore` has
  // to ask before it first pauses.
  const more = [loader.loadMore('/work'), loader.loadMore('/work'), loader.loadMore(null)]
  expect(asked.map(({ root, after }) => `${root} ${after}`)).toEqual(['/work next'])
  asked.splice(0)[0]!.answer(listed([pull(1), pull(2)], { repo: 'ada/app' }))
  await Promise.all(more)
  const shown = ['ada/app: 3 2 1 (ready)', 'bo/docs: 4 (ready)']
  expect([now(), store.getState().loadingMore]).toEqual([shown, null])

  // Left unanswered on purpose, as the test looks at what is shown meanwhile. Only `ada/app` turns
  // to loading; `bo/docs` is known from the account alone.
  void loader.load(request)
  await vi.waitFor(() => expect(asked).toHaveLength(2))
  expect(now()).toEqual(['ada/app: 3 2 1 (loading)', shown[1]])
})

it('no longer lists what was merged, though the code host still names it for a while', async () => {
  const { loader, clock, request, asked, now } = load()
  // One full round in which the account names number 2 every time, as a code host does that lags
  // behind.
  async function loaded() {
    const whole = loader.load(request)
    await vi.waitFor(() => expect(asked).toHaveLength(2))
    for (const { root, answer } of asked.splice(0)) {
      answer(root ? listed([pull(1)], { repo: 'ada/app' }) : listed([pull(2, { repo: 'ada/app' })]))
    }
    await whole
    return now()
  }
  expect(await loaded()).toEqual(['ada/app: 2 1 (ready)'])
  // Takes number 2 out at once, without asking anyone. The round after it still brings number 2,
  // which must stay hidden.
  loader.settle({ root: '/work', number: 2 })
  expect(now()).toEqual(['ada/app: 1 (ready)'])
  expect(await loaded()).toEqual(['ada/app: 1 (ready)'])
  // It only waits in a queue: whoever looks later sees that.
  await clock.advance(60_000)
  expect(await loaded()).toEqual(['ada/app: 2 1 (ready)'])
})

it('hears from other windows what they have merged', async () => {
  PullRequestStore.setState({ repositories: [repository('/work', { pullRequests: [pull(2), pull(1)] })] })
  // A channel doesn't hear its own messages, but others of the same name do, even in the same
  // window. This second one therefore plays the other window.
  new BroadcastChannel('ridavuz:pull-requests').postMessage({ root: '/work', number: 1 })
  await vi.waitFor(() => expect(told(PullRequestStore.getState().repositories)).toEqual(['/work: 2 (ready)']))
})

it('asks nothing for a new window that has neither folder nor conversation', async () => {
  const { store, loader, request, asked } = load([thread('a', '/work', { archived: true }), thread('b', '/scratch')])
  // `request` names `/work` as its folder, so that has to be taken out. What is left is an
  // archived conversation and one in the scratch folder, and neither counts.
  await loader.loadOnce({ ...request, folder: null })
  expect([asked, store.getState().status]).toEqual([[], 'idle'])
})

it('looks into the same folders again only when there are others', () => {
  const key = (...threads: ThreadSummary[]) => pullRequestFoldersKey(threads, '/scratch', ['/lib'])
  const one = key(thread('a', '/work'))
  // Order, repeats and the scratch folder make no difference: this too comes down to `/work` and
  // `/lib`. The same holds below for archived conversations and for those with a parent.
  expect(key(thread('b', '/work'), thread('a', '/lib'), thread('c', '/scratch'))).toBe(one)
  expect(key(thread('a', '/work'), thread('d', '/old', { archived: true }), thread('e', '/x', { parent: 'a' }))).toBe(
    one,
  )
  expect(key(thread('a', '/other'))).not.toBe(one)
})

it('tells the agent what a pull request is about, and why it needs work', () => {
  // Both reasons apply here, and the failing checks are the one that is told.
  const failing = pull(7, { title: 'Say hello', checks: checks('failing'), review: 'changes_requested' })
  expect(pullRequestSessionPrompt(failing, 'fix')).toBe(
    'Work on PR #7: Say hello\nBranch: branch-7\nURL: https://github.com/ada/app/pull/7\n\nCI checks are currently failing. ' +
      'Inspect the diff on this worktree, fix the issues, and verify with tests.',
  )
  // Without a head there is no line for the branch, and an address that isn't https is left out of
  // the prompt.
  const bare = pull(7, { head: null, url: 'http://insecure.example' })
  expect(pullRequestSessionPrompt(bare, 'review')).toMatch(/^Review PR #7: Change 7\n\nInspect/)
})

it.each([
  ['C:\\Work\\', 'C:\\Work\\app'],
  ['/home/me/src', '/home/me/src/app'],
])('clones into %s as %s', (folder, target) => {
  // The owner is dropped, the folder's own kind of separator is kept, and one at its end isn't
  // doubled.
  expect(cloneTarget(folder, 'ada/app')).toBe(target)
})
