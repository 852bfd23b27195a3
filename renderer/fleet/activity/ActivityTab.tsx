/** What has happened in a mission, the newest first, as it happens. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { FleetEvent } from '#core/engine/fleet.ts'
import { replayFleetEvents } from '#renderer/foundation/fleet/client.ts'
import { type FleetStreamStatus, followFleetEvents } from '#renderer/foundation/fleet/events.ts'
import { fleetEventSummary } from '#renderer/foundation/fleet/evidence.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { BoardPage } from '#renderer/fleet/board/BoardPage.tsx'
import { BoardStatusMark } from '#renderer/fleet/board/BoardStatusMark.tsx'
import styles from '#renderer/fleet/board/board.module.css'
import { formatEventTime } from '#renderer/fleet/board/formats.ts'
import { type BoardMark, inLine } from '#renderer/fleet/board/words.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { PauseIcon, PlayIcon, RefreshIcon } from '#renderer/kit/icons/icons.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

/**
 * Bounds both the memory and the list. The count that is shown and handed to onCount therefore
 * stops here too.
 */
const mostShown = 200

/**
 * All that the stream and a refresh have brought so far. Both write to it through merge, so they
 * may overlap without listing an event twice.
 */
interface Log {
  events: readonly FleetEvent[]
  /** The events after it are still to come. */
  cursor: string | null
  /** What was before is no longer kept. */
  truncated: boolean
  /**
   * Stands beside the events and doesn't replace them; null when there is nothing to report.
   */
  problem: string | null
}

const nothing: Log = { events: [], cursor: null, truncated: false, problem: null }

/**
 * The stream knows nothing of the two added words: they are set here while no stream is open.
 */
type Status = FleetStreamStatus | 'idle' | 'paused'

const standings: Readonly<Record<Status, readonly [BoardMark, TextKey]>> = {
  idle: ['resting', 'state.idle'],
  connecting: ['running', 'state.starting'],
  live: ['ready', 'fleet.board.stream_live'],
  reconnecting: ['running', 'state.reconnecting'],
  paused: ['needs-you', 'fleet.board.stream_paused'],
  error: ['blocked', 'fleet.board.stream_error'],
}

/** Each event once, and only the latest. */
function merge(log: Log, events: readonly FleetEvent[], about: Partial<Log>): Log {
  // Events are told apart by their cursor. With 195 in the log and 10 fresh ones, 205 are joined
  // and the oldest five fall off the front.
  const fresh = events.filter(({ cursor }) => !log.events.some((one) => one.cursor === cursor))
  // An undefined cursor means that nothing was said and the old one stays, while null is taken
  // over as it is. Truncated never goes back to false within a log, and a problem is cleared once
  // events arrive, but not by an empty batch.
  return {
    events: fresh.length ? [...log.events, ...fresh].slice(-mostShown) : log.events,
    cursor: about.cursor === undefined ? log.cursor : about.cursor,
    truncated: log.truncated || about.truncated === true,
    problem: events.length ? null : log.problem,
  }
}

interface ActivityTabProps {
  /** Null while there is no mission. */
  run: string | null
  /** How much has happened, as far as it is listed. */
  onCount(events: number): void
}

/**
 * The key starts a new Activity for another run, so its log, cursor and pause don't carry over.
 */
export const ActivityTab = ({ run, onCount }: ActivityTabProps): ReactNode =>
  run === null ? (
    <BoardPage>
      <p>{translate('fleet.board.activity_no_run')}</p>
    </BoardPage>
  ) : (
    <Activity key={run} run={run} onCount={onCount} />
  )

function Activity({ run, onCount }: ActivityTabProps & { run: string }) {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const [log, setLog] = useState(nothing)
  const [status, setStatus] = useState<Status>('idle')
  const [isPaused, setPaused] = useState(false)
  const cursor = useRef(log.cursor)
  // The ref lets the effect below start from the newest cursor without depending on it. As a
  // dependency, each batch of events would close the stream and open it again.
  cursor.current = log.cursor
  const [begin] = useState(() => latest())

  useEffect(() => {
    // Paused goes before idle, so the pause is still shown while the engine isn't ready.
    if (!isReady || isPaused) return setStatus(isPaused ? 'paused' : 'idle')
    // What this returns is the effect's cleanup, run on a pause, a change of folder or when the
    // engine stops being ready. On resuming, after holds the last cursor, so the events missed
    // meanwhile are asked for.
    return followFleetEvents({
      ...{ api, workspace: folder, runId: run, after: cursor.current, onStatus: setStatus },
      onEvents: (events, about) => setLog((log) => merge(log, events, about)),
      onError: (problem) => setLog((log) => ({ ...log, problem })),
    })
  }, [api, folder, run, isReady, isPaused])
  // Beginning once more on the way out makes a refresh that is still under way no longer the
  // latest, so its answer is dropped.
  useEffect(() => () => void begin(), [begin])
  useEffect(() => onCount(log.events.length), [log, onCount])

  // Asks once for up to 50 events after the cursor, and works while paused too. If it is pressed
  // twice, only the later answer is used; a failure keeps the events and shows its error.
  async function refresh() {
    const isLatest = begin()
    const page = await replayFleetEvents(api, folder, run, { after: cursor.current, limit: 50 })
    if (!isLatest()) return
    if (!page.ok) return setLog((log) => ({ ...log, problem: page.error }))
    const { events, next_cursor: next, history_truncated: truncated } = page.data
    // The cursor is left out when there is no next one, since a null would wipe the place to go on
    // from. The problem is cleared outside merge, because a page without events is a success as
    // well.
    setLog((log) => ({ ...merge(log, events, { truncated, ...(next !== null && { cursor: next }) }), problem: null }))
  }
  const [mark, word] = standings[status]
  return (
    <BoardPage>
      <div className={styles.begin}>
        <BoardStatusMark state={mark} word={translate(word as 'state.idle')} />
        <span>{translate(word as 'state.idle')}</span>
        <span className={styles.count}>{formatNumber(log.events.length)}</span>
        <span className="space" />
        <Button
          variant="ghost"
          data-size="compact"
          icon={isPaused ? <PlayIcon size={14} /> : <PauseIcon size={14} />}
          data-fleet-activity-pause=""
          onClick={() => setPaused(!isPaused)}
        >
          {translate(isPaused ? 'fleet.board.resume_stream' : 'fleet.board.pause_stream')}
        </Button>
        <IconButton
          label={translate('pulls.refresh')}
          icon={<RefreshIcon size={14} />}
          data-size="compact"
          disabled={!isReady}
          data-fleet-activity-refresh=""
          onClick={() => void refresh()}
        />
      </div>
      {log.truncated && <p>{translate('fleet.board.activity_truncated')}</p>}
      {log.problem && <p role="alert">{log.problem}</p>}
      {log.events.length === 0 ? (
        <p data-fleet-activity-empty="">{translate('fleet.board.activity_empty')}</p>
      ) : (
        <ol className={styles.events} data-fleet-activity-list="">
          {log.events.toReversed().map((event) => (
            <li key={event.cursor} data-fleet-event={event.cursor}>
              <code className="cut">{event.event}</code>
              <time>{formatEventTime(event.timestamp)}</time>
              <p className="cut" dir="auto">
                {fleetEventSummary(event)}
              </p>
              <small>{inLine(event.task_id, event.worker_seq != null && `#${formatNumber(event.worker_seq)}`)}</small>
            </li>
          ))}
        </ol>
      )}
    </BoardPage>
  )
}
