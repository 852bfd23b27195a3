/** Words about a pull request, and those that it begins with. */
import type { GhPullRequestView } from '#core/pullRequests/single.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { capitalized } from '#renderer/foundation/texts/names.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { IntegratePanelData } from './data.ts'
import type { Work } from './facts.ts'

const own = /^users\/[^/]+\//i
const kind = /^(?:vl|feat|feature|fix|bugfix|hotfix|chore|docs|refactor|tests?|ci|perf)\//i

/**
 * The conversation's title wins only where the last part of the branch is six or more hex digits,
 * as in `users/ann/3fa9c1`. A title of nothing but spaces counts as none.
 */
export function pullRequestTitleFromBranch(branch: string, conversation: string | null): string {
  const name = branch.replace(/^refs\/heads\//, '').trim()
  const title = conversation?.trim()
  // Nobody has given it a name.
  if (title && /(?:^|\/)[0-9a-f]{6,}$/i.test(name)) return title
  // The order matters: both patterns match only at the start, so the `users/…/` part has to go
  // before the kind can be seen. `users/ann/feat/add-login_page` becomes `feat/add-login_page`,
  // then `add-login_page`, then `add login page`.
  const words = name
    .replace(own, '')
    .replace(kind, '')
    .replace(/[-_/\s]+/g, ' ')
    .trim()
  // A branch like `fix/` leaves no words, so its own name stands in.
  return capitalized(words) || name
}

/** Where a pull request can go. */
export const baseOptions = ({ parentBranch, branches }: IntegratePanelData, { base, branch }: Work): string[] =>
  [...new Set([base, parentBranch, ...branches])].filter((name): name is string => !!name && name !== branch)

export const checksText = ({ checks: { passed, failed, pending } }: GhPullRequestView): string =>
  passed + failed + pending === 0
    ? translate('pulls.checks_none')
    : translate('integrate.checks', {
        passed: formatNumber(passed),
        failed: formatNumber(failed),
        pending: formatNumber(pending),
      })
