/**
 * What a person has said about lines of the changes and not sent yet. It lies beside the conversation's draft in the page
 * database: it outlives the page, all windows have the same, and it goes wherever the draft goes.
 */
import { createStore, type StoreApi } from 'zustand/vanilla'
import { lenient, orNull } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { firstLineOf } from '#renderer/composer/sending/takeBack.ts'
import type { Codec } from '#renderer/foundation/kept/binding.ts'
import { mergeLists } from '#renderer/foundation/kept/mergeLists.ts'
import { flushRecord, keep } from '#renderer/foundation/kept/records.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import { showUndoToast } from '#renderer/kit/toast/undoToast.ts'
import { cutSnippet, followLines, linesOf } from './follow.ts'
import { LineComment } from './types.ts'

const Comment = LineComment.extend({ id: z.string(), text: z.string().min(1) })

const Saved = z.object({
  comments: lenient(Comment),
  /** Which of them have left under which key. Nobody knows yet whether they arrived. */
  tried: orNull(z.object({ key: z.string(), ids: z.array(z.string()) })),
})
type Saved = z.infer<typeof Saved>

export type PendingReviewComment = Readonly<z.infer<typeof Comment>>

export interface PendingComments {
  comments: readonly PendingReviewComment[]
  tried: Saved['tried']
}

const longestText = 4000

const codec: Codec<PendingComments, Saved> = {
  parse: (value) => Saved.safeParse(value).data ?? null,
  encode: ({ comments, tried }) => (comments.length > 0 ? { comments: [...comments], tried } : null),
  restore({ comments, tried }, saved, before) {
    const isOwn = tried?.key !== before?.tried?.key
    return {
      comments: mergeLists(comments, saved?.comments ?? [], before?.comments ?? [], (comment) => comment),
      tried: isOwn ? tried : (saved?.tried ?? null),
    }
  },
  changed: (next, previous) => next.comments !== previous.comments || next.tried !== previous.tried,
}

const stores = new Map<string, StoreApi<PendingComments>>()

const recordOf = (scope: string) => `draft:${scope}:comments`

/** `scope` is the `draftScope` of person and conversation. */
export function pendingComments(scope: string): StoreApi<PendingComments> {
  let store = stores.get(scope)
  if (!store) {
    store = createStore<PendingComments>(() => ({ comments: [], tried: null }))
    stores.set(scope, store)
    keep(store, recordOf(scope), codec)
  }
  return store
}

export const savePendingComments = (scope: string): Promise<boolean> => flushRecord(recordOf(scope))

export function queuePendingComment(scope: string, { text, snippet, startLine, endLine, ...about }: LineComment): void {
  const said = text.trim().slice(0, longestText)
  if (!said) return
  const comment = {
    ...{ ...about, id: newOperationKey(), text: said },
    startLine: Math.min(startLine, endLine),
    endLine: Math.max(startLine, endLine),
    snippet: cutSnippet(snippet),
  }
  pendingComments(scope).setState(({ comments }) => ({ comments: [...comments, comment] }))
}

export function removePendingComments(scope: string, ids: readonly string[]): void {
  pendingComments(scope).setState(({ comments, tried }) => ({
    comments: comments.filter(({ id }) => !ids.includes(id)),
    tried: tried?.ids.every((id) => ids.includes(id)) ? null : tried,
  }))
}

/** For who doesn't want them any more, or has only pressed the wrong button. */
export function dropPendingComments(scope: string, dropped: readonly PendingReviewComment[]): void {
  const store = pendingComments(scope)
  const before = store.getState().tried
  removePendingComments(
    scope,
    dropped.map(({ id }) => id),
  )
  const text = dropped.map(({ text }) => firstLineOf(text)).join(' · ')
  showUndoToast(pageToasts, translate('queue.removed', { text }), () =>
    store.setState(({ comments, tried }) => ({ comments: [...dropped, ...comments], tried: tried ?? before })),
  )
}

/** Takes the comments on a file along with their lines. `text`: the file as it is now. */
export function movePendingComments(scope: string, path: string, text: string): void {
  const store = pendingComments(scope)
  const { comments } = store.getState()
  const lines = linesOf(text)
  const moved = comments.map((comment) => (comment.path === path ? followLines(comment, lines) : comment))
  if (moved.some((comment, at) => comment !== comments[at])) store.setState({ comments: moved })
}
