/** Entries of the log in words. */
import { translateWithFallback } from '#renderer/foundation/texts/ownWords.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { type AuditEvent, type OrgMember, OrgRole } from '#renderer/settings/organization/records.ts'
import { personName, roleLabel } from '#renderer/settings/organization/words.ts'

/** Of a long log each name is looked up thousands of times. */
export type MembersById = ReadonlyMap<string, OrgMember>

export const membersById = (members: readonly OrgMember[] = []): MembersById =>
  new Map(members.map((member) => [member.userId, member]))

const nameless = (action: string) => action.replace(/^organization\./, '')

/** What happened, whoever did it to whom. */
export const actionName = (action: string): string =>
  translateWithFallback(`org.audit.action.${nameless(action)}`, nameless(action).replaceAll('_', ' '))

export const auditActorName = ({ actor, actorUserId }: AuditEvent, members: MembersById): string =>
  actor?.displayName || personName(members.get(actorUserId ?? ''), actorUserId)

export function describeAuditEvent(event: AuditEvent, members: MembersById): string {
  const { action, targetType, targetId, metadata } = event
  const about = metadata ?? {}
  const person = targetType === 'organization_member' ? targetId.split(':').at(-1)! : null
  const name = person === null ? '' : personName(members.get(person), person)
  const roleOf = (value: unknown) => {
    const { data } = OrgRole.safeParse(value)
    return data ? roleLabel(data) : ''
  }
  switch (nameless(action)) {
    case 'created':
    case 'updated':
    case 'invitation_revoked':
    case 'invitation_accepted':
    case 'connector_policy_set':
    case 'internet_policy_set':
    case 'usage_cap_cleared':
    case 'capability_denied':
      return translate(`org.audit.${nameless(action) as 'created'}`)
    case 'audit_exported':
      return translate('org.audit.exported')
    case 'member_added':
      return translate('org.audit.member_added', { name, role: roleOf(about.role) })
    case 'member_removed':
      return about.self === true ? translate('org.audit.member_left') : translate('org.audit.member_removed', { name })
    case 'member_role_changed':
      return translate('org.audit.member_role_changed', { name, role: roleOf(about.to) })
    case 'invitation_created':
      return translate('org.audit.invitation_created', { role: roleOf(about.role) })
    case 'domain_added':
    case 'domain_verified':
    case 'domain_revoked': {
      const domain = typeof about.domain === 'string' ? about.domain : ''
      return translate(`org.audit.${nameless(action) as 'domain_added'}`, { domain })
    }
    case 'usage_cap_set':
      return typeof about.monthlyRequestLimit === 'number'
        ? translate('org.audit.usage_cap_set', { limit: formatNumber(about.monthlyRequestLimit) })
        : translate('org.audit.usage_cap_changed')
    default:
      return actionName(action)
  }
}

export interface AuditFilter {
  query: string
  /** Null: all. */
  action: string | null
}

export function filterAuditEvents(
  events: readonly AuditEvent[],
  members: MembersById,
  { query, action }: AuditFilter,
): readonly AuditEvent[] {
  const words = query.trim().toLowerCase()
  if (!words && action === null) return events
  return events.filter((event) => {
    if (action !== null && event.action !== action) return false
    const { actorUserId, targetType, targetId } = event
    const text = [auditActorName(event, members), actorUserId, event.action, targetType, targetId]
    return !words || [...text, describeAuditEvent(event, members)].join(' ').toLowerCase().includes(words)
  })
}
