/*
 * Checks that `bringBack` merges only what the person has seen. The fake host reports the present
 * state of the branch and the repository, while `site` holds the earlier one, and each case lets
 * one of them differ.
 */
import { expect, it, vi } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { GitStatus } from '#core/engine/git.ts'
import { createFakeHost, ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { bringBack } from './merge.ts'
import type { Site } from './site.ts'

const folder = { managed: false, locked: false, prunable: false, head: 'h' }

it.each<[string, { head?: string; home?: string }, boolean]>([
  ['as the person has seen it', {}, true],
  ['not when the agent has gone on', { head: 'new' }, false],
  ['not when the repository shows another branch by now', { home: 'release' }, false],
])('brings work home %s', async (_, { head = 'h', home = 'main' }, isDone) => {
  const status: GitStatus = {
    ...{ git_repo: true, status_unavailable: false, detached: false, branch: 'side', head_oid: head },
    ...{ staged: 0, unstaged: 0, untracked: 0, files: [], branches: [], remotes: [] },
  }
  const { host } = createFakeHost((_, line) =>
    line.includes('/v1/worktrees')
      ? ok({ repository: '/r', worktrees: [{ ...folder, path: '/r', branch: home, main: true }] })
      : ok(status),
  )
  // Having this on the host makes `bringBack` use it directly instead of running a job, and its
  // calls can be counted.
  const go = vi.fn(async () => ({ kind: 'ok', mode: 'ff', parentBranch: home }))
  const api = { ...host, worktrees: { bringBack: go } } as unknown as HostApi
  // The person always saw commit `h` here; a `head` of `new` exists only in what the host answers.
  const seen = { ...status, head_oid: 'h' }
  const site = { api, threadId: 't', branch: 'side', repository: '/r', parentBranch: 'main', status: seen }
  const outcome = await bringBack(site as unknown as Site, 'ff')
  // The count matters as much as the tone: a refusal has to come before the merge is called, not
  // after.
  expect([outcome?.tone, go.mock.calls.length]).toEqual(isDone ? ['done', 1] : ['problem', 0])
})
