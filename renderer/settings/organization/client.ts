/** Everything that can be asked about an organization, or changed in it. */
import { encodePathSegment as part } from '#core/routes/allowed.ts'
import type { z } from '#core/schema.ts'
import {
  asPerson,
  type CallOptions,
  type PlatformHost,
  platformCall,
  type PlatformResult,
} from '#renderer/foundation/cloud/call.ts'
import {
  AuditPage,
  AuditVerification,
  type ConnectorPolicy,
  ConnectorPolicyAnswer,
  type InternetPolicy,
  InternetPolicyAnswer,
  OrganizationDetail,
  Organizations,
  OrgDomains,
  OrgInvitations,
  OrgMembers,
  type OrgRole,
  OrgUsageCap,
  OrgWriteAnswer,
} from './records.ts'

/**
 * Every path in here is built on it. A segment that comes from data goes through `part` first, so
 * that a slash in an id can't lead to another route.
 */
const root = '/api/organizations'

/**
 * Null: there is none that this person is in. 'unread': nobody could say. `heard` is told the name of their first one, be it
 * the selected one or not; null when there is none.
 */
export async function lookupOrganization(
  host: PlatformHost,
  person: string,
  selected: string | null,
  heard: (name: string | null) => void,
): Promise<OrganizationDetail | null | 'unread'> {
  // Two requests, one after the other: the list tells which organizations there are, and the
  // detail is then read for a single one of them.
  const all = await platformCall(host, 'GET', root, Organizations, asPerson(person))
  // The statuses of `isGone` count as an answer, so they give null. With any other refusal nothing
  // is known, and the caller can keep what it had.
  if (!all.ok) return isGone(all.refusal.status) ? null : 'unread'
  const active = all.value.organizations.filter(({ status }) => status === 'active')
  // Reached only when the list was read, so a refusal doesn't overwrite a name that was heard
  // earlier.
  heard(active[0]?.displayName ?? null)
  // A selected id that isn't among the active ones finds nothing. It doesn't fall back to the
  // first: with A and B active and C selected, the result is null, not A.
  const found = selected === null ? active[0] : active.find(({ id }) => id === selected)
  if (!found) return null
  const detail = await platformCall(host, 'GET', `${root}/${part(found.id)}`, OrganizationDetail, asPerson(person))
  if (!detail.ok) return isGone(detail.refusal.status) ? null : 'unread'
  const { organization } = detail.value
  // Between the two requests the organization may have been closed, so the detail has to confirm
  // both the id and the status before it counts.
  return organization.id === found.id && organization.status === 'active' ? detail.value : null
}

/** It isn't there any more, or not for this person. */
export const isGone = (status: number): boolean => [401, 403, 404].includes(status)

/**
 * It goes along with each call, so these functions keep no state about who asks or where.
 */
export interface OrgPlace {
  host: PlatformHost
  person: string
  /** Of the organization. */
  id: string
}

/**
 * Encodes the id but not `path`: whoever calls it must encode the segments in there. The options
 * are spread last, so they win over a key that `asPerson` sets too.
 */
const orgCall = <Schema extends z.ZodType>(
  { host, person, id }: OrgPlace,
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE',
  path: string,
  schema: Schema,
  options?: CallOptions,
): Promise<PlatformResult<z.output<Schema>>> =>
  platformCall(host, method, `${root}/${part(id)}/${path}`, schema, { ...asPerson(person), ...options })

export const listOrgMembers = (org: OrgPlace) => orgCall(org, 'GET', 'members', OrgMembers)
/**
 * `person` is whose role changes. The one who asks is `org.person`, and the two may be the same.
 */
export const setOrgMemberRole = (org: OrgPlace, person: string, role: OrgRole) =>
  orgCall(org, 'PATCH', `members/${part(person)}`, OrgWriteAnswer, { body: { role } })
/** With one's own id: to leave. */
export const removeOrgMember = (org: OrgPlace, person: string) =>
  orgCall(org, 'DELETE', `members/${part(person)}`, OrgWriteAnswer)

export const listOrgInvitations = (org: OrgPlace) => orgCall(org, 'GET', 'invitations', OrgInvitations)
export const inviteToOrg = (org: OrgPlace, email: string, role: OrgRole) =>
  orgCall(org, 'POST', 'invitations', OrgWriteAnswer, { body: { email, role } })
export const withdrawOrgInvitation = (org: OrgPlace, invitation: string) =>
  orgCall(org, 'DELETE', `invitations/${part(invitation)}`, OrgWriteAnswer)

export const listOrgDomains = (org: OrgPlace) => orgCall(org, 'GET', 'domains', OrgDomains)
export const addOrgDomain = (org: OrgPlace, domain: string) =>
  orgCall(org, 'POST', 'domains', OrgWriteAnswer, { body: { domain } })
export const verifyOrgDomain = (org: OrgPlace, domain: string) =>
  orgCall(org, 'POST', `domains/${part(domain)}/verify`, OrgWriteAnswer, { body: {} })
export const removeOrgDomain = (org: OrgPlace, domain: string) =>
  orgCall(org, 'DELETE', `domains/${part(domain)}`, OrgWriteAnswer)

export const loadConnectorPolicy = (org: OrgPlace) => orgCall(org, 'GET', 'connector-policy', ConnectorPolicyAnswer)
/**
 * `ifMatch` is the revision that the edited policy was read with, the `etag` of `useOrgLoad`. Just
 * the two named fields are sent, whatever else the object carries.
 */
export const saveConnectorPolicy = (org: OrgPlace, ifMatch: string, policy: ConnectorPolicy) => {
  const { allowedCatalogIds, allowArbitraryMcp } = policy
  const body = { allowedCatalogIds, allowArbitraryMcp }
  return orgCall(org, 'PUT', 'connector-policy', OrgWriteAnswer, { ifMatch, body })
}

export const loadInternetPolicy = (org: OrgPlace) => orgCall(org, 'GET', 'internet-policy', InternetPolicyAnswer)
export const saveInternetPolicy = (org: OrgPlace, ifMatch: string, { locked, setup, agent }: InternetPolicy) => {
  // Both phases are cut down to the same three fields, so further keys of a loaded policy don't
  // travel back with the change.
  const phase = ({ mode, presets, domains }: InternetPolicy['setup']) => ({ mode, presets, domains })
  const body = { locked, setup: phase(setup), agent: phase(agent) }
  return orgCall(org, 'PUT', 'internet-policy', OrgWriteAnswer, { ifMatch, body })
}

export const loadUsageCap = (org: OrgPlace) => orgCall(org, 'GET', 'usage-cap', OrgUsageCap)
/** Null: no limit. */
export const saveUsageCap = (org: OrgPlace, monthlyRequestLimit: number | null) =>
  orgCall(org, 'PUT', 'usage-cap', OrgWriteAnswer, { body: { monthlyRequestLimit } })

/**
 * A null cursor asks for the first page. The cursor comes from an earlier answer and is encoded
 * for the query: 'a/b' with the default limit gives `audit?limit=50&cursor=a%2Fb`.
 */
export function listAuditEvents(org: OrgPlace, cursor: string | null, limit = 50) {
  const after = cursor === null ? '' : `&cursor=${encodeURIComponent(cursor)}`
  return orgCall(org, 'GET', `audit?limit=${limit}${after}`, AuditPage)
}
export const verifyAuditLog = (org: OrgPlace) => orgCall(org, 'GET', 'audit/verify', AuditVerification)
