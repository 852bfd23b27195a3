/*
 * Turns what the organization's records and refusals hold into words for the screen: messages,
 * roles, names, initials and dates. Each function works alone and keeps no state. Missing names
 * and unknown refusals get a general wording, while a date that can't be read becomes an empty
 * string.
 */
import type { PlatformRefusal } from '#renderer/foundation/cloud/call.ts'
import { formatMonthDay } from '#renderer/foundation/texts/formats.ts'
import { getLocale, translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { OrgMember, OrgRole } from './records.ts'

const refusals: Readonly<Record<string, TextKey>> = {
  organization_capability_denied: 'org.refused.role',
  organization_policy_revision_conflict: 'org.refused.changed',
  organization_owner_required: 'org.refused.last_owner',
  organization_invitation_email_invalid: 'org.refused.email',
  organization_member_exists: 'org.refused.member',
  organization_gone: 'org.refused.gone',
  organization_domain_invalid: 'org.refused.domain',
  organization_domain_exists: 'org.refused.domain_taken',
  organization_domain_already_verified: 'org.refused.domain_taken',
  organization_domain_verification_failed: 'org.refused.dns',
}

export const isConflict = ({ code }: PlatformRefusal): boolean => code === 'organization_policy_revision_conflict'

export function orgRefusalText({ code, status }: PlatformRefusal): string {
  // The code is more exact than the status, so it goes first. Object.hasOwn keeps a code such as
  // "constructor" from matching something inherited.
  if (code !== null && Object.hasOwn(refusals, code)) return translate(refusals[code]!)
  if (status === 404 || status === 405) return translate('common.save_unsupported')
  return translate(status === 503 ? 'common.load_failed' : 'settings.not_saved')
}

export const roleLabel = (role: OrgRole): string => translate(`org.role.${role}`)

/**
 * An empty display name is passed over like a missing one, which ?? would not do.
 */
export const personName = (member: Pick<OrgMember, 'displayName'> | undefined, fallback?: string | null): string =>
  member?.displayName || fallback || translate('org.someone')

/**
 * "ada lovelace grey" gives "AL". Spreading the word takes a whole code point, so a first
 * character outside the basic plane isn't cut in half. A blank name ends as the dot.
 */
export const initialsOf = (name: string): string =>
  name
    .split(/\s+/)
    .slice(0, 2)
    .map((word) => [...word][0] ?? '')
    .join('')
    .toLocaleUpperCase(getLocale()) || '·'

export function formatOrgDate(time: string | null | undefined): string {
  const at = Date.parse(time ?? '')
  return Number.isNaN(at) ? '' : formatMonthDay(at)
}

export function nextResetDate(): string {
  // In December the month is 11, and 11 + 1 rolls over to 1 January of the next year. The first is
  // taken in the local time zone.
  const now = new Date()
  return formatMonthDay(new Date(now.getFullYear(), now.getMonth() + 1, 1).getTime())
}
