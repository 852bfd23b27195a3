/** For tests: pull requests, and a host that lists them. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { CheckSummary, GhAnswer, PullRequestList, PullRequestSummary } from '#core/records/pullRequests.ts'
import type { PullRequestRepository } from '#renderer/review/pulls/types.ts'

/**
 * Sets the state alone. The counts stay 0 even for `failing`, so a test that reads them has to
 * spread its own over this.
 */
export const checks = (state: CheckSummary['state']): CheckSummary => ({
  ...{ state, passed: 0, failed: 0, pending: 0, unknown: 0, total: 0 },
})

/** Number 2 was changed later than number 1. */
export const pull = (number: number, more: Partial<PullRequestSummary> = {}): PullRequestSummary => ({
  ...{
    number,
    title: `Change ${number}`,
    url: `https://github.com/ada/app/pull/${number}`,
    draft: false,
    author: 'bo',
  },
  ...{ head: `branch-${number}`, crossRepository: false, headOwner: 'ada', headSha: `sha${number}`, base: 'main' },
  ...{ review: 'none', requested: [], checks: checks('passing') },
  updatedAt: new Date(Date.UTC(2026, 0, number)).toISOString(),
  ...more,
})

/**
 * The id follows the name: `Ada/App` gives `ada/app`, and without a name it is the root. `more`
 * comes last, so an `id` in it wins over both.
 */
export const repository = (root: string, more: Partial<PullRequestRepository> = {}): PullRequestRepository => ({
  ...{ id: more.name?.toLowerCase() ?? root, root, name: null, local: true, sourceRoots: [root], threadId: '' },
  ...{ worktrees: [], state: 'ready', problem: null, viewer: null, pullRequests: [], page: null },
  ...more,
})

/**
 * An answer that went well, with one page and no more to come. `more` goes into the value and
 * replaces whole fields, so a `page` must be given with all its parts.
 */
export const listed = (
  pullRequests: PullRequestSummary[],
  more: Partial<PullRequestList> = {},
): GhAnswer<PullRequestList> => ({
  ok: true,
  value: {
    ...{ viewer: 'ada', pullRequests, warning: null, page: { total: null, hasNextPage: false, endCursor: null } },
    ...more,
  },
})

type Worktrees = NonNullable<HostApi['worktrees']>

/** Every folder is a repository. What isn't given fails. */
export const worktreesHost = (more: Partial<Worktrees>): Worktrees => {
  // Names the asked folder itself as the repository, so two folders are never copies of one
  // another here. Null counts as `/work`.
  const inspect = async (folder: string | null) => ({
    ...{ repository: folder ?? '/work', worktrees: [], local: [], remote: [] },
  })
  return { inspect, ...more } as Worktrees
}
