/** Who is at work on a mission, and what was done. */
import type { ReactNode } from 'react'
import type { FleetReceipt, FleetWorker } from '#core/engine/fleet.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { revealNeed } from '#renderer/shell/stores/reveal.ts'
import styles from './board.module.css'
import type { WorkerNeed } from './need.ts'
import { useWaysToSessions } from './OpenSession.tsx'
import { ReceiptCard, receiptKey } from './ReceiptCard.tsx'
import type { Mission } from './useMission.ts'
import { WorkerCard } from './WorkerCard.tsx'

interface MissionPeopleProps {
  mission: Mission
  /**
   * The conversation that is open now, or null; it decides where a question is answered.
   */
  activeThreadId: string | null
  onChanged(): void
  onOpen(threadId: string): void
  /** Who else is at work, between the two. */
  children: ReactNode
}

/** The newest first; those of which nobody knows stay as they came. */
const byEnd = (one: FleetReceipt, other: FleetReceipt) =>
  (other.terminal_seq ?? 0) - (one.terminal_seq ?? 0) ||
  Date.parse(other.completed_at ?? '') - Date.parse(one.completed_at ?? '') ||
  0

/**
 * Joins three sources for each worker: the task from the run, the conversation from the members,
 * and a saved session from the receipts if the members know of none. The children stand between
 * the workers and the receipts.
 */
export function MissionPeople({ mission, activeThreadId, onChanged, onOpen, children }: MissionPeopleProps): ReactNode {
  const { run, workers, members, isLoading, problem } = mission
  // Made once for workers and receipts together, so bringing back a session from one card holds up
  // the others too.
  const ways = useWaysToSessions(onOpen)
  // toSorted makes a copy, so the mission's own list keeps its order. A missing number counts as
  // 0. A missing date gives NaN, which the last 0 in byEnd turns into a tie, and ties keep the
  // order in which they came.
  const receipts = mission.receipts.toSorted(byEnd)
  const coordinator = run?.coordinator_thread_id ?? null
  const specOf = (task: string | null | undefined) => run?.task_specs.find(({ id }) => id === task)
  // The worker's own id goes first; the task is the second way, for members listed under another
  // id.
  const memberOf = ({ worker_id: id, task_id: task }: FleetWorker) =>
    members?.workers.find(({ worker_id }) => worker_id === id) ??
    members?.workers.find(({ task_id }) => task_id === task)
  // The receipts are sorted already, so the first match is the newest receipt of this worker that
  // has a saved session. Searching mission.receipts instead could bring back an older one.
  const savedOf = ({ worker_id: id }: FleetWorker) =>
    receipts.find(({ worker_id, saved_session_id: saved }) => worker_id === id && saved)?.saved_session_id

  /** The question stands in the worker's own conversation, if that is open; else with the coordinator, beside all others. */
  const answerIn = (thread: string | null) => {
    // With t1 open, a question from the worker in t1 is answered there; one from the worker in t2
    // goes to the coordinator. A worker without a conversation goes to the coordinator as well.
    const place = thread !== null && thread === activeThreadId ? thread : coordinator
    // Without a place to answer the card gets null instead of a function that would do nothing.
    if (place === null) return null
    return ({ questionId, approvalId }: WorkerNeed) => {
      // Noted before the conversation is opened, so that it is known by then which question to
      // show.
      revealNeed({ id: place, questionId, approvalId })
      onOpen(place)
    }
  }
  // The order of the cases matters: loading hides the list, workers are shown even if there is a
  // problem, and the problem takes the place of the empty text. Of two attempts at one task, 1 and
  // 2, only the receipt of 2 is the latest; the check looks at attempts, not at the sorting.
  return (
    <>
      <Roster title={translate('fleet.board.roster_title')} count={workers.length} data={{ 'data-fleet-roster': '' }}>
        {isLoading ? (
          <div role="status" aria-busy aria-label={translate('work.coordinator.loading')}>
            <Skeleton height={56} />
          </div>
        ) : workers.length > 0 ? (
          <ul data-fleet-worker-list="">
            {workers.map((worker) => (
              <WorkerCard
                key={worker.task_id ?? worker.worker_id}
                worker={worker}
                spec={specOf(worker.task_id)}
                ways={ways}
                thread={memberOf(worker)?.thread_id ?? null}
                savedSession={memberOf(worker)?.saved_session_id ?? savedOf(worker) ?? null}
                onAnswer={answerIn(memberOf(worker)?.thread_id ?? null)}
                onChanged={onChanged}
              />
            ))}
          </ul>
        ) : problem ? (
          <p role="alert">{problem}</p>
        ) : (
          <p>{translate('work.fleet_no_workers')}</p>
        )}
      </Roster>
      {children}
      <Roster
        title={translate('fleet.board.evidence_title')}
        count={receipts.length}
        data={{ 'data-fleet-evidence-timeline': '' }}
      >
        {receipts.length > 0 ? (
          <ul data-fleet-receipt-list="">
            {receipts.map((receipt) => (
              <ReceiptCard
                key={receiptKey(receipt)}
                receipt={receipt}
                name={specOf(receipt.task_id)?.name.trim() || receipt.task_id}
                ways={ways}
                isLatest={!receipts.some((one) => one.task_id === receipt.task_id && one.attempt > receipt.attempt)}
              />
            ))}
          </ul>
        ) : (
          <p>{translate('fleet.board.evidence_empty')}</p>
        )}
      </Roster>
    </>
  )
}

interface RosterProps {
  title: string
  count: number
  /**
   * Marks for the section, spread last; the type admits names that begin with data- only.
   */
  data?: Readonly<Record<`data-${string}`, string>>
  children: ReactNode
}

/**
 * The title names the section for a screen reader and is its heading too. A count of 0 is not
 * shown.
 */
export const Roster = ({ title, count, data, children }: RosterProps): ReactNode => (
  <section className={styles.roster} aria-label={title} {...data}>
    <h3>
      {title}
      {count > 0 && <span className={styles.count}>{formatNumber(count)}</span>}
    </h3>
    {children}
  </section>
)
