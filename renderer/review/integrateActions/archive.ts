/** The work is over: its folder goes, then its conversation goes to the archive. The branch stays. */
import { samePath } from '#renderer/foundation/page/paths.ts'
import { unsavedFiles } from '#renderer/foundation/slots.ts'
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
import { readIgnored, removeWorktree, terminalInTheWay } from '#renderer/foundation/workspace/worktrees.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { jobsProblem } from './folderJobs.ts'
import { runArchiveScript } from './scripts.ts'
import { done, type IntegrateOutcome, integrateErrorText, inTheWay, problem, type Site } from './site.ts'

const archived = ({ branch }: Site) => done(translate('integrate.archived', { branch }))

/** The folder stays: somebody else made it, or works there. */
export async function archiveConversation(site: Site): Promise<IntegrateOutcome> {
  const isArchived = await patchThread(site.api, site.threadId, { archived: true })
  return isArchived ? archived(site) : problem(translate('integrate.uncertain'))
}

/** `ignored` are files that git ignores, and that the person lets go. */
export async function archiveWorktree(
  site: Site,
  script: string | null,
  ignored: readonly string[] = [],
): Promise<IntegrateOutcome | null> {
  const { api, threadId, storeId, tree, isHere } = site
  if (!storeId) return inTheWay()
  const busy = await jobsProblem(site, true)
  if (busy) return busy
  const program = await terminalInTheWay(api, tree.path)
  if (program) return problem(program.message)
  const unsaved = await unsavedFiles((await api.state()).account.person?.id ?? null, tree.path)
  if (unsaved.length > 0) {
    const files = unsaved.map((path) => translate('common.pair', { a: path, b: translate('editor.unsaved') }))
    return problem(translate('integrate.archive_dirty'), files.join('\n'))
  }
  // Before the script: it may stop what another conversation there relies on.
  const summaries = threadSummaries(api)
  await summaries.reload()
  if (hasOtherActiveThreadInWorktree(summaries.store.getState().rows.values(), threadId, tree.path)) return inTheWay()
  const unseen = (await readIgnored(api, tree.path, threadId)).filter((path) => !ignored.includes(path))
  if (unseen.length > 0) return problem(translate('integrate.archive_ignored_kept'), unseen.join('\n'))
  const left = script === null ? null : await runArchiveScript(site, script)
  if (left === 'left') return null
  if (left) return left
  if (!isHere()) return problem(translate('integrate.uncertain'))
  // What the script itself has left there goes too.
  const given = script === null ? ignored : [...ignored, ...(await readIgnored(api, tree.path, threadId))]
  const told = await withWorkspaceCommandLock(tree.path, async () => {
    const isSameStore = (await readJobOperationStoreId(api)) === storeId
    if (!isSameStore || !isHere() || !(await claimWorkspaceCommand(threadId, tree.path, storeId))) return inTheWay()
    return (await remove(site, tree.path, storeId, given)) ?? archived(site)
  })
  return told.held ? told.value : inTheWay()
}

const reasons: Partial<Record<string, TextKey>> = {
  worktree_dirty: 'integrate.archive_dirty',
  worktree_ignored: 'integrate.archive_ignored_kept',
}

type Keeper = Pick<Site, 'api' | 'threadId' | 'storeId' | 'isHere'>

/** Under the lock, with the mark set. Null when folder and conversation are put away, else why not. */
async function remove(
  { api, threadId, isHere }: Keeper,
  workspace: string,
  token: string,
  ignored: readonly string[] = [],
): Promise<IntegrateOutcome | null> {
  const removal = await removeWorktree(api, workspace, threadId, ignored)
  if (!removal.ok && !isRetryableJobFailure(removal)) {
    await releaseWorkspaceCommand(threadId, workspace, token)
    // Without files, it is the commits of no branch that would be lost.
    const known = removal.files.length > 0 ? reasons[removal.code ?? ''] : undefined
    return problem(known ? translate(known) : integrateErrorText(removal), removal.files.join('\n') || null)
  }
  const removed = removal.ok && samePath(removal.value.path, workspace)
  const isComplete = await completeWorktreeCleanup(api, { threadId, workspace, token, removed, isCurrent: isHere })
  return isComplete ? null : inTheWay()
}

/**
 * Ends what a page that was lost has begun, however far it had come. `folder`: where the script for it has run, if there is
 * no mark yet. Answers null when there is nothing left to do.
 */
export async function finishArchive(site: Keeper, folder: string | null): Promise<IntegrateOutcome | null> {
  const { api, threadId, storeId, isHere } = site
  const workspace = (await claimOfThread(threadId))?.workspace ?? folder
  if (workspace === null || !storeId) return inTheWay()
  const told = await withWorkspaceCommandLock(workspace, async () => {
    const isMarked = (await claimOfThread(threadId)) ?? (await claimWorkspaceCommand(threadId, workspace, storeId))
    if (!isMarked) return inTheWay()
    const isGone = await completeWorktreeCleanup(api, { threadId, workspace, token: storeId, isCurrent: isHere })
    return isGone || !isHere() ? null : remove(site, workspace, storeId)
  })
  return told.held ? told.value : inTheWay()
}
