/**
 * The host's own git, for the repository of a window: its worktrees, branches and pull requests, and the way of a branch
 * back home. Nothing is kept here; every call asks git afresh.
 *
 *   askGit.ts        how git is started, by whether the person trusts the folder
 *   repository.ts    which repository a window may use
 *   inventory.ts     what there is
 *   preview.ts       how one worktree stands
 *   attach.ts        a worktree for a branch
 *   bringBack.ts     a branch back into the first folder, by merge, squashBack.ts or rebaseBack.ts
 *   pullRequests.ts  pull requests at the code host; lookUp.ts finds the one that a person names
 */
import { join } from 'node:path'
import type { Handlers, WindowInvocation } from '#core/channels/types.ts'
import type { Clock } from '#core/clock.ts'
import type { Environment } from '#main/run/run.ts'
import type { Tools } from '#main/run/tool.ts'
import { ridavuzHome } from '#main/windows/folders.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createAskGit } from './askGit.ts'
import { createAttach } from './attach.ts'
import { createBringBack } from './bringBack.ts'
import { createInventory } from './inventory.ts'
import { createLookUp } from './lookUp.ts'
import { createPreview } from './preview.ts'
import { createPullRequests } from './pullRequests.ts'
import { createRepositories, type RepositoriesNeeds } from './repository.ts'
import { createTrustQuestion, type TrustNeeds } from './trust.ts'

export interface GitNeeds extends TrustNeeds, Omit<RepositoriesNeeds, 'askGit'> {
  clock: Clock
  environment: Environment
  tools: Tools
  /** The person's home folder. */
  home: string
  /** Whether the person lets their account at the code host be asked. */
  ghAccountLookup(): boolean
  logError(context: string, error: unknown): void
}

export type GitService = ReturnType<typeof createGitService>

export function createGitService(given: GitNeeds) {
  const settings = join(ridavuzHome(given.environment, given.home), 'git')
  const askGit = createAskGit({ ...given, isTrusted: createTrustQuestion(given), settings })
  const repositories = createRepositories({ ...given, askGit })
  const needs = { ...given, askGit, repositories }
  const { readWorktreeInventory, readHostedName, fetchRepository, pruneWorktrees } = createInventory(needs)
  const { previewWorktree } = createPreview(needs)
  const { attachWorktree } = createAttach(needs)
  const { bringBack } = createBringBack(needs)
  const { lookUpPullRequest } = createLookUp(needs)
  const pulls = createPullRequests(needs)

  return {
    readWorktreeInventory,
    handlers: {
      'vl:worktrees-inspect': readWorktreeInventory,
      'vl:worktrees-hosted': readHostedName,
      'vl:worktrees-fetch': fetchRepository,
      'vl:worktrees-prune': pruneWorktrees,
      'vl:worktrees-preview': previewWorktree,
      'vl:worktrees-attach': attachWorktree,
      'vl:worktrees-bring-back': bringBack,
      'vl:worktrees-pull-request': lookUpPullRequest,
      'vl:worktrees-pulls-account': (_, options) => pulls.accountPullRequests(options ?? {}),
      'vl:worktrees-pulls-repo': (window, repository, options) =>
        pulls.repoPullRequests(window, repository, options ?? {}),
      'vl:worktrees-pull-detail': (window, number, repository, slug, options) =>
        pulls.loadPullRequestDetail(window, number, repository, slug, options ?? {}),
    } satisfies Handlers<WindowContext, Extract<WindowInvocation, `vl:worktrees-${string}`>>,
  }
}
