/*
 * Asks the platform who is signed in; silence, a failed answer or an unreadable body all count as
 * no.
 */
import { read, record, words } from '#core/records/open.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { askPlatform, type PlatformHost } from './call.ts'

const Me = record(() => ({ user: record(() => ({ id: words })) }))

/** Whether the platform, too, takes the window for that person's. */
export async function confirmPlatformAccount(host: PlatformHost, accountId: string): Promise<boolean> {
  // Without an id nothing is sent.
  if (!accountId) return false
  const answer = await askPlatform(host, 'GET', '/api/me', { accountId })
  return answer !== null && isDone(answer) && read(Me, answer.body)?.user.id === accountId
}
