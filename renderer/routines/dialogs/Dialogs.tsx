/** What the routines ask, wherever the person is in the window. */
import type { ReactNode } from 'react'
import { useRoutineHistory } from '#renderer/shell/stores/routineHistory.ts'
import { useRoutinesOverlay } from '#renderer/shell/stores/routines.ts'
import { CheckInDialog } from './CheckInDialog.tsx'
import { DeleteRoutineDialog } from './DeleteRoutineDialog.tsx'
import { RoutineHistoryDialog } from './RoutineHistoryDialog.tsx'
import { SpendingLimitDialog } from './SpendingLimitDialog.tsx'

/**
 * There is one ask at a time, so at most one of the first three dialogs shows; the history has its
 * own store and can be open beside it. The keys make a different id mount a new dialog, so no
 * typed text or stage carries over from the last.
 */
export function Dialogs(): ReactNode {
  const ask = useRoutinesOverlay(({ ask }) => ask)
  const history = useRoutineHistory()
  return (
    <>
      {ask?.kind === 'check_in' && <CheckInDialog key={ask.threadId} threadId={ask.threadId} />}
      {ask?.kind === 'delete' && <DeleteRoutineDialog key={ask.id} id={ask.id} name={ask.name} />}
      {ask?.kind === 'limit' && <SpendingLimitDialog key={ask.repoId} repoId={ask.repoId} />}
      {history && <RoutineHistoryDialog key={history.id} {...history} />}
    </>
  )
}
