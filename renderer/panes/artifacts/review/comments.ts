/** What the person has said about an artifact and not sent yet. It is kept as comments on changes are; lines are sections. */
import { useStore } from 'zustand'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import type { ArtifactItem } from '#renderer/panes/artifacts/model/artifacts.ts'
import { keepBegunComment, useBegunComment, useBegunComments } from '#renderer/review/comments/begun.ts'
import { type PendingReviewComment, pendingComments } from '#renderer/review/comments/pending.ts'

/** Beside the draft of the conversation. */
export function useArtifactScope({ id }: ArtifactItem): string {
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const conversation = useApp(({ activeId }) => activeId)
  return `${draftScope(person, conversation ?? '')}:artifact ${id}`
}

export const useArtifactComments = (scope: string): readonly PendingReviewComment[] =>
  useStore(pendingComments(scope), ({ comments }) => comments)

/** Words that aren't finished: about a section, in place of a comment, or what should change. Null: none were begun. */
export const useBegunWords = (scope: string, about: string): string | null =>
  useBegunComment(scope, about)?.text ?? null

export const keepBegunWords = (scope: string, about: string, text: string | null): void =>
  keepBegunComment(scope, about, text === null ? null : { path: about, startLine: 1, endLine: 1, snippet: '', text })

export const aboutSection = (section: number): string => `section ${section}`

/** Sections about which words were begun, though the text doesn't go so far any more. One that is open may be empty. */
export const useWordsPastEnd = (scope: string, end: number, open: number | null): number[] =>
  useBegunComments(scope).flatMap(({ path, text }) => {
    const section = Number(/^section (\d+)$/.exec(path)?.[1] ?? 0)
    return section > end && (text || section === open) ? [section] : []
  })

/** Other words are another comment: the first ones may have left already. */
export function updateArtifactComment(scope: string, id: string, text: string): void {
  const rewrite = (comment: PendingReviewComment) =>
    comment.id === id ? { ...comment, id: newOperationKey(), text: text.trim() } : comment
  pendingComments(scope).setState(({ comments }) => ({ comments: comments.map(rewrite) }))
}
