/** Jobs that change something, each with a mark on its folder: two windows never begin one there at once. */
import type { JobPurpose } from '#core/engine/jobs.ts'
import type { JobOptions, JobResult } from '#renderer/foundation/workspace/jobs/operations.ts'
import { newJobOperationKey } from '#renderer/foundation/workspace/jobs/operations.ts'
import { clearJobIntent, type JobIntent, withJobIntentLock } from '#renderer/foundation/workspace/marks/jobIntents.ts'
import type { Site } from './site.ts'

export type Marked<Value> =
  | { kind: 'ended'; result: JobResult<Value> }
  /** Something else has a mark there. */
  | { kind: 'taken' }
  /** Nobody waits for it any more, and nothing was sent. */
  | { kind: 'left' }

/** `settle` decides what becomes of the mark. */
export async function runMarked<Value>(
  { storeId, threadId, tree, isHere }: Site,
  purpose: JobPurpose,
  run: (options: JobOptions) => Promise<JobResult<Value>>,
  settle: (storeId: string, intent: JobIntent, result: JobResult<Value>) => Promise<unknown>,
): Promise<Marked<Value>> {
  if (!storeId) return { kind: 'taken' }
  const workspace = tree.path
  const intent: JobIntent = { key: newJobOperationKey(), threadId, workspace, purpose }
  const told = await withJobIntentLock(storeId, intent, async (bind): Promise<Marked<Value>> => {
    if (!isHere()) {
      await clearJobIntent(storeId, intent)
      return { kind: 'left' }
    }
    const result = await run({
      ...{ purpose, operationKey: intent.key, storeId, workspace },
      onBinding: async (fingerprint) => isHere() && bind(fingerprint),
    })
    await settle(storeId, intent, result)
    return { kind: 'ended', result }
  })
  return told.started ? told.value : { kind: 'taken' }
}
