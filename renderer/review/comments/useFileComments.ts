/*
 * Gathers what an editor needs to know of one file's comments: marks for the queued ones, the one
 * being written, and the functions that queue, begin or drop one. Person and open conversation
 * make up the scope, and both the queued and the begun comments are looked up by it. Without a
 * scope `queue` is null, and `begin` and `drop` do nothing.
 */
import { useMemo } from 'react'
import { useStore } from 'zustand'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import type { DiffDocument } from '#renderer/foundation/workspace/diffDocument.ts'
import { dropBegunComment, keepBegunComment, useBegunComment } from './begun.ts'
import type { FileComments } from './types.ts'
import { type PendingReviewComment, pendingComments, queuePendingComment } from './pending.ts'

/** Null while no conversation is open: there is nobody to hear a comment. */
export function useCommentScope(): string | null {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const activeId = useApp(({ activeId }) => activeId)
  return activeId === null ? null : draftScope(person, activeId)
}

/**
 * A hook can't be left out of a render, so `useStore` gets this store where there is no scope.
 */
const noScope = pendingComments('')

export const usePendingComments = (scope: string | null): readonly PendingReviewComment[] =>
  useStore(scope === null ? noScope : pendingComments(scope), ({ comments }) => comments)

/** A comment stands at the first of its lines that is shown. */
export function pendingCommentMarks(
  comments: readonly PendingReviewComment[],
  path: string,
  { modifiedNumbers }: Pick<DiffDocument, 'modifiedNumbers'>,
): FileComments['marks'] {
  const counts = new Map<number, number>()
  for (const comment of comments) {
    if (comment.path !== path) continue
    const isMeant = (line: number | null) => line !== null && line >= comment.startLine && line <= comment.endLine
    const editorLine = modifiedNumbers.findIndex(isMeant) + 1
    if (editorLine > 0) counts.set(editorLine, (counts.get(editorLine) ?? 0) + 1)
  }
  return [...counts].map(([editorLine, count]) => ({ editorLine, count, pending: true }))
}

export function useFileComments(path: string, docs: DiffDocument | null): FileComments {
  const scope = useCommentScope()
  const comments = usePendingComments(scope)
  const begun = useBegunComment(scope, path)
  const marks = useMemo(() => (docs ? pendingCommentMarks(comments, path, docs) : []), [comments, path, docs])
  // Stays the same object while nothing in it changes; effects that depend on it would otherwise
  // run after every render.
  return useMemo(
    () => ({
      ...{ marks, begun },
      queue: scope === null ? null : (comment) => queuePendingComment(scope, comment),
      begin(comment) {
        if (scope !== null) keepBegunComment(scope, path, comment)
      },
      drop() {
        if (scope !== null) dropBegunComment(scope, path)
      },
    }),
    [scope, path, marks, begun],
  )
}
