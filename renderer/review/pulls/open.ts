/** Begins a conversation on a pull request, in a worktree that shows its branch. */
import type { PullRequestSummary } from '#core/records/pullRequests.ts'
import { composerStore, draftScope, rewritten } from '#renderer/foundation/kept/drafts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { openingOf } from '#renderer/sidebar/workspace/existing/choices.ts'
import type { WorkspaceNeeds } from '#renderer/sidebar/workspace/needs.ts'
import { setTrust } from '#renderer/sidebar/workspace/setup.ts'
import { pullRequests } from './load.ts'
import type { PullRequestRepository } from './types.ts'

/** What the agent is to do with it. */
export type PullRequestTask = 'review' | 'fix'

/** Why something wasn't done, and where one can go on. */
export interface PullsNote {
  text: string
  url?: string | null
}

export const isWebAddress = (url: string | null): url is string =>
  /^https?:\/\/./i.test(url ?? '') && URL.canParse(url!)

/** Whether it can be opened here. */
export const canOpenHere = ({ local }: PullRequestRepository, { crossRepository }: PullRequestSummary): boolean =>
  local && !crossRepository

function reasonToFix({ checks, review }: PullRequestSummary): string {
  if (checks.state === 'failing') return 'CI checks are currently failing.'
  if (review === 'changes_requested') return 'Changes have been requested in review.'
  return 'Inspect the branch changes and address any issues.'
}

/** For the agent, in its own language. */
export function pullRequestSessionPrompt(pull: PullRequestSummary, task: PullRequestTask): string {
  const { number, title, head, url } = pull
  const about = [`PR #${number}: ${title}`]
  if (head) about.push(`Branch: ${head}`)
  if (/^https:\/\//i.test(url ?? '')) about.push(`URL: ${url}`)
  const wanted =
    task === 'fix'
      ? `${reasonToFix(pull)} Inspect the diff on this worktree, fix the issues, and verify with tests.`
      : 'Inspect the diff on this worktree and summarize key risks, bugs, and suggested improvements.'
  return `${task === 'fix' ? 'Work on' : 'Review'} ${about.join('\n')}\n\n${wanted}`
}

const failed = (): PullsNote => ({ text: translate('pulls.open_failed') })

/** The folder that shows the branch; a note when there is none. */
async function folderOf(
  needs: WorkspaceNeeds,
  { root }: PullRequestRepository,
  { number, url }: PullRequestSummary,
): Promise<string | PullsNote> {
  const worktrees = needs.api.worktrees!
  const lookup = await worktrees.pullRequest(`${number}`, root)
  if (lookup.kind !== 'found') return failed()
  if (lookup.crossRepository) return { text: translate('pulls.fork_unsupported'), url }
  const opening = openingOf({ tab: 'pull', row: null, worktree: null, lookup })
  if (opening?.kind === 'folder') return opening.path
  if (opening?.kind !== 'attach') return failed()
  const told = await worktrees.attach(opening.source, root)
  if (told.kind === 'refused') return failed()
  // Others may have written it: it brings its own scripts and rules along.
  if (told.kind === 'attached') await setTrust(needs, told.path, false)
  return told.path
}

/**
 * Answers what the person must know of it, or null: mostly why there is no such conversation. What the agent is to do waits
 * in the composer, for the person to send.
 */
export async function openPullRequest(
  needs: WorkspaceNeeds,
  repository: PullRequestRepository,
  pull: PullRequestSummary,
  task: PullRequestTask | null,
): Promise<PullsNote | null> {
  const { app, state } = needs
  const isAwaited = app().waiting()
  try {
    const folder = await folderOf(needs, repository, pull)
    if (typeof folder !== 'string') return folder
    const threadId = await app().createIn(folder, { open: isAwaited() })
    if (!threadId) return { text: translate('workspace.thread_failed', { path: folder }) }
    if (task) {
      const draft = composerStore(draftScope(state().account.person?.id ?? null, threadId))
      draft.setState(rewritten(draft.getState(), { text: pullRequestSessionPrompt(pull, task) }))
    }
    // The sidebar tells the pull request of each worktree, and this one is new.
    void pullRequests.reload({ force: false })
    // A branch that was here before is brought forward where that can be. Else it may show other work than was asked for.
    const now = await needs.api.worktrees!.pullRequest(`${pull.number}`, repository.root)
    const isBehind = now.kind === 'found' && now.isBehind
    return isBehind ? { text: translate('pulls.behind', { branch: now.branch }) } : null
  } catch (error) {
    console.warn('[ridavuz] a pull request could not be opened', error)
    return failed()
  }
}
