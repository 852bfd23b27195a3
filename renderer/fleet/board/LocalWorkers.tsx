/** Who works on this computer beside the missions, and what agents have reported. */
import { type ReactNode, useId, useState } from 'react'
import { PeerMessageFrame } from '#renderer/content/peer/PeerMessageFrame.tsx'
import { type SubagentRun, sessionGroup, stateOfGroup } from '#renderer/foundation/fleet/work.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { summarizeWorkerRows } from '#renderer/foundation/state/workers/boards.ts'
import type { WorkerRow } from '#renderer/foundation/state/workers/rows.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { BoardStatusMark } from './BoardStatusMark.tsx'
import styles from './board.module.css'
import { CoordinatorInspectPanel } from './CoordinatorInspectPanel.tsx'
import { Roster } from './MissionPeople.tsx'

interface LocalWorkersProps {
  rows: readonly WorkerRow[]
  /** It stands beside the board already. */
  hidden: string | null
  /**
   * Handed to the open inspect panel, which looks again when it changes.
   */
  seq: number
  onOpen(threadId: string): void
}

/**
 * Lists the workers among the rows, each with its state, its need and its branch, and opens a look
 * into one of them below its own entry.
 */
export function LocalWorkers({ rows, hidden, seq, onOpen }: LocalWorkersProps): ReactNode {
  const api = useHost(({ api }) => api)
  // One id is enough for all rows, because no more than one panel is open at a time. The button
  // refers to it only while its panel exists.
  const panelId = useId()
  // The id of the row that is looked into, or null. Pressing the same button again closes it, and
  // pressing another moves the panel there. As it is an id and not a position, it stays with its
  // worker when the rows change order.
  const [inspected, inspect] = useState<string | null>(null)
  // The hidden one is taken out before counting, so the number in the heading agrees with the
  // list. With null nobody is taken out.
  const workers = summarizeWorkerRows(rows).workers.filter(({ id }) => id !== hidden)
  // Has to stay below the hooks, which must run on each render. Without workers even the heading
  // is left out.
  if (workers.length === 0) return null
  return (
    <Roster
      title={translate('fleet.board.local_roster_title')}
      count={workers.length}
      data={{ 'data-fleet-local-workers': '' }}
    >
      <ul data-coordinator-worker-list="">
        {workers.map((row) => (
          <li key={row.id} className={styles.worker} data-coordinator-worker={row.id}>
            <BoardStatusMark state={stateOfGroup[sessionGroup(row)]} word={row.needs ?? row.word} />
            <h4 className="cut" dir="auto">
              {row.title}
            </h4>
            {row.needs && <p dir="auto">{row.needs}</p>}
            <small className="cut">{row.branch && <code>{row.branch}</code>}</small>
            <span className={styles.doings}>
              <Button
                variant="ghost"
                data-size="compact"
                aria-expanded={inspected === row.id}
                aria-controls={inspected === row.id ? panelId : undefined}
                data-coordinator-inspect={row.id}
                onClick={() => inspect(inspected === row.id ? null : row.id)}
              >
                {translate('work.coordinator.inspect')}
              </Button>
              <Button variant="ghost" data-size="compact" onClick={() => onOpen(row.id)}>
                {translate('work.open_session')}
              </Button>
            </span>
            {inspected === row.id && <CoordinatorInspectPanel api={api} row={row} panelId={panelId} refreshSeq={seq} />}
          </li>
        ))}
      </ul>
    </Roster>
  )
}

interface PeerReportsProps {
  runs: readonly SubagentRun[]
  /** Whose workers have cards of their own. */
  missions: readonly { id: string }[]
}

export function PeerReports({ runs, missions }: PeerReportsProps): ReactNode {
  // Keeps runs that have something to say and whose mission isn't among those given. With missions
  // a and b, a report from mission c is shown and one from a is not; a run without a mission
  // passes too. The summary! below relies on this filter.
  const reports = runs.filter((run) => run.summary && !missions.some(({ id }) => id === run.missionId))
  if (reports.length === 0) return null
  // A time of 0 or an empty one is passed on as null, so the frame gets no false date.
  return (
    <Roster
      title={translate('work.coordinator.peer_reports')}
      count={reports.length}
      data={{ 'data-coordinator-peer-reports': '' }}
    >
      {reports.map(({ id, title, role, summary, updatedAt }) => (
        <PeerMessageFrame key={id} compact sender={title} role={role} body={summary!} timestamp={updatedAt || null} />
      ))}
    </Roster>
  )
}
