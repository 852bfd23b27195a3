/** A look inside a piece of work, without going there. */
import type { ReactNode } from 'react'
import type { FleetWorker } from '#core/engine/fleet.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { ExecutionFacts } from '#renderer/content/execution/ExecutionFacts.tsx'
import { PeerMessageFrame } from '#renderer/content/peer/PeerMessageFrame.tsx'
import { type FleetRunSummary, isFleetRunActive, useFleetRunDetail } from '#renderer/foundation/fleet/runs.ts'
import {
  fleetRunGroup,
  type SubagentRun,
  type WorkBoardGroup,
  type WorkBoardItem,
} from '#renderer/foundation/fleet/work.ts'
import type { WorkerRow } from '#renderer/foundation/state/workers/rows.ts'
import { formatDayTime } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Answers, type RowActions } from './Answers.tsx'
import type { Fact } from './facts.tsx'
import { GroupMark, workGroupLabel } from './marks.tsx'
import type { Answering } from './useAnswers.ts'
import styles from './work.module.css'

interface PeekProps {
  item: WorkBoardItem
  actions: RowActions
  facts: readonly Fact[]
  /**
   * The conversation that answers the approval, or null when it is answered here. It decides which
   * buttons stand at the bottom.
   */
  owner: string | null
  answering: Answering | undefined
}

/**
 * Shows the body for the item's kind, then its known facts, then what can be done. Once an
 * approval is decided its answer buttons go away; after a failure they stay, with an alert above
 * them, so that it can be tried again. The separate button for the session is left out when there
 * is an owner, because `Answers` then already offers to open that conversation.
 */
export function Peek({ item, actions, facts, owner, answering }: PeekProps): ReactNode {
  const session = item.sessionId
  // Only facts with a value are told here. The words for absence, which the row hands to its
  // cells, are dropped, and without any value there is no list at all.
  const told = facts.filter(({ value }) => value !== null)
  return (
    <div className={styles.peek} data-work-peek="">
      <PeekBody item={item} />
      {told.length > 0 && (
        <dl className={styles.narrow}>
          {told.map(({ name, value, more }) => (
            <div key={name}>
              <dt>{name}</dt>
              <dd>{[value, more].filter(Boolean).join(' · ')}</dd>
            </div>
          ))}
        </dl>
      )}
      {answering === 'failed' && <p role="alert">{translate('work.approval_error')}</p>}
      <div className={styles.ways}>
        {item.kind === 'approval' && answering !== 'decided' && (
          <Answers {...{ actions, owner, answering }} approval={item.approval.approval_id} />
        )}
        {session && !owner && (
          <Button variant="ghost" data-size="compact" onClick={() => actions.open(session)}>
            {translate('work.open_session')}
          </Button>
        )}
      </div>
    </div>
  )
}

/**
 * The name is the React key, so no two facts in one list may share it.
 */
const Facts = ({ facts }: { facts: readonly (readonly [name: string, value: ReactNode])[] }) => (
  <dl>
    {facts.map(([name, value]) => (
      <div key={name}>
        <dt>{name}</dt>
        <dd>{value}</dd>
      </div>
    ))}
  </dl>
)

/**
 * The switch on `kind` is what lets the compiler know which field each case may read. A new kind
 * of item needs its own case here, or its peek has no body. Target and summary of an approval are
 * both shown when present, whereas the row's own line has room for just one of them.
 */
function PeekBody({ item }: { item: WorkBoardItem }): ReactNode {
  switch (item.kind) {
    case 'approval': {
      const { tool_name, target, summary } = item.approval
      return (
        <>
          <Facts facts={[[translate('your_vuzez.approvals.tool'), <code key="tool">{tool_name}</code>]]} />
          {target && <pre>{redactCredentials(target)}</pre>}
          {summary && <p dir="auto">{redactCredentials(summary)}</p>}
        </>
      )
    }
    case 'fleet':
      return <FleetRunWorkers run={item.fleetRun} />
    case 'subagent':
      return <AgentPeek run={item.agentRun} place={item.environment} />
    case 'session':
      return <SessionPeek row={item.workRow} />
  }
}

/**
 * What the session needs is shown only when there is something, and a session without a branch
 * gets one fact instead of an empty second one.
 */
function SessionPeek({ row }: { row: WorkerRow }) {
  const { environment, workspace, needs, word, branch } = row
  return (
    <>
      <ExecutionFacts location={environment} workspace={workspace} />
      {needs && <p dir="auto">{needs}</p>}
      <Facts
        facts={[
          [translate('sessions.status'), word],
          ...(branch ? [[translate('workspace.branch'), <code key="branch">{branch}</code>] as const] : []),
        ]}
      />
    </>
  )
}

/**
 * The place comes from the board item, while workspace and access come from the run's execution.
 * The summary is shown as the objective, with credentials taken out first.
 */
function AgentPeek({ run, place }: { run: SubagentRun; place: string | null }) {
  const { execution, summary } = run
  return (
    <>
      <ExecutionFacts location={place} workspace={execution.workspace} access={execution.access} />
      {summary && <Facts facts={[[translate('work.objective'), redactCredentials(summary)]]} />}
    </>
  )
}

function FleetRunWorkers({ run }: { run: FleetRunSummary }) {
  // The detail is asked for only once this is mounted, that is when the row is peeked into. The
  // two facts below come from the summary in `run`, so they are there before any detail is.
  const { detail, failed } = useFleetRunDetail(run.id, isFleetRunActive(run))
  // Without a detail neither the list nor the sentence for no workers appears: undefined is not
  // equal to 0, so "not loaded yet" isn't mistaken for "none".
  return (
    <>
      <Facts
        facts={[
          [translate('work.fleet_tasks'), `${run.tasksDone} / ${run.tasks}`],
          [translate('customize.ossels'), run.workers],
        ]}
      />
      {failed && <p role="alert">{translate('work.fleet_detail_unavailable')}</p>}
      {detail?.workers.length === 0 && <p>{translate('work.fleet_no_workers')}</p>}
      {detail && detail.workers.length > 0 && (
        <ul className={styles.hands}>
          {detail.workers.map(({ worker, receipt }) => {
            const task = worker.task_id ?? ''
            // The task's name comes first, then the worker's role, then its id. `||` also passes
            // over empty text, so a blank name or role doesn't win.
            const name = redactCredentials(run.taskNames.get(task) || worker.role || worker.worker_id)
            // An error takes precedence over a result summary, and that over the receipt's result.
            // `??` moves on only from null or undefined.
            const said = worker.last_error ?? worker.runtime_state?.result_summary ?? receipt?.result
            const group = groupOf(worker)
            return (
              <li key={worker.worker_id}>
                <GroupMark group={group} word={workGroupLabel(group)} />
                <span className="cut">{name}</span>
                {said && (
                  <PeerMessageFrame
                    compact
                    sender={name}
                    body={said}
                    timestamp={formatDayTime(receipt?.completed_at) || null}
                  />
                )}
              </li>
            )
          })}
        </ul>
      )}
    </>
  )
}

/** Workers have words of their own for being at it. */
function groupOf({ status, runtime_state: now }: FleetWorker): WorkBoardGroup {
  // Tested before the status, because a worker can be waiting while its status still counts as
  // working. 'busy' and waiting for the user gives 'needs_you'; 'busy' alone gives 'working'.
  // Statuses outside the four below are sorted by `fleetRunGroup`, as for whole runs.
  if (now?.agent_status === 'waiting_for_user') return 'needs_you'
  return ['busy', 'online', 'starting', 'draining'].includes(status) ? 'working' : fleetRunGroup({ status })
}
