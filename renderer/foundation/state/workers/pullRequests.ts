import type { PullRequestSummary } from '#core/records/pullRequests.ts'

/** A repository with its open pull requests; all are known once `state` is 'ready'. */
export interface WorkerRepository {
  name: string | null
  root: string
  worktrees: readonly { path: string }[]
  /** The name under which the person is signed in at the code host. */
  viewer: string | null
  state: string
  pullRequests: readonly PullRequestSummary[]
}

export type BranchPull = { kind: 'open'; pull: PullRequestSummary } | { kind: 'none' } | { kind: 'unknown' }

/** The code host lists so many at once; there may be more. */
const fullPage = 30

const sameName = (a: string, b: string) => a.toLowerCase() === b.toLowerCase()

/** The open pull request of a branch. Somebody else's branch can have the same name in their own copy. */
export function pullRequestForBranch(
  repository: Pick<WorkerRepository, 'viewer' | 'state' | 'pullRequests'> | null | undefined,
  branch: string | null,
): BranchPull {
  if (!repository) return { kind: 'unknown' }
  const { viewer, state, pullRequests } = repository
  const candidates = pullRequests.filter(({ head }) => head === branch)
  const pull = candidates.find(
    ({ crossRepository, headOwner }) =>
      !crossRepository || (headOwner !== null && viewer !== null && sameName(headOwner, viewer)),
  )
  // So it stays while they are read anew.
  if (pull) return { kind: 'open', pull }
  if (state !== 'ready') return { kind: 'unknown' }
  if (!branch) return { kind: 'none' }
  const mayBeTheirs = candidates.some(({ headOwner }) => viewer === null || headOwner === null)
  return { kind: mayBeTheirs || pullRequests.length >= fullPage ? 'unknown' : 'none' }
}
