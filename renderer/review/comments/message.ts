/** How comments reach the agent: all in one message, each with the lines that it is about. */
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import type { PendingReviewComment } from './pending.ts'

type Place = Pick<PendingReviewComment, 'path' | 'startLine' | 'endLine'>

/** Lines are told in plain digits, so that they can be looked up. */
export const pendingCommentRef = ({ path, startLine, endLine }: Place): string =>
  startLine === endLine
    ? translate('review.pending.line_ref', { path, line: `${startLine}` })
    : translate('review.pending.range_ref', { path, start: `${startLine}`, end: `${endLine}` })

export const quoted = (text: string): string =>
  text
    .trimEnd()
    .split('\n')
    .map((line) => `> ${line}`)
    .join('\n')

export function batchedReviewMessage(comments: readonly PendingReviewComment[]): string {
  const items = comments.map((comment, at) => {
    const head = `${at + 1}. ${pendingCommentRef(comment)}`
    const lines = comment.snippet.trimEnd() ? `\n${quoted(comment.snippet)}` : ''
    return `${head}${lines}\n\n${comment.text}`
  })
  return [translatePlural('review.pending.batched_header', comments.length), ...items].join('\n\n')
}
