/*
 * Lists background operations of a folder with their purpose, outcome and time. The operations
 * come from the parent in the order they are shown; nothing is sorted or fetched here.
 * jobStatusWord is exported, so its wording can be used outside the list too.
 */
import type { ReactNode } from 'react'
import type { JobOperation } from '#core/engine/jobs.ts'
import { formatClockTime, formatMonthDay } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import styles from './workspace.module.css'

/**
 * The order of the checks matters: the operation's own status comes first, then how the job ended,
 * and the exit code last. A job that timed out says so even if it has an exit code. 'Completed'
 * with 0 reads as completed, with 3 as exited with 3, and with null as blocked.
 */
export function jobStatusWord({ status, job_status, exit_code }: JobOperation): string {
  if (status === 'running') return translate('state.running')
  if (status === 'unknown') return translate('work.job_unknown')
  if (status === 'rejected') return translate('work.job_not_started')
  if (job_status === 'TimedOut') return translate('work.job_out_of_time')
  if (job_status === 'Killed') return translate('state.stopped')
  if (job_status === 'Completed' && exit_code === 0) return translate('fleet.run.completed')
  return exit_code === null ? translate('state.blocked') : translate('work.job_exited', { code: exit_code })
}

/**
 * `as const` keeps the exact text keys, which translate can then check.
 */
const purposes = {
  setup: 'workspace.run_setup',
  run: 'integrate.run',
  archive: 'integrate.archive',
  command: 'overview.background',
} as const

/**
 * The time of the last change, not of the start.
 */
const whenOf = ({ updated_at_ms: at }: JobOperation) =>
  translate('common.pair', { a: formatMonthDay(at), b: formatClockTime(at) })

/** What pages have had run in a folder, and how it went. */
export function JobOperationsList({ operations }: { operations: readonly JobOperation[] }): ReactNode {
  useLocale()
  return (
    <ul className={styles.jobs} aria-label={translate('overview.background')} data-workspace-operations="">
      {operations.map((operation) => (
        <li key={operation.id} data-operation-status={operation.status}>
          {translate(purposes[operation.purpose])} · {jobStatusWord(operation)}
          <small>{whenOf(operation)}</small>
        </li>
      ))}
    </ul>
  )
}
