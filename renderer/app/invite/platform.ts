/** What the platform says of an invitation, and of who is signed in. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { read, record, words } from '#core/records/open.ts'
import { InviteState } from '#renderer/foundation/wire/platform.ts'

type Host = Pick<HostApi, 'request'>

export type LoadedInvite = { kind: 'ok'; invite: InviteState } | { kind: 'not_found' | 'unavailable' }

export async function loadInvite(host: Host, token: string): Promise<LoadedInvite> {
  const path = `/v1/invites/${encodePathSegment(token)}`
  const answer = await host.request({ target: 'platform', method: 'GET', path }).catch(() => null)
  if (answer?.status === 404) return { kind: 'not_found' }
  const invite = answer && isDone(answer) ? read(InviteState, answer.body) : null
  return invite ? { kind: 'ok', invite } : { kind: 'unavailable' }
}

const Me = record(() => ({ user: record(() => ({ id: words })) }))

/** Whether the platform, too, takes the window for that person's. */
export async function confirmPlatformAccount(host: Host, accountId: string): Promise<boolean> {
  if (!accountId) return false
  const answer = await host.request({ target: 'platform', method: 'GET', path: '/api/me', accountId }).catch(() => null)
  return answer !== null && isDone(answer) && read(Me, answer.body)?.user.id === accountId
}
