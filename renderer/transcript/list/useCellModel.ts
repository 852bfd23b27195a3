/** The cells of the open conversation, and which of its finished turns show their steps. */
import { useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { type ConversationHandle, useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { initialThreadState } from '#renderer/foundation/thread/state.ts'
import type { ThreadState } from '#renderer/foundation/thread/types.ts'
import { finishedTurnDurations } from '#renderer/transcript/cells/fold.ts'
import { buildTranscriptModel, type TranscriptModel } from '#renderer/transcript/cells/model.ts'
import { sameMap } from '#renderer/transcript/cells/reuse.ts'
import { useToolDetails } from '#renderer/transcript/threadInfo/toolDetails.ts'
import { forgetExpandedWork } from '#renderer/transcript/tools/expandedWork.ts'
import type { TranscriptProps } from './types.ts'

const nothing = initialThreadState({ threadId: '' })

export function useThreadField<Name extends keyof ThreadState>(name: Name): ThreadState[Name] {
  return useConversationPart(({ state }: ConversationHandle) => state[name]) ?? nothing[name]
}

export function useCellModel(props: TranscriptProps, opened: ReadonlyMap<string, boolean>): TranscriptModel {
  const { rows, stoppedAfter, hidden, at, bandApprovalId } = props
  const entries = useThreadField('entries')
  const approvals = useThreadField('approvals')
  const turns = useThreadField('turns')
  const activeTurnId = useThreadField('activeTurnId')
  const verbose = useToolDetails().steps
  const shown = useRef<TranscriptModel | null>(null)

  const finished = useMemo(() => {
    const [before, now] = [shown.current?.finished, finishedTurnDurations(turns, activeTurnId)]
    return before && sameMap(before, now) ? before : now
  }, [turns, activeTurnId])

  const model = useMemo(() => {
    const inputs = { rows, stoppedAfter, hidden, at, bandApprovalId, finished, opened, verbose, entries, approvals }
    return buildTranscriptModel(shown.current, inputs)
  }, [rows, stoppedAfter, hidden, at, bandApprovalId, finished, opened, verbose, entries, approvals])

  useLayoutEffect(() => {
    shown.current = model
  })
  return model
}

export interface TurnFolds {
  opened: ReadonlyMap<string, boolean>
  /** Turns that ended while the person was reading, and stayed as they were. */
  held: ReadonlySet<string>
  /** Turns that they opened themselves. */
  expanded: ReadonlySet<string>
}

export function useTurnFolds(activeTurnId: string | null, detached: boolean) {
  const [folds, setFolds] = useState<TurnFolds>({ opened: new Map(), held: new Set(), expanded: new Set() })

  // Settled while drawing: one picture later the steps would be gone, and the reader's place and focus with them.
  const [watched, watch] = useState(activeTurnId)
  if (watched !== activeTurnId) {
    watch(activeTurnId)
    if (watched !== null && !folds.opened.has(watched) && (detached || isBusyWith(watched))) {
      setFolds({ ...folds, opened: new Map(folds.opened).set(watched, true), held: new Set(folds.held).add(watched) })
    }
  }

  const toggle = useCallback((turnId: string, open: boolean) => {
    if (!open) forgetExpandedWork(turnId)
    setFolds((before) => {
      const expanded = new Set(before.expanded)
      if (open) expanded.add(turnId)
      else expanded.delete(turnId)
      return { ...before, opened: new Map(before.opened).set(turnId, open), expanded }
    })
  }, [])
  return [folds, toggle] as const
}

/** The focus is in the turn's steps, in words that may go with them, or in a dialog or menu that may have come from them. */
function isBusyWith(turnId: string): boolean {
  const steps = `[data-tools-card][data-turn="${CSS.escape(turnId)}"]`
  const places = [steps, '[data-message-role="reply"]', '[role="dialog"]', '[role="alertdialog"]', '[role="menu"]']
  return Boolean(document.activeElement?.closest(places.join()))
}
