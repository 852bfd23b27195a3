/** Work that a page has begun here and may not have ended, and the commands that still run. */
import type { ReactNode } from 'react'
import { useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { WarningIcon } from '#renderer/kit/icons/icons.ts'
import { BackgroundJobRow } from '#renderer/shell/pieces/jobs/BackgroundJobRow.tsx'
import { openWorkPane } from '#renderer/shell/stores/workPane.ts'
import { JobOperationsList } from '#renderer/sidebar/workspace/JobOperationsList.tsx'
import styles from './integrate.module.css'
import { Outcome } from './Outcome.tsx'
import type { Home } from './useHome.ts'
import type { Steps } from './useSteps.ts'

/** For a conversation whose folder git can't tell of: only if there is something to say. */
export function Recovery({ home, steps }: { home: Home; steps: Steps }): ReactNode {
  const { marks, traffic, folder } = home
  const isRunning = traffic.related.some(({ status }) => status === 'running')
  // Lost work, an intent that is still marked or a related job that is running is each reason
  // enough for the card. Related jobs that have ended are not, but they are listed too once the
  // card is there for another reason.
  if (!traffic.isLost && marks.intent === null && !isRunning) return null
  return (
    <section className={`card ${styles.finish}`} aria-label={translate('integrate.title')} data-integrate-recovery="">
      {traffic.isLost && <RecoveryAlert home={home} steps={steps} />}
      {steps.outcome?.text && <Outcome steps={steps} outcome={steps.outcome} />}
      {folder && <p className={`cut ${styles.folder}`}>{folder}</p>}
      {traffic.related.length > 0 && <JobOperationsList operations={traffic.related} />}
      <BackgroundWork home={home} script={null} />
    </section>
  )
}

/**
 * `Standing` shows this as well, for a folder that git can tell of. The archive button goes
 * through `steps.recover` and not through `steps.start('archive')`.
 */
export function RecoveryAlert({ home, steps }: { home: Home; steps: Steps }): ReactNode {
  const openPane = useOpenPane()
  const { marks, traffic, storeId } = home
  // Finishing needs a store to finish in, and something left to finish: a claim or a folder left
  // behind. Otherwise only the button to the background pane is offered.
  const canFinish = storeId !== null && (marks.claim !== null || traffic.leftFolder !== null)
  return (
    <div role="alert" className={styles.told} data-tone="problem">
      <WarningIcon size={16} />
      <div>
        <p>{translate('integrate.recovery_required')}</p>
        <span className={styles.choices}>
          {canFinish && (
            <Button data-size="compact" loading={steps.isBusy} onClick={() => void steps.recover()}>
              {translate('action.archive')}
            </Button>
          )}
          <Button data-size="compact" onClick={() => openWorkPane(openPane, 'background')}>
            {translate('overview.background')}
          </Button>
        </span>
      </div>
    </div>
  )
}

/** What runs in the folder, and what became of the script that was run there. */
export function BackgroundWork({ home, script }: { home: Home; script: string | null }): ReactNode {
  const { traffic, jobs, threadId, onJobsChanged } = home
  // A job belongs to the script when the client owns it and its command equals the trimmed script,
  // so a script of ` npm test ` matches the job `npm test`. Without a script the comparison is
  // with undefined, which no command text equals, and only the jobs inside the folder remain.
  const ended = (jobs.data ?? []).filter(({ owner, command }) => owner === 'client' && command === script?.trim())
  // A job can be in both lists. The set compares objects, not ids, and keeps the order: those
  // inside the folder come first.
  const shown = [...new Set([...traffic.inside, ...ended])]
  if (shown.length === 0) return null
  return (
    <section className={styles.jobs} aria-label={translate('overview.background')}>
      {shown.map((job) => (
        <BackgroundJobRow key={job.id} job={job} thread={{ threadId }} detailed onChanged={onJobsChanged} />
      ))}
    </section>
  )
}
