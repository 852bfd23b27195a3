import type { HostApi } from '#core/bridge/hostApi.ts'
import type { DraftsStatus } from '#core/records/application.ts'
import { composerSending } from '#renderer/foundation/kept/drafts.ts'
import { hasQueuedMessages } from '#renderer/foundation/kept/queues.ts'
import { flushRecords } from '#renderer/foundation/kept/records.ts'

/** Whether the page may close: nothing that was written is lost, and nothing is on its way. */
export async function checkDrafts(host: Pick<HostApi, 'state'>): Promise<DraftsStatus> {
  const [{ account, update }, saved] = await Promise.all([host.state(), flushRecords()])
  // The host sends nothing while it waits to update, and waits until nothing is under way. What is queued is on the disk.
  const isHeld = update?.phase === 'waiting' || update?.phase === 'installing'
  return { saved, active: composerSending() || (!isHeld && hasQueuedMessages(account.person?.id ?? null)) }
}
