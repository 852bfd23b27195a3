/** Into the branch that a repository takes changes by: at the code host, or on this computer. */
import type { MergeMethod } from '#core/pullRequests/single.ts'
import type { BringBackMode, BringBackOutcome } from '#core/records/worktrees.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { bringBackBranch, parseBringBackOutput } from '#renderer/foundation/workspace/bringBack.ts'
import { readGitSummary } from '#renderer/foundation/workspace/gitSummary.ts'
import { isRetryableJobFailure } from '#renderer/foundation/workspace/jobs/operations.ts'
import { clearSettledJobIntent } from '#renderer/foundation/workspace/marks/jobIntents.ts'
import { listWorktrees } from '#renderer/foundation/workspace/worktrees.ts'
import { mergePullRequest } from './codeHost.ts'
import { runMarked } from './markedJob.ts'
import { done, type IntegrateOutcome, integrateErrorText, inTheWay, problem, type Site, saidBy } from './site.ts'
import { tellOfPullRequest } from './tell.ts'

export async function mergePull(site: Site, number: number, method: MergeMethod): Promise<IntegrateOutcome | null> {
  const told = await mergePullRequest(site, number, method)
  // Null means that nobody waits any more, and a `tone` marks a problem. Both go back as they are,
  // so only a merge that went through is told of.
  if (!told || 'tone' in told) return told
  // Not awaited: the person gets the answer without waiting for this.
  void tellOfPullRequest(site, number)
  return done(translate('integrate.merged', { number }))
}

export async function bringBack(site: Site, mode: BringBackMode): Promise<IntegrateOutcome | null> {
  const { api, threadId, branch, repository, parentBranch, status } = site
  // The agent may have gone on since, and what nobody has seen doesn't go anywhere. Nor does it go where nobody wanted it.
  const [now, trees] = await Promise.all([readGitSummary(api, threadId), listWorktrees(api, threadId)])
  if (!now.ok) return problem(integrateErrorText(now))
  if (!trees.ok) return problem(integrateErrorText(trees))
  // Without a main checkout in the list the left side is undefined, which equals neither a name
  // nor null, so the work stays where it is.
  const isSameHome = trees.value.worktrees.find(({ main }) => main)?.branch === parentBranch
  // The commit is compared as well as the branch name: new commits on the same branch would
  // otherwise go along unseen.
  if (!isSameHome || now.value.branch !== branch || now.value.head_oid !== status.head_oid) {
    return problem(translate('integrate.changed'))
  }
  // Both ways lead to the same kinds of outcome, so the text below is made in one place. `byJob`
  // may also answer with a finished problem, which has a `tone` where a merge outcome has a
  // `kind`.
  const outcome = api.worktrees ? await api.worktrees.bringBack(branch, repository, mode) : await byJob(site, mode)
  if (!outcome || 'tone' in outcome) return outcome
  return bringBackOutcomeText(branch, outcome, parentBranch)
}

/** For hosts that can't do it themselves. */
async function byJob(site: Site, mode: BringBackMode): Promise<BringBackOutcome | IntegrateOutcome | null> {
  const { api, threadId, repository, branch } = site
  // The mark on the folder keeps a second window from beginning a job there at the same time.
  const told = await runMarked(
    site,
    'command',
    (options) => bringBackBranch(api, threadId, repository, branch, options, mode),
    clearSettledJobIntent,
  )
  if (told.kind === 'left') return null
  if (told.kind === 'taken') return inTheWay()
  const { result } = told
  // A job that ran isn't yet a merge that worked: conflicts and refusals are read from its output
  // here.
  if (result.ok) return parseBringBackOutput(result.value)
  // This has to come before the general failure, because the merge may have happened even though
  // no answer came back.
  if (isRetryableJobFailure(result)) return problem(translate('integrate.run_unconfirmed'))
  // If the failure carries an operation, the general text is used; otherwise the error explains
  // itself.
  return problem(result.operation ? translate('integrate.failed') : integrateErrorText(result))
}

export function bringBackOutcomeText(
  branch: string,
  outcome: BringBackOutcome,
  /** The branch that the repository's first checkout shows. */
  parentBranch: string | null,
): IntegrateOutcome {
  switch (outcome.kind) {
    case 'ok': {
      const names = { branch, parentBranch: outcome.parentBranch }
      // The mode is part of the text's key: `ff` reads `integrate.bring_back_done_ff`. The
      // parent's name comes from the outcome, which says where the work really went.
      return done(translate(`integrate.bring_back_done_${outcome.mode}`, names))
    }
    case 'dirty_parent':
    case 'dirty_worktree':
      // An empty list of files joins to an empty string, which becomes null so that no blank
      // detail is shown.
      return problem(translate(`integrate.bring_back_${outcome.kind}`, { branch }), outcome.files.join('\n') || null)
    case 'merge_in_progress':
    case 'detached_parent':
    case 'same_branch':
      return problem(translate(`integrate.bring_back_${outcome.kind}`, { branch }))
    case 'not_fast_forward':
      return problem(translate('integrate.bring_back_not_ff', { branch }), saidBy(outcome.detail))
    case 'permission_denied':
      return problem(translate('integrate.bring_back_permission_denied', { branch }), saidBy(outcome.detail))
    case 'conflict': {
      const detail = saidBy(outcome.detail)
      // Kept beside the text so that `conflictPrompt` can build its request from it. That one
      // trims `detail`, so null has to become an empty string.
      const conflict = { branch, parentBranch, detail: detail ?? '' }
      return { ...problem(translate('integrate.bring_back_conflict', { branch }), detail), conflict }
    }
    // Any other kind gets the general failure text, with what was said as its detail.
    default:
      return problem(translate('integrate.failed'), saidBy(outcome.detail))
  }
}
