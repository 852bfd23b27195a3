/** The latest runs of a routine: what has come of each, and where it ran. */
import { type ReactNode, useEffect, useState } from 'react'
import type { AutomationRun } from '#core/engine/automations.ts'
import { ExecutionList, executionPlace } from '#renderer/content/execution/ExecutionFacts.tsx'
import { listAutomationRuns, routineErrorText } from '#renderer/foundation/schedule/client.ts'
import { whenText } from '#renderer/foundation/schedule/schedules.ts'
import { useRoutinesVersion } from '#renderer/foundation/schedule/version.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { SheetDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { ChevronDownIcon, ChevronRightIcon, ChevronUpIcon } from '#renderer/kit/icons/icons.ts'
import { Mark } from '#renderer/routines/page/Row.tsx'
import styles from '#renderer/routines/page/routines.module.css'
import { RowsComing } from '#renderer/routines/page/Section.tsx'
import { runState } from '#renderer/content/execution/runState.ts'
import { closeRoutineHistory } from '#renderer/shell/stores/routineHistory.ts'
import { closeRoutinesAndOpen } from '#renderer/shell/stores/routines.ts'
import own from './dialogs.module.css'

/**
 * Null while nothing has been read yet, 'failed' when reading failed with nothing to fall back on,
 * otherwise the list. An empty list is a proper answer and gets its own words in the dialog.
 */
type Runs = readonly AutomationRun[] | 'failed' | null

/** Read anew after each change, and when the person tries again. */
function useRuns(id: string): [Runs, () => void] {
  const api = useHost(({ api }) => api)
  const workspace = useHost(({ state }) => state.workspace)
  // Used only as a dependency of the effect below: a new version makes it read the list again.
  const version = useRoutinesVersion()
  // Its number means nothing by itself. Raising it is what makes the effect run once more with the
  // same id and workspace.
  const [attempt, setAttempt] = useState(0)
  const [runs, setRuns] = useState<Runs>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: both are reasons to read again
  useEffect(() => {
    // Belongs to this one run of the effect. An answer that arrives after the cleanup, say for the
    // workspace that was open before, is dropped and can't overwrite the newer one.
    let isOver = false
    // A null or undefined `read` counts as failure. From null it leads to 'failed'; from two runs
    // already shown, those two stay on screen.
    void listAutomationRuns(api, id, { workspace }).then((read) => {
      // What was read stays when it can't be read once more.
      if (!isOver) setRuns((before) => read ?? (Array.isArray(before) ? before : 'failed'))
    })
    return () => {
      isOver = true
    }
  }, [api, id, workspace, version, attempt])
  // Null comes first so that the loading rows replace the error. A second failure then ends in
  // 'failed' again, since no list is left to keep.
  const tryAgain = () => {
    setRuns(null)
    setAttempt(attempt + 1)
  }
  return [runs, tryAgain]
}

export function RoutineHistoryDialog({ id, name }: { id: string; name: string }): ReactNode {
  useLocale()
  const [runs, tryAgain] = useRuns(id)
  // Another folder or person has other routines.
  const owner = useHost(({ state }) => `${state.account.person?.id} ${state.workspace}`)
  // State set once and never changed, so it holds the owner as of the first render for the effect
  // to compare with.
  const [first] = useState(owner)
  // Does nothing on the first run, when both are equal. A change of either the person's id or the
  // workspace alters the string and closes the dialog.
  useEffect(() => {
    if (owner !== first) closeRoutineHistory()
  }, [owner, first])

  return (
    <SheetDialog
      open
      onOpenChange={(open) => open || closeRoutineHistory()}
      title={name || translate('routines.untitled')}
      description={translate('routines.history.subtitle')}
      closeLabel={translate('action.close')}
    >
      {runs === null && <RowsComing rows={3} label={translate('ui.loading')} />}
      {runs === 'failed' && (
        <div className={styles.nothing} data-routine-history-error="">
          <p role="alert">{translate('common.load_failed')}</p>
          <Button variant="ghost" onClick={tryAgain}>
            {translate('action.try_again')}
          </Button>
        </div>
      )}
      {Array.isArray(runs) && runs.length === 0 && (
        <p className={styles.said} data-routine-history-empty="">
          {translate('routines.history.empty')}
        </p>
      )}
      {Array.isArray(runs) && runs.length > 0 && (
        <ul className={own.runs} data-routine-history-list="">
          {runs.map((run) => (
            <RunRow key={run.id} run={run} />
          ))}
        </ul>
      )}
    </SheetDialog>
  )
}

/**
 * True gives 'policy' and false gives 'none'. When there is no `dispatch`, or the value isn't a
 * boolean, the result is empty, so that nothing is claimed about commands for such a run.
 */
function accessOf({ dispatch }: AutomationRun) {
  const mayRun = dispatch?.request.allow_shell
  return typeof mayRun === 'boolean' ? ({ commands: mayRun ? 'policy' : 'none' } as const) : {}
}

function RunRow({ run }: { run: AutomationRun }) {
  // `open` is the app's function that `show` passes on; `isOpen` below is only whether this row's
  // details are unfolded.
  const open = useApp(({ open }) => open)
  const [isOpen, setOpen] = useState(false)
  const { id, status, needs_person, thread_id: threadId, computer_id, error, dispatch } = run
  const { mark, word } = runState(status, needs_person)
  // A run that hasn't ended is dated by when it was scheduled. The dash stands in when no text
  // comes of either.
  const when = whenText(run.ended_at ?? run.scheduled_for) || '—'
  // False for every status but 'failed', so an error on any other run isn't shown.
  const problem = status === 'failed' && routineErrorText(error ?? null, true)
  const location = computer_id ?? null

  // The `!` holds because only the branch with a `threadId` wires this to a button. The history
  // lives in its own store and is closed here explicitly, ahead of the routines.
  function show() {
    closeRoutineHistory()
    closeRoutinesAndOpen(open, threadId!)
  }

  // Shared by both branches below, so a run without a conversation reads the same but can't be
  // pressed.
  const words = (
    <>
      <Mark mark={mark} />
      <span className={styles.words}>
        <span>{when}</span>
        {problem && <small>{problem}</small>}
      </span>
      <span className={own.state}>{translate(word)}</span>
    </>
  )
  // The unfolding button stands beside the row's button and not inside it, as HTML allows no
  // button within a button. The details are mounted only while unfolded.
  return (
    <li className={own.run} data-routine-run-row={id} data-run-status={status}>
      {threadId ? (
        <button type="button" className={own.start} onClick={show}>
          {words}
          <span className={own.open}>
            {translate('routines.history.open_session')}
            <ChevronRightIcon size={12} />
          </span>
        </button>
      ) : (
        <div className={own.start}>{words}</div>
      )}
      <IconButton
        label={`${translate('work.execution.where')}: ${executionPlace(location)}`}
        icon={isOpen ? <ChevronUpIcon /> : <ChevronDownIcon />}
        data-size="compact"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      />
      {isOpen && (
        <div className={styles.trace}>
          <ExecutionList location={location} workspace={dispatch?.request.workspace ?? null} access={accessOf(run)} />
        </div>
      )}
    </li>
  )
}
