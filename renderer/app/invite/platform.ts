/** What the platform says of an invitation. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { read } from '#core/records/open.ts'
import { InviteState } from '#renderer/foundation/wire/platform.ts'

type Host = Pick<HostApi, 'request'>

export type LoadedInvite = { kind: 'ok'; invite: InviteState } | { kind: 'not_found' | 'unavailable' }

/**
 * A rejected request, a failure other than 404 and a body that can't be read as an InviteState all
 * become unavailable, which the page lets the person try again.
 */
export async function loadInvite(host: Host, token: string): Promise<LoadedInvite> {
  const path = `/v1/invites/${encodePathSegment(token)}`
  const answer = await host.request({ target: 'platform', method: 'GET', path }).catch(() => null)
  // Comes before the general test for success: a 404 is an answer about the invitation, not a
  // failed look.
  if (answer?.status === 404) return { kind: 'not_found' }
  const invite = answer && isDone(answer) ? read(InviteState, answer.body) : null
  return invite ? { kind: 'ok', invite } : { kind: 'unavailable' }
}
