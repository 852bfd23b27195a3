/** The folder's missions in a line each, which opens to their workers. */
import { type ReactNode, useId, useState } from 'react'
import { redactCredentials } from '#core/secrets/credentials.ts'
import {
  type FleetRunDetail,
  type FleetRunSummary,
  isFleetRunActive,
  useFleetRunDetail,
  useFleetRuns,
} from '#renderer/foundation/fleet/runs.ts'
import { formatClockTime, formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { inLine, resultWord, runStateMark, runWord, workerStateMark, workerWord } from '#renderer/fleet/board/words.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { CollapsibleSection } from '#renderer/kit/layout/disclosure/Sections.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import styles from './runs.module.css'

export function FleetRunsList(): ReactNode {
  useLocale()
  const headingId = useId()
  // Runs that are there are listed even when `unavailable` is set. That flag only decides which
  // sentence stands in for an empty list, and whether it is announced as a status.
  const { runs, status, unavailable } = useFleetRuns()
  // It may have many: nothing is said before it is known.
  if (status === null) return null
  return (
    <section aria-labelledby={headingId} className={styles.runs} data-fleet-runs="">
      <h3 id={headingId}>{translate('work.fleet')}</h3>
      {runs?.length ? (
        runs.map((run) => <FleetRunRow key={run.id} run={run} />)
      ) : (
        <p role={unavailable ? 'status' : undefined}>
          {translate(unavailable ? 'work.fleet_unavailable' : 'work.fleet_empty')}
        </p>
      )}
    </section>
  )
}

/**
 * Each row holds its own open state. The list keys rows by run id, so a row stays open when the
 * runs are read again or change their order.
 */
function FleetRunRow({ run }: { run: FleetRunSummary }) {
  const [isOpen, setOpen] = useState(false)
  const word = runWord(run.status)
  // The detail view is mounted only while the row is open, so `useFleetRunDetail` runs for open
  // rows alone. Closing a row also forgets which worker was chosen in it.
  return (
    <div data-fleet-run={run.id} data-fleet-status={run.status}>
      <CollapsibleSection
        flush
        headingLevel={4}
        title={run.name}
        aria-label={`${run.name} — ${word}`}
        aside={<StatusLine state={runStateMark(run.status)} word={word} size={12} />}
        open={isOpen}
        onOpenChange={setOpen}
      >
        {isOpen && <FleetRunDetailView run={run} />}
      </CollapsibleSection>
    </div>
  )
}

function FleetRunDetailView({ run }: { run: FleetRunSummary }) {
  const { detail, failed } = useFleetRunDetail(run.id, isFleetRunActive(run))
  // The counts come from the summary and not from the detail, so they are there while the detail
  // still loads. Below them, a detail that is known wins over `failed`; the skeleton shows only
  // while there is neither.
  const done = { done: formatNumber(run.tasksDone), total: formatNumber(run.tasks) }
  return (
    <div className={styles.run}>
      <dl>
        <dt>{translate('work.fleet_run_id')}</dt>
        <dd>
          <code className="cut">{run.id}</code>
        </dd>
        <dt>{translate('overview.tasks')}</dt>
        <dd>{translate('work.of', done)}</dd>
        <dt>{translate('work.fleet_workers')}</dt>
        <dd>{formatNumber(run.workers)}</dd>
      </dl>
      {detail ? (
        <Workers workers={detail.workers} names={run.taskNames} />
      ) : failed ? (
        <p role="status">{translate('work.fleet_detail_unavailable')}</p>
      ) : (
        <Skeleton shape="text" lines={2} delay={150} />
      )}
    </div>
  )
}

/**
 * One worker with its receipt, taken from the detail's own type so that the two can't drift apart.
 */
type Member = FleetRunDetail['workers'][number]

function Workers({ workers, names }: FleetRunDetail & { names: FleetRunSummary['taskNames'] }) {
  const [chosen, setChosen] = useState<string | null>(null)
  // Has to stay below `useState`: React needs the same hooks in each render, also when the list
  // goes from empty to filled.
  if (workers.length === 0) return <p>{translate('work.fleet_no_workers')}</p>
  // The name of the worker's task comes first, then its role. The result may be blank or
  // undefined, so both callers add a fallback with `||`: the filter a step number, the row the
  // worker's id.
  const nameOf = ({ worker: { task_id: task, role } }: Member) => names.get(task ?? '') ?? role?.trim()
  // A chosen worker may be gone from a later detail. If `w2` was chosen and only `w1` and `w3` are
  // left, this is empty: all workers are listed and the button for all is the pressed one.
  const shown = workers.filter(({ worker }) => worker.worker_id === chosen)
  const choice = (id: string | null, label: string) => (
    <Button
      key={id}
      variant="ghost"
      data-size="compact"
      aria-pressed={(shown.length > 0 ? chosen : null) === id}
      onClick={() => setChosen(id)}
    >
      {label}
    </Button>
  )
  // With a single worker there is nothing to filter, so the toolbar is left out. Step numbers
  // count from 1 in the order of the full list, and don't shift when one worker is chosen.
  return (
    <>
      {workers.length > 1 && (
        <div role="toolbar" aria-label={translate('work.fleet_workers')} className={styles.filter}>
          {choice(null, translate('sessions.filter.all'))}
          {workers.map((member, at) =>
            choice(member.worker.worker_id, nameOf(member) || translate('agent.step', { n: at + 1 })),
          )}
        </div>
      )}
      <ul>
        {(shown.length > 0 ? shown : workers).map((member) => (
          <WorkerRow key={member.worker.worker_id} {...member} name={nameOf(member)} />
        ))}
      </ul>
    </>
  )
}

function WorkerRow({ worker, receipt, name }: Member & { name: string | undefined }) {
  const { worker_id: id, status, external_agent: agent, external_agent_transport: transport } = worker
  // A time that can't be parsed gives NaN. The line below then hands `false` to `inLine` in place
  // of a time, and the result stands without one.
  const at = Date.parse(receipt?.completed_at ?? '')
  const result = receipt
    ? inLine(translate('work.fleet_receipt', { result: resultWord(receipt) }), !Number.isNaN(at) && formatClockTime(at))
    : translate('work.fleet_no_receipt')
  // Trimming turns a blank error into an empty string, which renders nothing. The text goes
  // through `redactCredentials` before it is shown, because a worker's error can quote anything.
  const error = worker.last_error?.trim()
  // The mark carries no visible word, since the status is written out in the line below. The id
  // stays readable as the title when a name takes its place. The transport appears only behind an
  // agent, in capitals: `stdio` becomes `(STDIO)`.
  return (
    <li data-fleet-worker={id} data-worker-status={status}>
      <span>
        <StatusLine state={workerStateMark(status)} word={workerWord(status)} markOnly size={12} />
      </span>
      <span title={id} className="cut">
        {name || id}
        {agent?.trim() && <small>{` ${agent.trim()}${transport ? ` (${transport.toUpperCase()})` : ''}`}</small>}
      </span>
      <small>{inLine(workerWord(status), result)}</small>
      {error && <small dir="auto">{redactCredentials(error)}</small>}
    </li>
  )
}
