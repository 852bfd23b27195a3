/** The open pull requests that this page knows of. One for all that it shows. */
import { createStore } from 'zustand/vanilla'
import { hookOf } from '#renderer/shell/stores/hook.ts'
import type { PullRequestStoreState } from './types.ts'

export const noPullRequests: PullRequestStoreState = {
  ...{ status: 'idle', viewer: null, repositories: [], loadedAt: null, loadingMore: null, loadMoreProblem: null },
  ...{ accountProblem: null, accountWarning: null, accountPage: null },
}

export const PullRequestStore = createStore<PullRequestStoreState>(() => noPullRequests)

export const usePullRequests = hookOf(PullRequestStore)
