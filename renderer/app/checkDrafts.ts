import type { HostApi } from '#core/bridge/hostApi.ts'
import type { DraftsStatus } from '#core/records/application.ts'
import { composerSending } from '#renderer/foundation/kept/drafts.ts'
import { hasQueuedMessages } from '#renderer/foundation/kept/queues.ts'
import { flushRecords } from '#renderer/foundation/kept/records.ts'
import { finishDeletes } from '#renderer/shell/actions/pendingDeletes.ts'

/** Whether the page may close: nothing that was written is lost, what was deleted is gone, and nothing is on its way. */
export async function checkDrafts(host: Pick<HostApi, 'state'>): Promise<DraftsStatus> {
  // A host that refuses this window has nothing to say about whose it is; what was written is stored all the same.
  const [state, saved] = await Promise.all([host.state().catch(() => null), flushRecords(), finishDeletes()])
  // The host sends nothing while it waits to update, and waits until nothing is under way. What is queued is on the disk.
  const phase = state?.update?.phase
  const isHeld = phase === 'waiting' || phase === 'installing'
  return { saved, active: composerSending() || (!isHeld && hasQueuedMessages(state?.account.person?.id ?? null)) }
}
