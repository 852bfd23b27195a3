/** What a mission is for and how far it is; and what begins and ends it. */
import { type ReactNode, useState } from 'react'
import type { FleetRun } from '#core/engine/fleet.ts'
import { startFleetRun, stopFleetRun } from '#renderer/foundation/fleet/client.ts'
import type { FleetRunSummary } from '#renderer/foundation/fleet/runs.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useTrustObjection } from '#renderer/fleet/useTrustObjection.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ChevronRightIcon, ChevronsUpDownIcon, PlayIcon, StopIcon } from '#renderer/kit/icons/icons.ts'
import { OptionMenu } from '#renderer/shell/pieces/OptionMenu.tsx'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { BoardStatusMark } from './BoardStatusMark.tsx'
import styles from './board.module.css'
import type { Mission } from './useMission.ts'
import { inLine, runStateMark, runWord } from './words.ts'

interface MissionBarProps {
  summary: FleetRunSummary
  /** Among which it can be changed for another one. */
  runs: readonly FleetRunSummary[]
  onChoose(id: string): void
  /**
   * Decides the mark and word at the head of the bar. The entries in the menu use the status in
   * their own summaries instead.
   */
  status: string
  mission: Mission
  /** Why it must not be started. */
  notice: string | null
  /** At the end of the line with its name. */
  children?: ReactNode
}

/**
 * Name and task numbers come from the summary, so they can be shown before the run itself is
 * there. Goal and assignments need the run and are left out without it. With a single mission the
 * name is a plain heading, since there is nothing to choose.
 */
export function MissionBar({ summary, runs, onChoose, status, mission, notice, children }: MissionBarProps) {
  const { run, workers, receipts } = mission
  const { id, name, tasks, tasksDone } = summary
  const goal = run && goalOf(run)
  // The summary and the list of workers can differ, and the larger number wins: 2 in the summary
  // and 3 in the list give 3. While the list is empty the summary's number stands.
  const count = Math.max(summary.workers, workers.length)
  return (
    <section className={styles.mission} aria-label={name} data-fleet-run-summary="" data-coordinator-fleet={id}>
      <div className={styles.lead}>
        <BoardStatusMark state={runStateMark(status)} word={runWord(status)} />
        {runs.length > 1 ? (
          <OptionMenu
            label={translate('fleet.board.run_select')}
            align="start"
            trigger={
              <button
                type="button"
                className={styles.which}
                aria-label={`${translate('fleet.board.run_select')}: ${name}`}
              >
                <span className="cut" dir="auto">
                  {name}
                </span>
                <ChevronsUpDownIcon size={12} />
              </button>
            }
            groups={[
              {
                value: id,
                options: runs.map((one) => ({ value: one.id, label: one.name, detail: runWord(one.status) })),
                onChange: onChoose,
              },
            ]}
          />
        ) : (
          <h3 className="cut" dir="auto">
            {name}
          </h3>
        )}
        {children}
      </div>
      {notice && (
        <p role="status" className={styles.caution}>
          {notice}
        </p>
      )}
      {goal && <p dir="auto">{goal}</p>}
      <dl className={styles.sums} data-fleet-run-metrics="">
        <Sum name={translate('overview.tasks')}>{`${formatNumber(tasksDone)}/${formatNumber(tasks)}`}</Sum>
        <Sum name={translate('customize.ossels')}>{formatNumber(count)}</Sum>
        <Sum name={translate('fleet.board.receipts_count')}>{formatNumber(receipts.length)}</Sum>
      </dl>
      {run && run.task_specs.length > 0 && <Assignments run={run} />}
    </section>
  )
}

/**
 * An empty text counts as missing, so with an empty goal the objective in the labels is taken,
 * then the first task's objective, then its description. A run without tasks has no first one,
 * hence the question marks; null at the end leaves the paragraph out.
 */
const goalOf = ({ labels, task_specs: [first] }: FleetRun) =>
  labels.goal || labels.objective || first?.objective || first?.description || null

/**
 * Belongs directly inside a dl, where a div may hold a name together with its value.
 */
const Sum = ({ name, children }: { name: string; children: ReactNode }) => (
  <div>
    <dt>{name}</dt>
    <dd>{children}</dd>
  </div>
)

/** A saved Vuzez has a name of its own. */
const profileOf = (profile: string | null | undefined) =>
  profile?.startsWith('vuzez:') ? null : profile?.replace(/^member:/, '')

/**
 * Who was given which task, and below that the workflow and target of the whole run. A task whose
 * name is blank goes by its id. Of the profile, 'member:scout' is shown as 'scout', while one that
 * begins with 'vuzez:' is left out of the line.
 */
function Assignments({ run: { task_specs: specs, workflow, target } }: { run: FleetRun }) {
  // Closed at first. The list is built only while it is open, so long objectives cost nothing
  // before.
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <button type="button" className={styles.opener} aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        {translate('fleet.mission.assignments')}
        <ChevronRightIcon size={14} />
      </button>
      {isOpen && (
        <ul className={styles.assignments} data-fleet-assignments="">
          {specs.map(({ id, name, objective, worker }) => (
            <li key={id}>
              <h4 dir="auto">
                {name.trim() || id}
                <small>{inLine(profileOf(worker?.agent_profile), worker?.provider, worker?.model)}</small>
              </h4>
              <p dir="auto">{objective}</p>
            </li>
          ))}
          <li>
            <dl className={styles.sums}>
              {workflow && <Sum name={translate('fleet.board.workflow')}>{inLine(workflow.id, workflow.kind)}</Sum>}
              {target && <Sum name={translate('fleet.board.target')}>{target}</Sum>}
            </dl>
          </li>
        </ul>
      )}
    </>
  )
}

/** Start goes when it was pressed. Its focus goes to a harmless button: the same key again must not stop what has begun. */
const handsFocus = handsFocusWithin('[data-fleet-board]', '[data-fleet-board-refresh]')

interface MissionWaysProps {
  id: string
  status: string
  /** The conversation that it belongs to. */
  leader: string | null
  /** False until it is known what would begin. */
  canStart: boolean
  /**
   * Called after a success only, and not if the component is gone by then.
   */
  onChanged(): void
}

/** Start and Stop, and why it didn't come about. */
export function MissionWays({ id, status, leader, canStart, onChanged }: MissionWaysProps): ReactNode {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  // Start and Stop both need the engine. Start needs an open folder besides.
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const findObjection = useTrustObjection()
  const isHere = useIsHere()
  // Names the action under way, so that its own button shows the progress while both are disabled.
  const [busy, setBusy] = useState<'start' | 'stop' | null>(null)
  const [problem, setProblem] = useState<string | null>(null)
  // A paused mission counts as waiting, so it can be started like one that hasn't begun. A status
  // that is neither one of these nor 'running' gets no button at all.
  const isWaiting = ['pending', 'queued', 'paused'].includes(status)

  // Both buttons come through here: one action at a time, the old problem cleared first, then
  // either onChanged or the new problem.
  async function act(action: 'start' | 'stop') {
    // The buttons can still take focus while disabled, so a further press is turned away here as
    // well.
    if (busy) return
    setBusy(action)
    setProblem(null)
    const result = action === 'start' ? await start() : await stopFleetRun(api, folder, id)
    // The answer can come after the component has gone; then neither its state nor its owner is
    // touched.
    if (!isHere()) return
    setBusy(null)
    if (result.ok) onChanged()
    else setProblem(result.error)
  }
  // An objection is returned in the shape of a failed start, so act shows both in the same way and
  // nothing is started. isHere is handed on, since finding the objection may already have taken a
  // while.
  async function start() {
    const objection = await findObjection(leader)
    return objection ? { ok: false as const, error: objection } : startFleetRun(api, folder, id, isHere)
  }
  // Shared by the two forms of Stop below, of which no more than one is drawn. Both carry the same
  // mark and the same ref for the focus.
  const stop = {
    className: styles.halt,
    disabled: !isReady || busy !== null,
    focusableWhenDisabled: true,
    ref: handsFocus,
    'data-fleet-run-stop': id,
    onClick: () => void act('stop'),
  }
  // A queued mission that can start shows Start with a small Stop beside it. A queued one that
  // can't yet, or a running one, shows Stop with its word. One that has ended shows neither, but a
  // problem stays in view above.
  return (
    <>
      {problem && (
        <p role="alert" data-fleet-run-error="">
          {problem}
        </p>
      )}
      {isWaiting && canStart ? (
        <IconButton
          {...stop}
          label={translate('fleet.board.stop_run')}
          icon={<StopIcon size={14} />}
          aria-busy={busy === 'stop' || undefined}
        />
      ) : (
        (isWaiting || status === 'running') && (
          <Button {...stop} variant="ghost" icon={<StopIcon size={14} />} loading={busy === 'stop'}>
            {translate('fleet.board.stop_run')}
          </Button>
        )
      )}
      {isWaiting && canStart && (
        <Button
          variant="primary"
          icon={<PlayIcon size={14} />}
          loading={busy === 'start'}
          disabled={folder === null || !isReady || busy !== null}
          focusableWhenDisabled
          ref={handsFocus}
          data-fleet-run-start={id}
          onClick={() => void act('start')}
        >
          {translate('fleet.board.start_run')}
        </Button>
      )}
    </>
  )
}
