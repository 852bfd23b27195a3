/** What the platform says of organizations. */
import { z } from '#core/schema.ts'
import {
  anything,
  flagOrTrue,
  lenient,
  listOfWords,
  orElse,
  orNull,
  record,
  someWords,
  words,
  wordsOrEmpty,
  wordsOrNull,
} from '#core/records/open.ts'

/**
 * The schema and the type below are both derived from this list, so a new role is added here.
 */
export const ORG_ROLES = ['owner', 'admin', 'member', 'billing'] as const
/**
 * Takes these roles and no other; a record that uses it has no fallback for an unknown one.
 */
export const OrgRole = z.enum(ORG_ROLES)
export type OrgRole = z.infer<typeof OrgRole>

/**
 * A list of records whose fallback is an empty list, so readers can go through it without asking
 * whether it is there.
 */
const list = <One extends z.ZodType>(one: One) => orElse(lenient(one), [])
/**
 * A missing or null status becomes `first`. Other words are passed on as they are, even unknown
 * ones, so whoever reads a status has to expect more than the words this app knows.
 */
const state = (first: string) => words.nullish().transform((status) => status ?? first)

export const Organization = record(() => ({
  id: someWords,
  slug: wordsOrEmpty,
  displayName: someWords,
  status: state('active'),
}))
export type Organization = z.infer<typeof Organization>

export const Organizations = record(() => ({ organizations: list(Organization) }))

/**
 * The role has no fallback, while `capabilities` can be null, which is not the same as an empty
 * list.
 */
export const OrganizationDetail = record(() => ({
  organization: Organization,
  role: OrgRole,
  capabilities: orNull(z.array(words)),
}))
export type OrganizationDetail = z.infer<typeof OrganizationDetail>

/**
 * `displayName` can be null, so whoever shows a member needs something to fall back on. Without a
 * status the member counts as active.
 */
export const OrgMember = record(() => ({
  userId: someWords,
  role: OrgRole,
  joinedAt: wordsOrNull,
  status: state('active'),
  displayName: wordsOrNull,
}))
export type OrgMember = z.infer<typeof OrgMember>
export const OrgMembers = record(() => ({ members: list(OrgMember) }))

/**
 * Without a status it counts as pending, unlike a member, who counts as active.
 */
export const OrgInvitation = record(() => ({
  id: someWords,
  role: OrgRole,
  status: state('pending'),
  expiresAt: wordsOrNull,
}))
export type OrgInvitation = z.infer<typeof OrgInvitation>
export const OrgInvitations = record(() => ({ invitations: list(OrgInvitation) }))

/**
 * `verification` is a name and a value that belong together: either both are there or the whole is
 * null.
 */
export const OrgDomain = record(() => ({
  domain: someWords,
  status: state('pending'),
  verifiedAt: wordsOrNull,
  verification: orNull(record(() => ({ name: words, value: words }))),
}))
export type OrgDomain = z.infer<typeof OrgDomain>
export const OrgDomains = record(() => ({ domains: list(OrgDomain) }))

/** Null: any connector. */
const ConnectorPolicy = record(() => ({
  allowedCatalogIds: z.array(words).nullable().default(null),
  allowArbitraryMcp: flagOrTrue,
}))
/**
 * A missing list is read as null, so it restricts nothing. An empty list stays a list and allows
 * no connector; the two must not be mixed up. The type shares its name with the schema, which
 * stays private to this module.
 */
export type ConnectorPolicy = z.infer<typeof ConnectorPolicy>
export const ConnectorPolicyAnswer = record(() => ({ effectivePolicy: ConnectorPolicy, updatedAt: wordsOrNull }))

/**
 * The mode is a closed set without a fallback, unlike `state`. `internetPhaseChoice` hands on any
 * mode but 'allowlist' as a choice of its own, so a new one would need a text and a preset there.
 */
const InternetPhase = record(() => ({
  mode: z.enum(['open', 'allowlist', 'off']),
  presets: listOfWords,
  domains: listOfWords,
}))
export type InternetPhase = z.infer<typeof InternetPhase>
const InternetPolicy = record(() => ({
  /** For everybody; otherwise each person chooses. */
  locked: orElse(z.boolean(), false),
  setup: InternetPhase,
  agent: InternetPhase,
}))
export type InternetPolicy = z.infer<typeof InternetPolicy>
export const InternetPolicyAnswer = record(() => ({ effectivePolicy: InternetPolicy, updatedAt: wordsOrNull }))

/**
 * Each level can be null by itself, so readers go down with `?.`. A null limit means that none is
 * set, while missing requests are read as 0.
 */
export const OrgUsageCap = record(() => ({
  cap: orNull(record(() => ({ monthlyRequestLimit: orNull(z.number()) }))),
  period: orNull(record(() => ({ used: orNull(record(() => ({ requests: orElse(z.number(), 0) }))) }))),
}))
export type OrgUsageCap = z.infer<typeof OrgUsageCap>

/**
 * `actor` and the name within it can both be null, even when `actorUserId` is there.
 */
export const AuditEvent = record(() => ({
  id: someWords,
  actorUserId: wordsOrNull,
  actor: orNull(record(() => ({ displayName: wordsOrNull }))),
  action: words,
  targetType: wordsOrEmpty,
  /** Of a member: parts with colons between them, of which the last is the person. */
  targetId: wordsOrEmpty,
  metadata: orNull(z.record(words, z.unknown())),
  createdAt: words,
}))
export type AuditEvent = z.infer<typeof AuditEvent>
/**
 * Null in `nextCursor`: there is no further page to ask for.
 */
export const AuditPage = record(() => ({ events: list(AuditEvent), nextCursor: wordsOrNull }))

/**
 * `ok` has no fallback, though `checked` has one: an answer that doesn't say whether the log holds
 * must not be read as if it did.
 */
export const AuditVerification = record(() => ({
  verification: record(() => ({ ok: z.boolean(), checked: orElse(z.number(), 0) })),
}))

/** Of every change. It says whether the change stands in the log. */
export const OrgWriteAnswer = record(() => ({ audit: orNull(record(() => ({ id: words, seq: anything }))) }))
export type OrgWriteAnswer = z.infer<typeof OrgWriteAnswer>
