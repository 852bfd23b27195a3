/** The first tab of the board: one mission, and who else works on this computer. */
import { type ReactNode, use, useEffect } from 'react'
import type { FleetRun } from '#core/engine/fleet.ts'
import { runName } from '#renderer/foundation/fleet/client.ts'
import { readWorkerPins } from '#renderer/foundation/fleet/pins.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { MissionFormGate } from '#renderer/fleet/form/MissionFormGate.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { PlusIcon, RefreshIcon } from '#renderer/kit/icons/icons.ts'
import { BoardPage, CompactContext } from './BoardPage.tsx'
import styles from './board.module.css'
import { LocalWorkers, PeerReports } from './LocalWorkers.tsx'
import { MissionBar, MissionWays } from './MissionBar.tsx'
import { MissionPeople } from './MissionPeople.tsx'
import type { FleetBoardProps } from './types.ts'
import type { BoardRuns } from './useBoardRuns.ts'
import { useMission } from './useMission.ts'
import { runWord } from './words.ts'

/** Nobody can say which models its workers would get. */
const pinNotice = (run: FleetRun) =>
  readWorkerPins(run) ? null : translate('fleet.mission.pin_mismatch', { run: runName(run) })

/**
 * One shared empty list, so that the form is given the same reference at each render rather than a
 * new array.
 */
const none: never[] = []

export interface OverviewProps extends FleetBoardProps {
  runs: BoardRuns
  seq: number
  agentSeq: number
  onRefreshAll(): void
}

/**
 * The choice of mission lives in `runs`, and its details come from `useMission`. With a mission
 * selected, the bar and its people are drawn and `others` goes inside the people's list; without
 * one, a hint is drawn and `others` follows it. The form gate wraps both, so a mission can be
 * begun in either case.
 */
export function Overview({ runs, seq, agentSeq, onRefreshAll, ...props }: OverviewProps): ReactNode {
  const { activeThreadId, coordinatorThreadId, rows, agentRuns } = props
  const { onOpenSession, onStartLocalWorker, onWorkerShown } = props
  const isCompact = use(CompactContext)
  const { selected } = runs
  // Three facts of the summary in one string, so it compares by value even when the list brings a
  // new object. With 3 tasks done and 2 workers it is "running 3 2"; one more task done makes it
  // "running 4 2".
  const standing = selected ? `${selected.status} ${selected.tasksDone} ${selected.workers}` : ''
  const isActive = selected?.status === 'running' || selected?.status === 'queued'
  const mission = useMission(selected?.id ?? null, { isActive, standing, seq, agentSeq })
  // The mission's own reading goes before the listed summary, which fills in until that reading is
  // there.
  const status = mission.run?.lifecycle_status ?? selected?.status ?? 'idle'
  // The first worker that has a conversation, which needn't be the first worker; null while none
  // has one.
  const worker = mission.members?.workers.find(({ thread_id: thread }) => thread)?.thread_id ?? null
  // Runs after the first render and again when the worker or the callback is another. React takes
  // what the callback returns for a cleanup, so it must return nothing.
  useEffect(() => onWorkerShown?.(worker), [onWorkerShown, worker])
  // A notice noted for this mission goes before one worked out from its run. Either of them keeps
  // `canStart` false below, as does a run that isn't read yet.
  const notice = selected && (runs.notices[selected.id] ?? (mission.run && pinNotice(mission.run)))

  const refresh = (
    <IconButton
      label={translate('pulls.refresh')}
      icon={<RefreshIcon size={14} />}
      data-size="compact"
      data-fleet-board-refresh=""
      onClick={onRefreshAll}
    />
  )
  // Built once and placed in one of two spots: the foot of the page when compact, else inside the
  // bar. The key gives each mission its own state, so nothing pressed on one shows on the next.
  const ways = selected && (
    <>
      <span className={styles.state}>{runWord(status)}</span>
      <MissionWays
        key={selected.id}
        id={selected.id}
        status={status}
        leader={selected.coordinatorThreadId}
        canStart={mission.run !== null && !notice}
        onChanged={onRefreshAll}
      />
    </>
  )
  const others = (
    <>
      <LocalWorkers rows={rows} hidden={isCompact ? activeThreadId : null} seq={seq} onOpen={onOpenSession} />
      <PeerReports runs={agentRuns} missions={runs.shown} />
    </>
  )
  return (
    <MissionFormGate
      coordinatorThreadId={coordinatorThreadId}
      leaders={coordinatorThreadId === null ? rows : none}
      onRefresh={onRefreshAll}
      onPinMismatch={runs.note}
      onCreated={(run, warnings) => {
        // Added before the lists are read anew, so the new mission is chosen and shown even while
        // the list doesn't hold it yet.
        runs.add(run, warnings)
        onRefreshAll()
      }}
    >
      {(begin) => (
        <BoardPage foot={isCompact && ways}>
          <div className={styles.begin}>
            {begin}
            {refresh}
          </div>
          {runs.warning && <p role="status">{runs.warning}</p>}
          {selected ? (
            <>
              <MissionBar summary={selected} runs={runs.shown} onChoose={runs.choose} {...{ status, mission, notice }}>
                {!isCompact && <span className={styles.ways}>{ways}</span>}
              </MissionBar>
              <MissionPeople
                key={selected.id}
                {...{ mission, activeThreadId }}
                onChanged={onRefreshAll}
                onOpen={onOpenSession}
              >
                {others}
              </MissionPeople>
            </>
          ) : (
            <>
              <section className={styles.mission} data-fleet-empty="">
                <h3>{translate('fleet.board.no_fleet_title')}</h3>
                <p>{translate('fleet.board.no_fleet_hint')}</p>
                {onStartLocalWorker && (
                  <Button
                    variant="ghost"
                    icon={<PlusIcon size={16} />}
                    data-fleet-start-local-worker=""
                    onClick={onStartLocalWorker}
                  >
                    {translate('nav.new_session')}
                  </Button>
                )}
              </section>
              {others}
            </>
          )}
        </BoardPage>
      )}
    </MissionFormGate>
  )
}
