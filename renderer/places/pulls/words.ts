/** How a pull request stands, for people. */
import type { CheckEntry, CheckSummary, GhProblem, PullRequestSummary } from '#core/records/pullRequests.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

export const checksWord = ({ state }: CheckSummary): string => translate(`pulls.checks_${state}`)

/** The marks that there are for states of work. Without checks there is none. */
export const checksMark: Partial<Record<CheckSummary['state'], string>> = {
  passing: 'ready',
  failing: 'blocked',
  pending: 'running',
}

export const verdictMark: Partial<Record<CheckEntry['verdict'], string>> = {
  passed: 'ready',
  failed: 'blocked',
  pending: 'running',
}

const reviews: Record<PullRequestSummary['review'], TextKey | null> = {
  approved: 'pulls.review_approved',
  changes_requested: 'pulls.review_changes',
  review_required: 'pulls.review_required',
  none: null,
}

export function reviewWord({ review }: PullRequestSummary): string | null {
  const key = reviews[review]
  return key && translate(key)
}

export const problemText = ({ kind }: GhProblem): string => translate(`pulls.problem_${kind}`)

const merges = ['clean', 'dirty', 'behind', 'unstable', 'blocked', 'draft', 'has_hooks'] as const

/** Whether it can be merged; null while the code host is still working that out. */
export function mergeStateWord(state: string | null, mergeable: string | null): string | null {
  const said = state?.trim().toLowerCase() ?? ''
  const known = merges.find((one) => one === said)
  if (known) return translate(`pulls.merge.${known}`)
  if (said && said !== 'unknown') return said.replaceAll('_', ' ')
  if (mergeable === 'MERGEABLE') return translate('pulls.merge.clean')
  return mergeable === 'CONFLICTING' ? translate('pulls.merge.dirty') : null
}
