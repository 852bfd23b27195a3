/** The work is over: its folder goes, then its conversation goes to the archive. The branch stays. */
import { samePath } from '#renderer/foundation/page/paths.ts'
import { threadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { patchThread } from '#renderer/foundation/threadActions/changes.ts'
import { hasOtherActiveThreadInWorktree } from '#renderer/foundation/threadActions/worktrees.ts'
import { readJobOperationStoreId } from '#renderer/foundation/workspace/engineCall.ts'
import { isRetryableJobFailure } from '#renderer/foundation/workspace/jobs/operations.ts'
import {
  claimOfThread,
  claimWorkspaceCommand,
  completeWorktreeCleanup,
  releaseWorkspaceCommand,
  withWorkspaceCommandLock,
} from '#renderer/foundation/workspace/marks/commandClaims.ts'
import { removeWorktree } from '#renderer/foundation/workspace/worktrees.ts'
import { jobsProblem } from './folderJobs.ts'
import { runArchiveScript } from './scripts.ts'
import { done, type IntegrateOutcome, integrateErrorText, inTheWay, problem, type Site } from './site.ts'

const archived = ({ branch }: Site) => done(translate('integrate.archived', { branch }))

/** The folder stays: somebody else made it, or works there. */
export async function archiveConversation(site: Site): Promise<IntegrateOutcome> {
  const isArchived = await patchThread(site.api, site.threadId, { archived: true })
  return isArchived ? archived(site) : problem(translate('integrate.uncertain'))
}

export async function archiveWorktree(site: Site, script: string | null): Promise<IntegrateOutcome | null> {
  const { api, threadId, storeId, tree, isHere } = site
  if (!storeId) return inTheWay()
  const busy = await jobsProblem(site, true)
  if (busy) return busy
  // Before the script: it may stop what another conversation there relies on.
  const summaries = threadSummaries(api)
  await summaries.reload()
  if (hasOtherActiveThreadInWorktree(summaries.store.getState().rows.values(), threadId, tree.path)) return inTheWay()
  const left = script === null ? null : await runArchiveScript(site, script)
  if (left === 'left') return null
  if (left) return left
  if (!isHere()) return problem(translate('integrate.uncertain'))
  const told = await withWorkspaceCommandLock(tree.path, () => remove(site, storeId, script !== null))
  return told.held ? told.value : inTheWay()
}

async function remove(site: Site, storeId: string, hasRunScript: boolean): Promise<IntegrateOutcome> {
  const { api, threadId, tree, isHere } = site
  const isSameStore = (await readJobOperationStoreId(api)) === storeId
  if (!isSameStore || !isHere() || !(await claimWorkspaceCommand(threadId, tree.path, storeId))) return inTheWay()

  const removal = await removeWorktree(api, tree.path, threadId)
  if (!removal.ok && !isRetryableJobFailure(removal)) {
    // After its script the folder is no longer what it was, and only putting it away is left.
    if (!hasRunScript) await releaseWorkspaceCommand(threadId, tree.path, storeId)
    const isDirty = removal.code === 'worktree_dirty'
    const text = isDirty ? translate('integrate.archive_dirty') : integrateErrorText(removal)
    return problem(text, removal.files.join('\n') || null)
  }
  const removed = removal.ok && samePath(removal.value.path, tree.path)
  const isComplete = await completeWorktreeCleanup(api, {
    ...{ threadId, workspace: tree.path, token: storeId, removed },
    isCurrent: isHere,
  })
  return isComplete ? archived(site) : inTheWay()
}

/** Ends what a page that was lost has begun. Answers whether there is nothing left to do. */
export async function finishArchive(site: Pick<Site, 'api' | 'threadId' | 'storeId' | 'isHere'>): Promise<boolean> {
  const { api, threadId, storeId, isHere } = site
  const claim = await claimOfThread(threadId)
  if (!claim || !storeId) return false
  const { workspace } = claim
  const told = await withWorkspaceCommandLock(workspace, () =>
    completeWorktreeCleanup(api, { threadId, workspace, token: storeId, isCurrent: isHere }),
  )
  return told.held && told.value
}
