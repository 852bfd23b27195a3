/** Asking others into a shared conversation. */
import { useCallback, useEffect, useState } from 'react'
import { orNull, read, record, wordsOrNull } from '#core/records/open.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { askPlatform, type PlatformHost } from '#renderer/foundation/cloud/call.ts'
import { codeOf, isDone, isStaleMembership } from '#renderer/foundation/failure/failure.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { rememberedInviteLink, rememberInviteEmail } from '#renderer/foundation/state/shared/groups.ts'
import { formatMonthDay } from '#renderer/foundation/texts/formats.ts'
import { type Invitation, type MemberRole, Membership } from '#renderer/foundation/wire/platform.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

/** Those that an owner can give. */
export const INVITE_ROLES = ['can_approve', 'member', 'viewer'] as const
/**
 * Derived from the list, so a role added there reaches the type, the invite form and the role menu
 * together.
 */
export type InviteRole = (typeof INVITE_ROLES)[number]

export const EMAIL_PATTERN = /^[^\s@]+@[^\s@]+\.[^\s@]+$/

/**
 * Each part is encoded by itself before joining, so the slashes between parts are the ones added
 * here: 'talk', 'invites' and '7' give '/v1/threads/talk/invites/7'.
 */
const pathOf = (conversationId: string, ...below: string[]) =>
  ['/v1/threads', ...[conversationId, ...below].map(encodePathSegment)].join('/')

/**
 * One shared array, so setting it again after another failed load is no change for React.
 */
const none: readonly Invitation[] = []

/** The invitations that nobody has answered yet. */
export function useGroupPeople(conversationId: string, enabled: boolean) {
  const api = useHost(({ api }) => api)
  const [invites, setInvites] = useState(none)
  const [begin] = useState(latest)
  // Returns what this very call found, even when a newer one has overtaken it and the state is
  // left alone. `sendInvite` relies on that return value. A failed or unreadable answer counts as
  // no invitations.
  const reload = useCallback(async () => {
    const isLatest = begin()
    const answer = await askPlatform(api, 'GET', pathOf(conversationId, 'people'))
    const known = answer && isDone(answer) ? read(Membership, answer.body)?.invites : null
    const pending = known?.filter(({ status }) => status === 'pending') ?? none
    if (isLatest()) setInvites(pending)
    return pending
  }, [api, conversationId, begin])
  useEffect(() => {
    // `reload` is a new function when the conversation changes, which makes this effect load
    // again.
    if (enabled) void reload()
  }, [enabled, reload])
  return { invites, reload }
}

/**
 * The invitation's own link comes first, then its `url`, then the one remembered when it was sent
 * from here.
 */
export const inviteLink = ({ id, link, url }: Invitation): string | null => link || url || rememberedInviteLink(id)

/** Empty for a time that can't be read. */
export const formatInviteExpiry = (time: string): string =>
  Number.isNaN(Date.parse(time)) ? '' : formatMonthDay(Date.parse(time))

const Invited = record(() => ({ link: wordsOrNull, invite: orNull(record(() => ({ id: wordsOrNull }))) }))

export interface Sent {
  email: string
  /** For whoever passes it on themselves. */
  link: string | null
}

export interface Sending {
  conversationId: string
  email: string
  role: MemberRole
  /** Of the people as the page knows them. */
  revision: number | null
  invites: readonly Invitation[]
  reload(): Promise<readonly Invitation[]>
}

/** Answers what was sent, or why it wasn't. */
export async function sendInvite(host: PlatformHost, sending: Sending): Promise<Sent | { problem: TextKey }> {
  const { conversationId, email, role, revision, invites, reload } = sending
  // Left out when the revision is unknown. The comparison is with null, so a revision of 0 is
  // still sent.
  const ifMatch = revision === null ? {} : { ifMatch: revision }
  const answer = await askPlatform(host, 'POST', pathOf(conversationId, 'people'), {
    body: { email, role },
    ...ifMatch,
  })
  if (!answer || !isDone(answer)) return { problem: problemOf(answer) }
  // A body that can't be read still counts as sent, just without a link or an id.
  const { link = null, invite } = read(Invited, answer.body) ?? {}
  // Remembered before the reload, so the list it draws can already show the address.
  if (invite?.id) rememberInviteEmail(invite.id, email, link)
  const now = await reload()
  const known = new Set(invites.map(({ id }) => id))
  // Without an id in the answer, the new invitation is found by difference: with '1' known before
  // and '1' and '2' listed now, the address is kept under '2'.
  if (!invite?.id) for (const { id } of now) if (!known.has(id)) rememberInviteEmail(id, email, link)
  return { email, link }
}

function problemOf(answer: RequestResult | null): TextKey {
  // The order matters, as the first match wins. No answer and server failures come first, then the
  // statuses with a meaning of their own, and the error code decides what is left: a 400 with
  // 'full' ends as 'groups.invite_refused'.
  if (!answer || answer.status >= 500) return 'outcome.not_sent'
  if (answer.status === 422) return 'groups.email_invalid'
  if (isStaleMembership(answer)) return 'outcome.stale'
  if (answer.status === 401 || answer.status === 403) return 'outcome.not_allowed'
  return codeOf(answer) === 'conversation_share_requires_cloud' ? 'groups.needs_cloud' : 'groups.invite_refused'
}

/** Answers whether it was taken back. */
export async function cancelInvite(host: PlatformHost, conversationId: string, id: string): Promise<boolean> {
  // No answer at all also counts as not taken back.
  const answer = await askPlatform(host, 'DELETE', pathOf(conversationId, 'invites', id))
  return answer !== null && isDone(answer)
}
