/*
 * Decides whether an opened file may be written in and, if not, which text says why; the first
 * reason that applies wins.
 */
import { canWriteWorkspaceFiles } from '#renderer/foundation/workspace/files.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { samePath } from '#renderer/foundation/page/paths.ts'
import { isTooLongToEdit } from './kinds.ts'
import { type EditorFileState, isVersion } from './openFile.ts'
import type { EditorPlace } from './place.ts'

/** Null: one can write in it. */
export function whyReadOnly(
  { disk, keepsDrafts }: EditorFileState,
  place: EditorPlace,
  isDirty: boolean,
): TextKey | null {
  const { workspace, threadFolder, threadScopedWrites } = place
  // What is typed already must stay within reach.
  if (!keepsDrafts && !isDirty) return 'editor.draft_unavailable'
  // isShared stands after the spread, so it overrides whatever the place says about it.
  if (!canWriteWorkspaceFiles({ ...place, isShared: false })) {
    // Both folders must be known before they can count as different.
    const isElsewhere = !!threadFolder && !!workspace && !samePath(threadFolder, workspace)
    return isElsewhere && !threadScopedWrites ? 'editor.worktree_read_only' : 'editor.thread_read_only'
  }
  // Must come before the length is looked at, which needs a version.
  if (!isVersion(disk)) return 'editor.read_only'
  return isTooLongToEdit(disk) ? 'editor.too_large' : null
}
