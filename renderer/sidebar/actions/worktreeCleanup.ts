/** The copy of a repository that a conversation leaves behind, or no longer finds when it comes back. */
import type { WorktreeEntry } from '#core/records/worktrees.ts'
import { unsavedFiles } from '#renderer/foundation/slots.ts'
import { pathBaseName } from '#renderer/foundation/state/list/folders.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import {
  cleanupLinkedWorktree,
  findLinkedWorktreeForThread,
  hasOtherActiveThreadInWorktree,
  leaveWorktree,
} from '#renderer/foundation/threadActions/worktrees.ts'
import { readJobOperationStoreId } from '#renderer/foundation/workspace/engineCall.ts'
import { claimOfThread, completeWorktreeCleanup } from '#renderer/foundation/workspace/marks/commandClaims.ts'
import { readIgnored } from '#renderer/foundation/workspace/worktrees.ts'
import { pendingDeletes } from '#renderer/shell/actions/pendingDeletes.ts'
import { type ActionNeeds, reloadLists, summariesOf } from './needs.ts'

/** `linkThreadId` is null when the conversation no longer exists. */
export async function offerWorktreeCleanup(
  needs: ActionNeeds,
  workspace: string | null,
  threadId: string,
  linkThreadId: string | null,
  isStillValid = () => true,
): Promise<void> {
  const { api, marks } = needs
  const rows = summariesOf(needs).values()
  if (!workspace || !isStillValid()) return
  if (hasOtherActiveThreadInWorktree(rows, threadId, workspace, marks.getState().archived, pendingDeletes.getState())) {
    return
  }
  const worktree = await findLinkedWorktreeForThread(api, linkThreadId, workspace)
  if (!worktree || !isStillValid()) return
  const ignored = await readIgnored(api, worktree.path, linkThreadId)
  if (isStillValid()) offer(needs, worktree, linkThreadId, ignored)
}

const mostNamed = 4

/** `ignored` would go as well, and git has no copy of that. */
function offer(needs: ActionNeeds, worktree: WorktreeEntry, threadId: string | null, ignored: readonly string[]) {
  const branch = worktree.branch ?? pathBaseName(worktree.path)
  const more = ignored.length - mostNamed
  const files = [...ignored.slice(0, mostNamed), ...(more > 0 ? [`… +${more}`] : [])].join(', ')
  needs.toasts.add({
    title: translateLive('worktree.cleanup_offer', { branch }),
    ...(files && { description: translateLive('worktree.cleanup_ignored', { files }) }),
    actionProps: {
      children: translateLive('worktree.cleanup_action'),
      onClick: () => void remove(needs, worktree, branch, threadId, ignored),
    },
  })
}

async function remove(
  needs: ActionNeeds,
  worktree: WorktreeEntry,
  branch: string,
  threadId: string | null,
  ignored: readonly string[],
) {
  const { api, toasts } = needs
  const unsaved = await unsavedFiles((await api.state()).account.person?.id ?? null, worktree.path)
  if (unsaved.length > 0) return void toasts.add({ title: translateLive('integrate.archive_dirty') })
  const result = await cleanupLinkedWorktree(api, worktree, threadId, ignored)
  if (result.ok) {
    toasts.add({ title: translateLive('worktree.cleanup_done', { branch }) })
    await leaveWorktree(api, worktree.path)
    await reloadLists(needs)
  } else if (result.ignored.length > 0) {
    // Some of them have come since.
    offer(needs, worktree, threadId, [...ignored, ...result.ignored])
  } else if (result.dirty) toasts.add({ title: translateLive('integrate.archive_dirty') })
  else toasts.add({ title: result.message ?? translateLive('actions.not_done') })
}

/** For a conversation that is back from the archive. */
export async function warnOfMissingFolder({ api, toasts }: ActionNeeds, threadId: string, workspace: string) {
  // Not every host knows about worktrees.
  const preview = await api.worktrees?.preview?.(workspace).catch(() => null)
  if (preview?.kind !== 'missing') return
  toasts.add({ title: translateLive('engine.the_working_folder_is_unavailable'), description: preview.path })
  if (preview.registered !== false) return
  // Git no longer knows the worktree: a removal that was begun is over.
  const token = (await claimOfThread(threadId)) && (await readJobOperationStoreId(api))
  if (token) await completeWorktreeCleanup(api, { threadId, workspace, token, restored: true })
}
