/** One worker of a mission: what it does, what it needs, and what the person can do about it. */
import { type ReactNode, useState } from 'react'
import type { FleetRun, FleetWorker } from '#core/engine/fleet.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { type FleetWorkerAction, fleetWorkerAction } from '#renderer/foundation/fleet/client.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { PauseIcon, RetryIcon, StopIcon } from '#renderer/kit/icons/icons.ts'
import { BoardStatusMark } from './BoardStatusMark.tsx'
import styles from './board.module.css'
import { needOf, type WorkerNeed } from './need.ts'
import { OpenSession, type WaysToSessions } from './OpenSession.tsx'
import { inLine, workerStateMark, workerWord } from './words.ts'

interface WorkerCardProps {
  worker: FleetWorker
  /**
   * Undefined where the run has no such task; the card is then named by the role or the id.
   */
  spec: FleetRun['task_specs'][number] | undefined
  ways: WaysToSessions
  /** Its conversation, while that is open to everybody. */
  thread: string | null
  savedSession: string | null
  /** Shows the question that it waits with; null where that can't be shown. */
  onAnswer: ((need: WorkerNeed) => void) | null
  /** Something was done to it. */
  onChanged(): void
}

/**
 * In lower case, so a status must be lowered before it is looked up. Both spellings of "canceled"
 * count.
 */
const over = ['offline', 'retired', 'stopped', 'completed', 'failed', 'canceled', 'cancelled']

/**
 * What can be done in a given status. "busy" allows all three, "starting" all but restart,
 * "draining" only stop, "failed" only restart, and "retired" nothing. A status that isn't listed
 * is taken for a worker at work.
 */
function ways(status: string) {
  const isOver = over.includes(status)
  return {
    interrupt: !isOver && status !== 'draining',
    stop: !isOver,
    restart: !['retired', 'starting', 'draining'].includes(status),
  }
}

/**
 * A name "x" with transport "acp" gives "x (ACP)", and without a transport just "x". Without a
 * name the result is falsy and no tag is drawn.
 */
const agentTag = ({ external_agent: name, external_agent_transport: transport }: FleetWorker) =>
  name && (transport ? `${name} (${transport.toUpperCase()})` : name)

/**
 * Draws the worker as it was last read. A press goes through `act` to the Engine, and success
 * calls `onChanged` instead of changing the card, so the new status comes with the next reading.
 * The prop `ways` is called `sessions` inside, as `ways` is the function above.
 */
export function WorkerCard({
  worker,
  spec,
  ways: sessions,
  thread,
  savedSession,
  onAnswer,
  onChanged,
}: WorkerCardProps) {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const isHere = useIsHere()
  const [busy, setBusy] = useState<FleetWorkerAction | null>(null)
  const [problem, setProblem] = useState<string | null>(null)
  const { worker_id: id, task_id: task, status, role, objective, latest_event: event, runtime_state: now } = worker
  const need = needOf(worker)
  const can = ways(status.toLowerCase())
  // A blank name of the task gives way to the role, and an empty role to the id. The small line
  // below repeats the id only when it isn't already the name.
  const name = spec?.name.trim() || role || id
  // What went wrong with a press on this card goes first, then a session that couldn't be opened,
  // then the worker's own last error. `problem` stays until the next press clears it.
  const error = problem ?? sessions.problems[`worker:${id}`] ?? worker.last_error
  const tag = agentTag(worker)
  // An event wins by being there, whatever its label; otherwise the first of message, result
  // summary and objective that isn't null is taken.
  const doing = event ? event.label : (now?.latest_message ?? now?.result_summary ?? objective)
  const steps = now?.steps_taken ? translate('fleet.board.steps', { n: formatNumber(now.steps_taken) }) : null

  // One action at a time: while one is under way, another press does nothing. The old problem is
  // cleared at the start, so a message that is seen belongs to the latest press.
  async function act(action: FleetWorkerAction) {
    if (busy) return
    setBusy(action)
    setProblem(null)
    const result = await fleetWorkerAction(api, folder, id, action)
    // Once `isHere` says no, the answer is dropped: no state is set and `onChanged` isn't called.
    if (!isHere()) return
    setBusy(null)
    if (result.ok) onChanged()
    else setProblem(result.error)
  }

  // All three buttons are disabled while one action runs, but only the pressed one is marked busy.
  // They stay focusable, so the keyboard focus isn't lost when a press disables the button under
  // it.
  const button = (action: FleetWorkerAction, label: string, icon: ReactNode) => (
    <IconButton
      label={label}
      icon={icon}
      data-size="compact"
      aria-busy={busy === action || undefined}
      disabled={!isReady || busy !== null || !can[action]}
      focusableWhenDisabled
      {...{ [`data-fleet-worker-${action}`]: id }}
      onClick={() => void act(action)}
    />
  )
  // A need takes the place of both the status and what the worker is doing. What it does is also
  // left out when it equals the error, so the same text doesn't stand there twice. Both texts are
  // redacted here; that of the need already was in `needOf`.
  return (
    <li className={styles.worker} data-fleet-worker-card={id} data-worker-status={status}>
      <BoardStatusMark
        state={need ? 'needs-you' : workerStateMark(status)}
        word={need ? translate('state.needs_you') : workerWord(status)}
      />
      <h4 className="cut" dir="auto">
        {name}
        {tag && (
          <small data-worker-agent="" data-worker-transport={worker.external_agent_transport ?? undefined}>
            {tag}
          </small>
        )}
      </h4>
      {need ? (
        <p dir="auto">{inLine(translate('state.needs_you'), need.text)}</p>
      ) : (
        doing && doing !== error && <p dir="auto">{redactCredentials(doing)}</p>
      )}
      {error && <p role="alert">{redactCredentials(error)}</p>}
      {need && onAnswer && (
        <Button
          data-size="compact"
          className={styles.answer}
          data-fleet-worker-answer={id}
          onClick={() => onAnswer(need)}
        >
          {translate('fleet.board.answer')}
        </Button>
      )}
      <small className="cut">{inLine(task, steps, id !== name && id)}</small>
      <span className={styles.doings}>
        <OpenSession
          ways={sessions}
          at={`worker:${id}`}
          thread={thread}
          savedSession={savedSession}
          data={{ 'data-fleet-worker-open-session': id }}
        />
        {button('interrupt', translate('fleet.board.interrupt'), <PauseIcon size={14} />)}
        {button('stop', translate('action.stop'), <StopIcon size={14} />)}
        {button('restart', translate('fleet.board.restart'), <RetryIcon size={14} />)}
      </span>
    </li>
  )
}
