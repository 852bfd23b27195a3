/** The files that one call has changed, line by line, each with a way back. */
import { type ReactNode, useMemo } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { CallChanges } from '#core/engine/git.ts'
import { workspaceRelativePath } from '#renderer/foundation/page/workspaceRelativePath.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { useThreadFolder } from '#renderer/foundation/state/useThreadFolder.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { firstChangedLine } from '#renderer/foundation/workspace/hunks.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { DiffCounts } from '#renderer/shell/pieces/DiffCounts.tsx'
import { ActionButton } from '#renderer/transcript/notices/ActionButton.tsx'
import { isUnread } from './captures.ts'
import { FilePath } from './ChangesCard.tsx'
import styles from './changes.module.css'
import { DiffHunkList } from './DiffHunkList.tsx'
import { canRevert, revertFile } from './revertFile.ts'
import { useCaptures } from './useCaptures.ts'
import { useWays } from './useWays.ts'

interface ToolChangesViewProps {
  api: HostApi
  threadId: string
  turnId: string
  /** Of the call. */
  toolUseId: string
}

/**
 * Shows one of three things: placeholders until there is an answer, a single sentence if the call
 * changed nothing, or the files with whatever remark the state calls for.
 */
export function ToolChangesView({ api, threadId, turnId, toolUseId }: ToolChangesViewProps): ReactNode {
  useLocale()
  // The captures are asked for by list, here with a single call. The memo keeps the same array
  // between renders until one of the ids changes.
  const calls = useMemo(() => [{ turn: turnId, call: toolUseId }], [turnId, toolUseId])
  const captured = useCaptures(api, threadId, calls)
  // One call was asked about, so its answer is the first entry; as long as that is empty, the
  // placeholders stand in.
  const changes = captured.changes[0]
  if (!changes) {
    return (
      // biome-ignore lint/a11y/useSemanticElements: a group of lines, not of fields
      <div role="group" aria-busy aria-label={translate('composer.menu_loading')} className={styles.diffs}>
        <Skeleton shape="text" width="40%" />
        <Skeleton shape="text" width="60%" />
      </div>
    )
  }

  const { state, files, truncated } = changes
  // Nothing was changed only if the list is also complete. An empty list that was truncated goes
  // on to the view below, which says that files are left out.
  if (state === 'captured' && files.length === 0 && !truncated)
    return (
      <p role="status" className={styles.remark}>
        {translate('tool.changes_none')}
      </p>
    )
  // The state becomes part of the text's key: 'unavailable' gives 'tool.changes_unavailable'.
  // Changes that count as unread get the message of a failed load instead, whatever their state.
  // Below, 'captured' shows no remark, 'unavailable' shows one without a button, and the others
  // can be tried again.
  const problem = isUnread(changes) ? 'review.load_failed' : (`tool.changes_${state}` as const)
  return (
    <div className={styles.diffs} data-tool-diff="">
      {problem !== 'tool.changes_captured' && (
        <p role="status" className={styles.remark}>
          {translate(problem)}
          {problem !== 'tool.changes_unavailable' && (
            <Button variant="ghost" data-size="compact" onClick={captured.retry}>
              {translate('action.try_again')}
            </Button>
          )}
        </p>
      )}
      {files.map((file) => (
        <FileChange key={file.path} api={api} threadId={threadId} file={file} />
      ))}
      {truncated && <p className={styles.remark}>{translate('tool.changes_files_truncated')}</p>}
    </div>
  )
}

interface FileChangeProps {
  api: HostApi
  threadId: string
  /**
   * Taken from the type of the list, so it follows the Engine's own description of a file.
   */
  file: CallChanges['files'][number]
}

/**
 * One file with its header and its diff. What the header offers depends on where the file lies and
 * whose conversation it is: review and discard need a local one, the way to the editor doesn't.
 */
function FileChange({ api, threadId, file }: FileChangeProps): ReactNode {
  const { path, added = null, removed = null, diff = null, diff_truncated } = file
  // Null for a path that has no place in the thread's folder. Then there is no way to the editor
  // or to the review, and the path is plain text.
  const inside = workspaceRelativePath(path, useThreadFolder(threadId))
  // A conversation with an id of its own is a shared one, whose files are on another computer.
  const isLocal = useConversationPart(({ state }) => state.conversationId === null)
  const refreshChanges = useApp(({ refreshChanges }) => refreshChanges)
  const { toEditor, toReview } = useWays()
  // Serves both the name in the header and the line numbers of the diff. As null it turns both
  // into plain text, since `DiffHunkList` makes its numbers buttons only if it gets a callback.
  const openAt = inside !== null && toEditor ? (line: number | null) => toEditor(inside, line) : null
  // Null if the diff has no such line; the file is then opened without one, and the tooltip is the
  // path alone.
  const line = firstChangedLine(diff)

  // The message goes back to the button that ran this. The list of changes is refreshed only after
  // success, and the button doesn't wait for it.
  async function revert() {
    const { isDone, message } = await revertFile(api, threadId, file)
    if (isDone) void refreshChanges()
    return message
  }

  // Several files can stand below each other with the same buttons, so the spoken name adds the
  // path to the word.
  const named = (word: string) => translate('common.pair', { a: word, b: path })
  const discard = translate('review.git.discard_btn')
  return (
    <section aria-label={path}>
      <header>
        {openAt ? (
          <button
            type="button"
            className={styles.name}
            title={line === null ? path : translate('editor.jump_line', { path, line })}
            data-tool-diff-open={inside}
            onClick={() => openAt(line)}
          >
            <FilePath path={path} />
          </button>
        ) : (
          <span className={styles.name}>
            <FilePath path={path} />
          </span>
        )}
        <DiffCounts added={added} removed={removed} />
        {isLocal && inside !== null && toReview && (
          <Button
            variant="ghost"
            data-size="compact"
            aria-label={named(translate('changes.review'))}
            data-tool-diff-review={inside}
            onClick={() => toReview(inside)}
          >
            {translate('changes.review')}
          </Button>
        )}
        {isLocal && canRevert(file) && (
          <ActionButton action={{ label: discard, run: revert }} aria-label={named(discard)} data-file-revert={path} />
        )}
      </header>
      <DiffHunkList path={path} patch={diff} truncated={diff_truncated === true} onJumpLine={openAt} />
    </section>
  )
}
