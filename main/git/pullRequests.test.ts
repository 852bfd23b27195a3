/*
 * Tries pull requests at three levels: the questions that a window asks, the command lines given
 * to `gh` with the readers of its answers, and the cache by itself. The first three tests each
 * build a git world of their own, so pull requests, sign-in and remembered answers don't pass from
 * one to the next. Within a test the order matters, because later steps rely on what was pushed,
 * signed out or remembered before. The last test needs no git: it ends each run by hand and moves
 * a test clock.
 */
import { expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import {
  createPullRequestArgs,
  mergeMethodsArgs,
  mergePullRequestArgs,
  pullRequestViewArgs,
} from '#core/pullRequests/queries.ts'
import { readMergeMethodsAnswer, readPullRequestView } from '#core/pullRequests/single.ts'
import type { GhAnswer } from '#core/records/pullRequests.ts'
import { createGitWorld } from '#tests/codeHost/hostGit.ts'
import { createGhCache } from './ghCache.ts'

test('pull requests of a repository, of the person, and one with its checks', async () => {
  const { ask, window, remote, host, main, home, ...world } = createGitWorld()
  // One check has failed and one still waits. The list sums them up as failing, so a pending check
  // doesn't hide the failure, while the detail below keeps a verdict for each.
  const checks = [
    { name: 'test', status: 'COMPLETED', conclusion: 'FAILURE' },
    { name: 'lint', status: 'QUEUED' },
  ]
  const number = remote.openPull({ title: 'Log in', head: 'login', files: { 'a.txt': 'two\n' }, checks })
  const own = { number, title: 'Log in', head: 'login', checks: { state: 'failing', total: 2 } }
  const list = await ask['vl:worktrees-pulls-repo'](window, null, null)
  expect(list).toMatchObject({
    ok: true,
    value: { viewer: 'ada', repo: 'ada/engine', pullRequests: [own], warning: null },
  })
  expect(await ask['vl:worktrees-pulls-account'](window, null)).toMatchObject({
    value: { pullRequests: [{ ...own, repo: 'ada/engine' }] },
  })
  // Passes the folder and the slug separately, since either alone can be enough.
  const detail = (repository: string | null, slug: string | null, force = false) =>
    ask['vl:worktrees-pull-detail'](window, number, repository, slug, { force })
  const known = { ok: true, value: { mergeable: 'MERGEABLE', checks: [{ verdict: 'failed' }, { verdict: 'pending' }] } }
  // Without a folder, the slug alone says which repository is meant.
  expect(await detail(null, 'ada/engine')).toMatchObject(known)
  // The slug is no valid name and is dropped, so the folder decides. This also fills the cache
  // under the same key that the question after signing out uses.
  expect(await detail(main, 'no slug')).toMatchObject(known)
  expect(await detail(null, null)).toEqual({ ok: false, problem: { kind: 'not_github' } })
  // The home folder is not one that this window may name, which is told before anything is asked
  // of the code host.
  expect(await detail(home, null)).toEqual({ ok: false, problem: { kind: 'refused' } })

  // What is known is told for a while; who asks again by hand gets the news.
  host.signOut()
  // Succeeds without a sign-in because the answer for this folder without a slug is still
  // remembered.
  expect(await detail(main, null)).toMatchObject(known)
  expect(await detail(main, null, true)).toEqual({ ok: false, problem: { kind: 'signed_out' } })
  expect(world.ghAccountLookup).toBe(true)
})

test('a pull request is found by number or address, with what there is of it here', async () => {
  const { ask, window, remote, worktree, host, git } = createGitWorld()
  const tree = worktree('login')
  const number = remote.openPull({ title: 'Log in', head: 'login', files: { 'a.txt': 'two\n' } })
  // The fork's branch has the same name as a branch here, which must not be enough to link the
  // two.
  const forked = remote.openPull({ title: 'Fork', head: 'main', fork: 'grace', files: { 'a.txt': 'three\n' } })
  const find = (text: string) => ask['vl:worktrees-pull-request'](window, text, null)
  const found = {
    kind: 'found',
    number,
    branch: 'login',
    crossRepository: false,
    worktree: tree,
    local: true,
    isBehind: true,
    remote: 'origin',
  }
  expect(await find(`#${number}`)).toMatchObject(found)
  // Neither the capitals in the address nor the page behind the number may matter.
  expect(await find(`https://github.com/Ada/Engine/pull/${number}/files`)).toMatchObject(found)
  // The number exists here, but the address names another repository, so it must not be looked up
  // in this one.
  expect(await find(`https://github.com/ada/other/pull/${number}`)).toEqual({ kind: 'unavailable', message: '' })
  // Brings the pushed commits into the worktree; with them the local branch is no longer behind.
  git(tree, 'pull', '-q', '--no-rebase', 'origin', 'login')
  expect(await find(`#${number}`)).toMatchObject({ ...found, isBehind: false })
  // Our own main isn't the fork's.
  expect(await find(`${forked}`)).toMatchObject({ branch: 'main', crossRepository: true, worktree: null })
  // Only a number or an address is taken, even though a pull request from this very branch exists.
  expect(await find('login')).toEqual({ kind: 'invalid' })
  host.signOut()
  expect(await find('1')).toEqual({ kind: 'unavailable', message: expect.stringContaining('gh auth login') })
})

test('the stand-in takes what pages will send it, from a new pull request to its merge', async () => {
  const { main, git, write, remote, gh } = createGitWorld()
  git(main, 'switch', '-q', '-c', 'login')
  write(main, { 'a.txt': 'two\n' })
  const wanted = { head: 'login', title: 'Log in', body: 'It’s time.' }
  // The branch exists only locally so far, and a pull request can't be opened before it is pushed.
  expect(gh(main, createPullRequestArgs(wanted))).toMatchObject({ exitCode: 1 })
  git(main, 'push', '-q', 'origin', 'login')
  // A branch without a pull request is an answer of its own, not a failure.
  expect(readPullRequestView('login', gh(main, pullRequestViewArgs('login')))).toEqual({ kind: 'none' })
  expect(gh(main, createPullRequestArgs(wanted)).output.trim()).toBe('https://github.com/ada/engine/pull/1')
  const seen = readPullRequestView('login', gh(main, pullRequestViewArgs('login')))
  expect(seen).toMatchObject({ kind: 'found', pr: { state: 'OPEN', mergeable: 'MERGEABLE', baseRefName: 'main' } })
  expect(readMergeMethodsAnswer(gh(main, mergeMethodsArgs))).toEqual(['squash', 'merge', 'rebase'])

  // Kept from before the next push, to try a merge that goes by an outdated state.
  const old = git(main, 'rev-parse', 'HEAD')
  write(main, { 'b.txt': 'more\n' })
  git(main, 'push', '-q', 'origin', 'login')
  // The merge names the commit that it expects as head. `old` has been overtaken by the push, so
  // this one is turned down, and the same call with the current commit goes through.
  expect(gh(main, mergePullRequestArgs(1, 'squash', old))).toMatchObject({ exitCode: 1 })
  expect(gh(main, mergePullRequestArgs(1, 'squash', git(main, 'rev-parse', 'HEAD')))).toMatchObject({ exitCode: 0 })
  expect(remote.git('show', 'main:b.txt')).toBe('more')
  // The squashed commit takes its subject from the pull request's title and number.
  expect(remote.git('log', '-1', '--format=%s', 'main')).toBe('Log in (#1)')
  expect(remote.pulls()).toMatchObject([{ number: 1, state: 'MERGED' }])
})

test('equal questions share a run, two run at once, and failures are forgotten', async () => {
  const clock = createTestClock()
  const call = createGhCache(clock)
  // Lists the runs in the order in which they were started, so `names` shows which questions led
  // to one and which were answered from memory or still wait.
  const runs: { name: string; end(ok: boolean): void }[] = []
  const ask = (name: string, force = false, kind: 'repo' | 'detail' = 'repo') =>
    call(
      [kind, name],
      force,
      () =>
        new Promise<GhAnswer<string>>((done) => {
          // A failure is a fulfilled answer too. Ending a run a second time does nothing, since a
          // promise settles once; the loops below that end all runs count on this.
          const end = (ok: boolean) => done(ok ? { ok, value: name } : { ok, problem: { kind: 'timeout' } })
          runs.push({ name, end })
        }),
    )
  // Moves no time, but lets the answers arrive and waiting runs start.
  const settle = () => clock.advance(0)
  const names = () => runs.map(({ name }) => name).join('')

  const [first, second] = [ask('a'), ask('a', true)]
  // Even a forced question joins a run that is still under way.
  expect(first).toBe(second)
  for (const name of ['b', 'c', 'd']) void ask(name)
  // Both places are taken by a and b, so c and d wait.
  expect(names()).toBe('ab')
  runs[1]!.end(false)
  await settle()
  // The end of b, though a failure, frees a place for c.
  expect(names()).toBe('abc')
  for (const run of runs) run.end(true)
  await settle()
  // d was started only after the loop had ended the others, so it needs an end of its own.
  runs.at(-1)!.end(true)
  await settle()
  expect(names()).toBe('abcd')
  void ask('a')
  void ask('b')
  // a is remembered and starts nothing; b had failed and is asked again.
  expect(names()).toBe('abcdb')
  await clock.advance(15_000)
  void ask('a')
  // After 15 seconds the answer for a is too old to be used.
  expect(names()).toBe('abcdba')
  for (const run of runs) run.end(true)
  await settle()

  // A list that is read anew makes its entries old.
  const one = ask('x', false, 'detail')
  runs.at(-1)!.end(true)
  await one
  void ask('c', true)
  void ask('x', false, 'detail')
  // The detail of x had just been answered, yet x runs again: the forced list of c, asked before
  // it, has made it old.
  expect(names()).toBe('abcdbaxcx')
})
