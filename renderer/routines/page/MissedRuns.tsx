/** Runs that fell due while nobody could start them. The person says what becomes of each. */
import { type ReactNode, useContext, useState } from 'react'
import type { MissedRun } from '#core/engine/automations.ts'
import { folderBaseName, samePath } from '#renderer/foundation/page/paths.ts'
import { settleMissedRun } from '#renderer/foundation/schedule/client.ts'
import { whenText } from '#renderer/foundation/schedule/schedules.ts'
import type { Routine } from '#renderer/foundation/schedule/snapshot.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { focusNeighbourOf } from '#renderer/kit/layout/pieces/focusNeighbour.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { useListClock } from '#renderer/sidebar/list/useListClock.ts'
import { Mark, RowContext, Words } from './Row.tsx'
import styles from './routines.module.css'
import { Section } from './Section.tsx'

interface MissedRunsProps {
  missed: readonly MissedRun[]
  /** Of all folders, as the missed ones are. */
  routines: readonly Routine[]
}

/**
 * Each row settles its own run; this part keeps no list of what is done. A settled row stays until
 * a newly read list comes in without it.
 */
export function MissedRuns({ missed, routines }: MissedRunsProps): ReactNode {
  const workspace = useHost(({ state }) => state.workspace)
  // "Yesterday" becomes another day, and its hour another one elsewhere.
  useListClock()
  /** Only where it isn't this one. */
  function folderOf(id: string) {
    // Goes by the first folder of the routine. A run whose routine isn't in the list, or has no
    // folder, gets no folder name.
    const folder = routines.find((routine) => routine.id === id)?.cwds[0]
    // Both folders have to be known for a difference to count, so with no folder open none is
    // named.
    return folder && workspace && !samePath(folder, workspace) ? folderBaseName(folder) : null
  }
  // The key holds the due time beside the routine's id. When a later run of the same routine takes
  // the place of this one, it gets a fresh row and doesn't inherit the busy state.
  return (
    <Section
      name="missed"
      className={`card ${styles.missed}`}
      lead={<Mark mark="needs-you" />}
      title={translate('routines.missed')}
      count={missed.length}
      remark={translate('routines.missed_hint')}
    >
      <ul>
        {missed.map((run) => (
          <MissedRow key={`${run.automation_id} ${run.owed?.due_at}`} run={run} folder={folderOf(run.automation_id)} />
        ))}
      </ul>
    </Section>
  )
}

function MissedRow({ run, folder }: { run: MissedRun; folder: string | null }) {
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  // The list gives a null context while nothing can be changed. The row is still shown then, but
  // without its two buttons.
  const isReadOnly = useContext(RowContext) === null
  // Holds which of the two was pressed: that one shows the loading state, and both are disabled,
  // so a run can't be started and skipped at once.
  const [busy, setBusy] = useState<'run' | 'skip' | null>(null)
  const name = run.name || translate('routines.untitled')
  const due = translate('routines.missed_line', { when: whenText(run.owed?.due_at) })

  // The button is handed in because the event's `currentTarget` is valid just while the event is
  // being handled, and it is needed after the wait.
  async function settle(choice: 'run' | 'skip', button: HTMLElement) {
    setBusy(choice)
    // Null means that it worked. Anything else is the reason, and that can be an empty text.
    const problem = await settleMissedRun(api, run.automation_id, choice)
    setBusy(null)
    const done =
      choice === 'run' ? translateLive('routines.run_requested') : translateLive('routines.missed_skipped', { name })
    // Null gives the text for the choice made, a reason is shown as it is, and an empty reason
    // becomes the general one.
    toasts.add({ title: problem === null ? done : problem || translateLive('actions.not_done') })
    // The row goes as soon as the list is read.
    if (problem === null && document.activeElement === button) focusNeighbourOf(button.closest('li')!)
  }

  // Builds both buttons alike. The visible label is the same in each row, so the longer one with
  // the routine's name tells them apart for screen readers.
  const way = (choice: 'run' | 'skip', label: string, longLabel: string) => (
    <Button
      variant="ghost"
      data-size="compact"
      aria-label={longLabel}
      loading={busy === choice}
      disabled={busy !== null}
      data-missed-choice={choice}
      onClick={({ currentTarget }) => void settle(choice, currentTarget)}
    >
      {label}
    </Button>
  )
  // The folder joins the due time in one line when it is another one than the open folder.
  return (
    <li className={styles.row} data-missed={run.automation_id}>
      <Words name={name} line={folder ? translate('common.pair', { a: due, b: folder }) : due} />
      {!isReadOnly && (
        <div className={styles.settling}>
          {way('run', translate('routines.action.run_now'), translate('routines.missed_run_for', { name }))}
          {way('skip', translate('routines.action.skip'), translate('routines.missed_skip_for', { name }))}
        </div>
      )}
    </li>
  )
}
