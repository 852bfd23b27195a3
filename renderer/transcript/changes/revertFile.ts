/** Takes one file back to what it was before a call. If it has changed since, it stays as it is. */
import type { CallChanges } from '#core/engine/git.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { engineCall } from '#renderer/foundation/workspace/engineCall.ts'

type ChangedFile = CallChanges['files'][number]

/**
 * In UTF-16 units, as `slice` counts them.
 */
const longestReason = 200

/**
 * A deleted file has no revision to compare with, so its deletion stands in for one.
 */
export const canRevert = ({ restore_snapshot_id, revision, change }: ChangedFile): boolean =>
  Boolean(restore_snapshot_id) && (Boolean(revision) || change === 'deleted')

/**
 * Call it only where `canRevert` holds: the snapshot id is taken as given. A refusal comes back as
 * a message with isDone false. Without a revision, 'absent' is sent as the expected hash.
 */
export async function revertFile(
  api: EngineHost,
  threadId: string,
  { path, restore_snapshot_id, revision }: ChangedFile,
): Promise<{ isDone: boolean; message: string }> {
  const told = await engineCall(api, 'POST /v1/threads/{id}/file-revert', {
    params: { id: threadId },
    body: { path, snapshot_id: restore_snapshot_id!, expected_hash: revision ? `sha256:${revision}` : 'absent' },
    operationKey: newOperationKey(),
  })
  if (told.ok) {
    const { kept: folder } = told.value
    return { isDone: true, message: folder ? translate('rewind.done_kept', { folder }) : translate('rewind.done') }
  }
  // Trimmed before it is split, or a leading line break would leave an empty first line. An empty
  // message gives way to a text of ours, chosen by whether the status is 409.
  const reason = told.message.trim().split('\n', 1)[0]!.slice(0, longestReason)
  return { isDone: false, message: reason || translate(told.status === 409 ? 'rewind.refused' : 'actions.not_done') }
}
