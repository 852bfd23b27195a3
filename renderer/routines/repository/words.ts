/** How repositories that are looked after, and their tickets, stand. */
import {
  MAINTAINER_ACTIVITIES,
  type MaintainerRepository,
  type MaintainerTicket,
} from '#renderer/foundation/maintainer/records.ts'
import { formatDollars } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { RowMark } from '#renderer/content/execution/runState.ts'

interface Standing {
  mark: RowMark
  text: string
}

/**
 * The order decides: a ticket waiting for the person comes before everything else, and a missing
 * app before the switch. An enabled repository without the app is therefore shown as not installed
 * and not as on.
 */
export function repositoryStateMark({ app, enabled }: MaintainerRepository, needsYou: boolean): Standing {
  if (needsYou) return { mark: 'needs-you', text: translate('state.needs_you') }
  if (!app.installed) return { mark: 'repository', text: translate('maintainer.not_installed_short') }
  return { mark: 'repository', text: translate(enabled ? 'maintainer.on' : 'maintainer.off') }
}

export function ticketStateMark({ state }: MaintainerTicket): Standing {
  if (state === 'needs_you') {
    const words = { state: translate('state.needs_you'), what: translate('maintainer.needs.limit_short') }
    return { mark: 'needs-you', text: translate('state.with', words) }
  }
  // The state itself serves as the mark and as the end of the text key, so a new ticket state
  // needs both a row mark and a text of that name.
  return { mark: state, text: translate(`state.${state}`) }
}

export const spentOf = (spent: number, limit: number): string =>
  translate('maintainer.spent_of', { spent: formatDollars(spent), limit: formatDollars(limit) })

/**
 * Parts that don't apply become false, undefined or empty and are filtered out before joining, so
 * no stray dots remain. Issue 7 without a result reads: #7 · Asked by aya · $2.00 of $2.00. The
 * step is told only while the ticket runs, and the spending is always there.
 */
export function ticketLine({ issue, state, step, result, requestedBy, spentUsd, limitUsd }: MaintainerTicket): string {
  return [
    issue != null && `#${issue}`,
    state === 'running' && step,
    result?.kind === 'draft_pr' && translate('maintainer.result.draft_pr', { n: result.number ?? '' }),
    result?.kind === 'not_reproduced' && translate('maintainer.result.not_reproduced'),
    requestedBy && translate('maintainer.asked_by', { name: requestedBy }),
    spentOf(spentUsd, limitUsd),
  ]
    .filter(Boolean)
    .join(' · ')
}

/**
 * The const assertions keep the keys as literal types, so translate can check them; as plain
 * strings they would lose that.
 */
export const activityWords = MAINTAINER_ACTIVITIES.map((activity) => ({
  activity,
  name: `maintainer.activity.${activity}` as const,
  line: `maintainer.activity.${activity}.line` as const,
}))

/** Each account once, as it was first written. */
export function uniqueLogins(logins: readonly string[]): string[] {
  const seen = new Set<string>()
  return logins
    .map((login) => login.trim())
    .filter((login) => {
      // The lower-case form is only for comparing, what is returned keeps its first spelling. From
      // Ab, ab with a blank before it, and an empty entry, only Ab is left.
      const key = login.toLowerCase()
      if (!key || seen.has(key)) return false
      seen.add(key)
      return true
    })
}

/** An account at the code host that isn't among them yet. */
export const isNewLogin = (login: string, logins: readonly string[]): boolean =>
  /^[a-z\d][a-z\d-]{0,38}$/i.test(login) && uniqueLogins([...logins, login]).length > uniqueLogins(logins).length

/** In dollars. */
export const limitRanges = { ticket: { min: 0.5, max: 50, step: 0.5 }, day: { min: 1, max: 500, step: 1 } } as const

export function areLimitsValid(ticket: number, day: number): boolean {
  // Both bounds count as within. NaN fails each comparison, so an emptied number field is never
  // valid.
  const isWithin = (value: number, { min, max }: { min: number; max: number }) => value >= min && value <= max
  return isWithin(ticket, limitRanges.ticket) && isWithin(day, limitRanges.day) && ticket <= day
}
