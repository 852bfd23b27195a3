/** The marks of the folder in which a conversation works. They are for drawing: whoever acts looks again under the lock. */
import { useEffect, useState } from 'react'
import type { JobOperation } from '#core/engine/jobs.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import {
  claimOfThread,
  isWorkspaceBeingPutAway,
  type WorkspaceCommandClaim,
} from '#renderer/foundation/workspace/marks/commandClaims.ts'
import {
  type JobIntent,
  jobIntentOfThread,
  readJobIntent,
  reconcileJobIntent,
} from '#renderer/foundation/workspace/marks/jobIntents.ts'
import { onMarksChanged } from '#renderer/foundation/workspace/marks/marks.ts'

export interface Marks {
  /** Where these are, if the conversation's own folder isn't known. */
  folder: string | null
  intent: JobIntent | 'unavailable' | null
  /** Of this conversation, which is being put away. */
  claim: WorkspaceCommandClaim | null
  /** By any conversation. */
  isBeingPutAway: boolean
  /** There is a mark, and nobody knows what has become of its job. */
  isStuck: boolean
}

export const noMarks: Marks = { folder: null, intent: null, claim: null, isBeingPutAway: false, isStuck: false }

async function readMarks(storeId: string | null, threadId: string, path: string | null) {
  const claim = await claimOfThread(threadId)
  const other = storeId && path === null ? await jobIntentOfThread(storeId, threadId) : null
  const folder = path ?? other?.workspace ?? claim?.workspace ?? null
  return {
    ...{ folder, claim },
    intent: storeId && folder ? await readJobIntent(storeId, folder) : null,
    isBeingPutAway: path !== null && (await isWorkspaceBeingPutAway(path)),
  }
}

interface MarkedPlace {
  storeId: string | null
  threadId: string
  path: string | null
  operations: readonly JobOperation[] | null
  /** A step is being done here, and its mark is in good hands. */
  isBusy: boolean
}

/** `onSettled`: a mark has gone, because it is known what became of its job. */
export function useMarks({ storeId, threadId, path, operations, isBusy }: MarkedPlace, onSettled: () => void): Marks {
  const api = useHost(({ api }) => api)
  const [begin] = useState(latest)
  const [marks, setMarks] = useState<Omit<Marks, 'isStuck'>>(noMarks)
  const [lostKey, setLostKey] = useState<string | null>(null)

  useEffect(() => {
    const read = async () => {
      const isLatest = begin()
      const found = await readMarks(storeId, threadId, path)
      if (isLatest()) setMarks((old) => (JSON.stringify(old) === JSON.stringify(found) ? old : found))
    }
    void read()
    const off = onMarksChanged(() => void read())
    return () => {
      off()
      begin()
    }
  }, [storeId, threadId, path, begin])

  const { intent } = marks
  useEffect(() => {
    if (!intent || intent === 'unavailable' || !storeId || !operations || isBusy) return
    const heard = (isKnown: boolean) => setLostKey(isKnown ? null : intent.key)
    void reconcileJobIntent(api, storeId, intent, operations, heard).then((isGone) => isGone && onSettled())
  }, [api, storeId, intent, operations, isBusy, onSettled])

  const isStuck = intent === 'unavailable' || (intent !== null && intent.key === lostKey)
  return { ...marks, isStuck }
}
