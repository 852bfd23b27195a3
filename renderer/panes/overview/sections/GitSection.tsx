/*
 * Sums up git in one heading without a body, which leads to the review where that can be opened.
 * The text comes either from the git status of a thread, with the window's branch until there is
 * one, or from the branch that the conversation's view reports. Both ways end in `GitSection`,
 * which renders nothing without a text.
 */
import type { ReactNode } from 'react'
import type { GitStatus } from '#core/engine/git.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { headText } from '#renderer/foundation/workspace/head.ts'
import { useOpenReview } from '#renderer/panes/overview/useOpenReview.ts'
import { useReviewGitStatus } from '#renderer/review/changes/useReviewGitStatus.ts'
import { OverviewSection } from './OverviewSection.tsx'

/** The branch, and how far it is from the one that it follows. `fallback` names it while git hasn't answered. */
export function gitSummaryText(status: GitStatus | null, fallback: string | null): string | null {
  const name = status ? headText(status) : fallback
  const { ahead, behind } = status ?? {}
  // Both counts or none: 2 ahead with `behind` missing gives null. Zeros are numbers, so 0 and 0
  // are still shown.
  const counts =
    typeof ahead === 'number' && typeof behind === 'number'
      ? translate('review.git.ahead_behind', { ahead: formatNumber(ahead), behind: formatNumber(behind) })
      : null
  // With only one half, that half stands alone: no status and the fallback "main" give "main".
  // With neither, the result is empty and the section hides.
  return name && counts ? translate('common.pair', { a: name, b: counts }) : name || counts
}

export function GitSection({ summary }: { summary: string | null }): ReactNode {
  const openReview = useOpenReview()
  if (!summary) return null
  return (
    <OverviewSection
      id="git"
      title={translate('overview.git')}
      aside={<bdi className="cut">{summary}</bdi>}
      onOpenPane={openReview && (() => openReview())}
    />
  )
}

export const ThreadGitSection = ({ threadId }: { threadId: string }): ReactNode => (
  <GitSection summary={useGitSummary(threadId)} />
)

export const ReportedGitSection = (): ReactNode => (
  <GitSection summary={useConversationPart(({ view }) => view.overview.sections.git?.branch ?? null)} />
)

/** Where a conversation works; null for the window's folder. */
export function useGitSummary(threadId: string | null): string | null {
  // This is the branch of the window's workspace, also when `threadId` names a conversation; it is
  // used only while there is no status.
  const branch = useApp(({ workspace }) => workspace?.branch ?? null)
  const { status } = useReviewGitStatus(threadId, true)
  return gitSummaryText(status, branch)
}
