/** What the person says about an artifact. For the model, and so in English. */
import type { ArtifactItem } from '#renderer/panes/artifacts/model/artifacts.ts'
import type { PendingReviewComment } from '#renderer/review/comments/pending.ts'

/** A fence that is longer than any inside. */
function inlineCode(text: string): string {
  const longest = Math.max(0, ...(text.match(/`+/g) ?? []).map(({ length }) => length))
  const fence = '`'.repeat(longest + 1)
  const blank = /^`|`$/.test(text) ? ' ' : ''
  return `${fence}${blank}${text}${blank}${fence}`
}

/** The lines of a comment are the sections of the artifact. */
export function reviewFeedbackMessage(title: string, comments: readonly PendingReviewComment[]): string {
  const lines = comments
    .toSorted((one, other) => one.startLine - other.startLine)
    .map(({ startLine, snippet, text }) => {
      const excerpt = snippet && ` (${inlineCode(snippet)})`
      return `- **Section ${startLine}**${excerpt}: ${text}`
    })
  return [`Review feedback on "${title.trim() || 'Artifact'}":`, '', ...lines].join('\n')
}

function referenceOf({ target, detail }: ArtifactItem): string | null {
  if ('path' in target) return target.path
  if ('url' in target) return target.url
  return 'branch' in target ? target.branch : detail
}

export function changeRequestMessage(artifact: ArtifactItem, text: string): string {
  const reference = referenceOf(artifact)
  return `Please update "${artifact.title}"${reference ? ` (${reference})` : ''}:\n\n${text.trim()}`
}

export const proceedMessage = (title: string): string => (title.trim() ? `Proceed with "${title.trim()}".` : 'Proceed.')
