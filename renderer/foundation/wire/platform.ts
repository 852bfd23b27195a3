/** The platform's records of a shared conversation: its people, its invitations, and what its event stream carries. */
import { late, z } from '#core/schema.ts'
import { AgentDispatch, FileChange } from '#core/engine/agentRuns.ts'
import {
  anything,
  count,
  isRecord,
  lenient,
  orAbsent,
  orNull,
  PersonRef,
  read,
  record,
  someWords,
  words,
  wordsOrNone,
} from '#core/records/open.ts'
import { isCommitId, normalizeRepositoryName, pullRequestLink } from './links.ts'

/**
 * How an unknown role is met depends on the place: it fails a Membership, but a GroupListing keeps
 * its entry with a null role.
 */
export const MemberRole = z.enum(['owner', 'can_approve', 'member', 'viewer'])
export type MemberRole = z.infer<typeof MemberRole>

export const ThreadMember = record(() => ({ id: words, name: words, initials: words.optional(), role: MemberRole }))
export type ThreadMember = z.infer<typeof ThreadMember>

/** A message that somebody queued behind the running turn. */
export const QueuedMessage = record(() => ({ id: words, text: words, author: PersonRef }))
export type QueuedMessage = z.infer<typeof QueuedMessage>

/**
 * A missing name and one of blanks both become an empty string, so whoever shows a person has to
 * expect "" and find something else to display.
 */
const displayName = wordsOrNone.transform((name) => (name ?? '').trim())

export const SharedThreadInfo = record(() => ({
  thread: record(() => ({ id: words, title: wordsOrNone, environment: orNull(record(() => ({ name: wordsOrNone }))) })),
  membership: record(() => ({ role: MemberRole, revision: count })),
}))
export type SharedThreadInfo = z.infer<typeof SharedThreadInfo>

export const Invitation = record(() => ({
  id: words,
  role: MemberRole,
  status: words,
  createdAt: wordsOrNone,
  expiresAt: wordsOrNone,
  /** For whoever passes it on themselves. */
  link: wordsOrNone,
  url: wordsOrNone,
}))
export type Invitation = z.infer<typeof Invitation>

/**
 * Turns the platform's field names into those of ThreadMember. The people are read strictly, so
 * one bad entry refuses the whole list and a partial list never passes for the complete one.
 * Missing people read as an empty list. Each person's invitedBy is checked but not passed on.
 */
export const Membership = late(() =>
  record(() => ({
    membershipRevision: count,
    people: z
      .array(record(() => ({ userId: words, displayName, role: MemberRole, invitedBy: wordsOrNone })))
      .default([]),
    invites: orAbsent(z.array(Invitation)),
  })).transform(({ membershipRevision, people, invites }) => ({
    revision: membershipRevision,
    people: people.map(({ userId, displayName, role }): ThreadMember => ({ id: userId, name: displayName, role })),
    /** Null for who may not see them. */
    invites: invites ?? null,
  })),
)
export type Membership = z.infer<typeof Membership>

/** A shared conversation in the platform's list. */
export const GroupListing = record(() => ({
  id: words,
  title: wordsOrNone,
  preview: wordsOrNone,
  kind: wordsOrNone,
  updated_at: wordsOrNone,
  archivedAt: wordsOrNone,
  ownerDisplayName: wordsOrNone,
  projectName: wordsOrNone,
  computerId: wordsOrNone,
  role: orNull(MemberRole),
  membershipRevision: orNull(count),
}))
export type GroupListing = z.infer<typeof GroupListing>

/** The conversations of a list that are readable and not archived, or null when the answer is no list at all. */
export function readGroupListings(body: unknown): GroupListing[] | null {
  // The list comes bare or under threads. An object without threads gives undefined here, which is
  // then refused as no list.
  const all = isRecord(body) ? body.threads : body
  // Broken entries are left out one by one, so a list with nothing usable gives an empty array.
  // Null is kept for an answer that was no list, and callers must tell the two apart.
  return read(lenient(GroupListing), all)?.filter((group) => !group.archivedAt) ?? null
}

/**
 * Used for the state of an invitation and for the result of joining. It may be null, and
 * displayName may be empty, so both need a fallback.
 */
const Inviter = orNull(record(() => ({ displayName })))

export const InviteState = record(() => ({
  state: z.enum(['pending', 'expired', 'revoked', 'used']),
  reason: wordsOrNone,
  inviter: Inviter,
}))
export type InviteState = z.infer<typeof InviteState>

export const JoinResult = record(() => ({
  threadId: words,
  role: MemberRole,
  membershipRevision: count,
  inviter: Inviter,
  thread: orNull(record(() => ({ title: wordsOrNone }))),
}))
export type JoinResult = z.infer<typeof JoinResult>

/**
 * Strict objects: a field that isn't named here refuses the body. The address is checked for its
 * length only, 3 to 320 characters, not for its form.
 */
export const InviteBody = z.strictObject({ email: z.string().min(3).max(320), role: MemberRole })
export const RoleBody = z.strictObject({ role: MemberRole })

/**
 * Either a number or a text of 1 to 256 characters, kept as it came. 12 and "12" are different
 * cursors, so compare and send back the value that was received.
 */
export const ConversationCursor = z.union([count, z.string().min(1).max(256)])
export type ConversationCursor = z.infer<typeof ConversationCursor>

/** A person, from either form in which the platform names one. */
export function personRefOf(value: unknown): PersonRef | null {
  // The id and name form is tried first and returned as read; only then are userId and displayName
  // looked at.
  const person = read(PersonRef, value)
  if (person) return person
  if (!isRecord(value) || typeof value.userId !== 'string' || typeof value.displayName !== 'string') return null
  const name = value.displayName.trim()
  // An empty id or a name of blanks makes nobody. " Ben " becomes "Ben".
  return value.userId && name ? { id: value.userId, name } : null
}

/** One thing of a shared conversation's stream. */
export const ConversationEnvelope = record(() => ({
  cursor: ConversationCursor,
  previous_cursor: ConversationCursor.nullable(),
  membership_revision: count,
  /** Whose event it is: an `EngineEvent`, or one of the platform's own, which `normalizePlatformEvent` reads. */
  source: z.enum(['engine', 'platform']),
  event: anything,
  actor: z.unknown().transform(personRefOf).optional(),
}))
export type ConversationEnvelope = z.infer<typeof ConversationEnvelope>

/** A part of the record, from its beginning on. */
export const ConversationRecord = record(() => ({ envelopes: z.array(ConversationEnvelope), more: z.boolean() }))

/**
 * The cursor may be missing or null, so a caller that goes on from here needs its own last cursor
 * as well.
 */
export const ConversationStreamEnd = record(() => ({
  event: z.literal('stream.end'),
  cursor: ConversationCursor.nullish(),
  reason: wordsOrNone,
  retryable: z.boolean().default(false),
}))
export type ConversationStreamEnd = z.infer<typeof ConversationStreamEnd>

/** Comes with "membership.changed" and "session.revoked". */
export const MembershipNotice = record(() => ({ reason: words.default('removed') }))

/** A pull request as a conversation shows it. */
export interface PublishedPull {
  repository: string
  number: number
  url: string
  /**
   * Null when the record didn't say so with a real boolean, which is not the same as false.
   */
  draft: boolean | null
  /**
   * A full commit id in lower case, or null when the record held anything else.
   */
  head_sha: string | null
}

/**
 * The fields repository, number, draft and head_sha are taken unchecked, so an odd value in one of
 * them doesn't lose the record. publicationPull judges them afterwards.
 */
const RawPublication = record(() => ({
  kind: words,
  run_id: wordsOrNone,
  agent_id: wordsOrNone,
  title: wordsOrNone,
  url: wordsOrNone,
  html_url: wordsOrNone,
  branch: wordsOrNone,
  base: wordsOrNone,
  repository: anything,
  number: anything,
  draft: anything,
  head_sha: anything,
  changes: orNull(lenient(FileChange)),
}))
/**
 * The raw fields stay beside pull_request, still unchecked. Code that needs the repository or the
 * number should take them from pull_request.
 */
export const PublicationRecord = late(() =>
  RawPublication.transform((publication) => ({
    ...publication,
    pull_request: publicationPull(publication),
  })),
)
export type PublicationRecord = z.infer<typeof PublicationRecord>

/** The pull request that the record's address names, or null when the record's other fields speak of another one. */
export function publicationPull(publication: z.infer<typeof RawPublication>): PublishedPull | null {
  // The second address counts only if the first is not a link to a pull request, so a valid
  // html_url wins over a different url.
  const link = pullRequestLink(publication.html_url) ?? pullRequestLink(publication.url)
  if (!link) return null
  const { repository, number, draft, head_sha } = publication
  // Case is ignored, so "ANN/app" agrees with "ann/app". A repository that is given but can't be
  // normalized compares as undefined and counts as a contradiction; an empty or missing one isn't
  // compared.
  if (repository && normalizeRepositoryName(repository)?.toLowerCase() !== link.repository.toLowerCase()) return null
  // Compared without conversion: the text "12" contradicts the number 12 and gives null.
  if (number !== undefined && number !== null && number !== link.number) return null
  return {
    ...link,
    draft: typeof draft === 'boolean' ? draft : null,
    head_sha: isCommitId(head_sha) ? head_sha.toLowerCase() : null,
  }
}

/**
 * One payload for the first dispatch and its later updates. Both need the agent's id and the
 * dispatch itself.
 */
const Dispatched = record(() => ({
  agent_id: words,
  run_id: wordsOrNone,
  agent_name: wordsOrNone,
  title: wordsOrNone,
  profile_id: wordsOrNone,
  fleet_role: wordsOrNone,
  model: wordsOrNone,
  dispatch: AgentDispatch,
}))

/**
 * The literal name is what the union below picks its member by. The type parameter Name keeps it
 * exact, so a check of event also narrows the payload.
 */
const platformEvent = <Name extends string, Payload extends z.ZodType>(name: Name, payload: Payload) =>
  record(() => ({ event: z.literal(name), timestamp: wordsOrNone, payload }))
/**
 * Takes the fields as a function and hands it to record; platformEvent takes a payload schema that
 * already exists.
 */
const plainEvent = <Name extends string, Shape extends z.core.$ZodLooseShape>(name: Name, fields: () => Shape) =>
  platformEvent(name, record(fields))

/** What happens to a shared conversation beside the Engine's own events. */
export const PlatformEvent = late(() =>
  z.discriminatedUnion('event', [
    platformEvent('agent.dispatched', Dispatched),
    platformEvent('agent.dispatch_updated', Dispatched),
    plainEvent('member.joined', () => ({ member: ThreadMember, invited_by: orNull(PersonRef) })),
    plainEvent('member.removed', () => ({ member_id: words, name: wordsOrNone })),
    plainEvent('member.role_changed', () => ({ member_id: words, role: MemberRole })),
    plainEvent('queue.added', () => ({ message: QueuedMessage })),
    plainEvent('queue.started', () => ({ message_id: words, turn_id: wordsOrNone })),
    plainEvent('queue.dropped', () => ({ message_id: words, reason: wordsOrNone })),
    plainEvent('stop.requested', () => ({ kind: z.enum(['agent', 'turn']), target_id: words, state: wordsOrNone })),
    platformEvent('publication.recorded', PublicationRecord),
  ]),
)
export type PlatformEvent = z.infer<typeof PlatformEvent>

/** What an answer says about why it refused. */
export function readErrorBody(body: unknown) {
  // Each level falls back to an empty object, so a body that is plain text gives three nulls and
  // doesn't throw.
  const all = isRecord(body) ? body : {}
  const error = isRecord(all.error) ? all.error : {}
  const details = isRecord(all.details) ? all.details : {}
  // The order is the precedence. An entry that is empty or no text is skipped, so a code under
  // details is still found behind an empty one under error.
  const codes = [all.code, error.code, details.code]
  const revisions = [details.currentRevision, error.membership_revision]
  return {
    code: codes.find((code): code is string => read(someWords, code) !== null) ?? null,
    answeredBy: personRefOf(details.answeredBy) ?? personRefOf(error.answered_by),
    revision: revisions.find((revision): revision is number => typeof revision === 'number') ?? null,
  }
}
