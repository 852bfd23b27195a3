/** Open pull requests as this window knows them, by repository. */
import type { GhProblem, PullRequestPage, PullRequestSummary } from '#core/records/pullRequests.ts'
import type { WorktreeEntry } from '#core/records/worktrees.ts'

export interface PullRequestRepository {
  /** "owner/name" in small letters once that is known, else the root. */
  id: string
  /** Its first checkout, or "github:owner/name" where there is none on this computer. */
  root: string
  /** "owner/name", as the code host writes it. */
  name: string | null
  local: boolean
  /** The first checkouts of all its copies on this computer. */
  sourceRoots: readonly string[]
  /** The conversation in which commands about it can run; empty when there is none. */
  threadId: string
  worktrees: readonly WorktreeEntry[]
  state: 'ready' | 'loading' | 'problem'
  problem: GhProblem | null
  /** The name under which the person is signed in at the code host. */
  viewer: string | null
  pullRequests: readonly PullRequestSummary[]
  page: PullRequestPage | null
}

/** One that was merged from here. `root` is its repository's first checkout. */
export interface MergedPullRequest {
  root: string
  number: number
}

export interface PullRequestAccountGroup {
  /** The account in small letters, or `localGroup`. */
  id: string
  /** Null for repositories that belong to no account. */
  account: string | null
  repositories: readonly PullRequestRepository[]
  pullCount: number
}

export const localGroup = '__local__'

export interface PullRequestStoreState {
  /** `unsupported`: neither host nor Engine can look into folders. */
  status: 'idle' | 'loading' | 'ready' | 'unsupported'
  viewer: string | null
  repositories: readonly PullRequestRepository[]
  /** In ms. */
  loadedAt: number | null
  accountProblem: GhProblem | null
  accountWarning: 'saml' | 'partial' | null
  accountPage: PullRequestPage | null
  /** The list whose next page is on its way: "account", or a repository's root. */
  loadingMore: string | null
  loadMoreProblem: GhProblem | null
}
