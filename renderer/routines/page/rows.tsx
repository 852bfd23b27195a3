/*
 * Turns three kinds of record, routines, check-ins and tasks, into the one RoutineListRow. Each
 * component first reduces its record to a mark and a text for the state, then builds an action
 * target that the row's menu and its inline buttons share. The thread in that target also decides
 * whether the row can be opened. The components are memoized and keep no state, so a row is drawn
 * anew only when one of its props changes.
 */
import { memo, type ReactNode } from 'react'
import type { EngineTask, Trigger } from '#core/engine/automations.ts'
import { routineErrorText } from '#renderer/foundation/schedule/client.ts'
import { describeRrule, whenText } from '#renderer/foundation/schedule/schedules.ts'
import { isUnderWay, type Routine } from '#renderer/foundation/schedule/snapshot.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { runState } from '#renderer/content/execution/runState.ts'
import type { ActionTarget } from '#renderer/shell/actions/types.ts'
import { InlineAction, RoutineListRow } from './Row.tsx'

interface RowProps<Thing> {
  thing: Thing
  /** Where it reports. */
  place: string
  /** The day of now, and the zone: "tomorrow, 8:00" is another one after midnight, and elsewhere. */
  today: string
  onOpen(threadId: string): void
}

/**
 * Empty parts drop out together with their separator, so callers can pass null, false or the
 * result of a condition as it is.
 */
const joined = (...parts: (string | null | undefined | false)[]) => parts.filter(Boolean).join(' · ')

/**
 * Null rather than an idle handler: RoutineListRow then draws plain text in place of a button.
 */
const opening = (threadId: string | null, onOpen: (id: string) => void) =>
  threadId === null ? null : () => onOpen(threadId)

const unkeptStates = {
  missed: { mark: 'needs-you', word: 'routines.state.missed' },
  skipped: { mark: 'stopped', word: 'routines.state.skipped' },
} as const

/** Its last time wasn't kept: what came of an earlier run says nothing any more. */
const lastUnkept = ({ is_over, unkept }: Routine) => (is_over ? unkept : null)

/**
 * The order of the cases is the rule: a last time that wasn't kept, then a run that is under way
 * or was the final one, then paused, then a failed run, then the next time. So a routine that was
 * paused during a run shows the run until it ends, and the pause after that.
 */
function stateOf(routine: Routine) {
  const { status, is_over, run, next_run_at } = routine
  const unkept = lastUnkept(routine)
  if (unkept) return unkeptStates[unkept]
  // Without a time left, what counts is how the last one has ended.
  if (run && (is_over || isUnderWay(run.status))) return runState(run.status, run.needs_person)
  // Stands before the failure: a paused routine whose last run failed has the pause mark, while
  // RoutineRow still gives it the error text and the retry button.
  if (status === 'paused') return { mark: 'paused', word: 'routines.paused' } as const
  if (run?.status === 'failed') return runState('failed')
  // With no time to name, the state falls back to a dash, so the row's state is not left blank.
  const when = whenText(next_run_at)
  return { mark: 'planned', word: null, text: when ? translate('routines.next', { when }) : '—' } as const
}

/**
 * `today` is not read here. It is a prop so that its change gets past `memo` and the relative
 * times are worded again. `onOpen` should keep its identity between renders, or `memo` saves
 * nothing.
 */
export const RoutineRow = memo(function RoutineRow({ thing: routine, place, onOpen }: RowProps<Routine>): ReactNode {
  const { id, status, is_over, run, revision } = routine
  const name = routine.name || translate('routines.untitled')
  // The `run!` further down leans on this: isUnderWay has to be false for a routine without a run.
  const isActive = isUnderWay(run?.status)
  // Decides three things at once: the error in the line, the retry button beside the state, and
  // that the run and pause buttons go. A final time that wasn't kept turns it off, so an older
  // error isn't shown as the latest news.
  const hasFailed = run?.status === 'failed' && !lastUnkept(routine)
  const state = stateOf(routine)
  // The task id is given only while a run is under way; `|| null` also turns the `false` of an
  // idle routine into null. The thread is that of the last run, or else the one the routine
  // reports to, so a routine that has not run yet may still be opened.
  const target: ActionTarget<'routine'> = {
    ...{ kind: 'routine', id, name, revision, paused: status === 'paused', over: is_over },
    taskId: (isActive && run?.task_id) || null,
    threadId: run?.thread_id ?? routine.destination_thread_id ?? null,
  }
  return (
    <RoutineListRow
      mark={state.mark}
      name={name}
      line={joined(describeRrule(routine.rrule), place, hasFailed && routineErrorText(run.error ?? null, true))}
      state={state.word ? translate(state.word) : state.text}
      target={target}
      onOpen={opening(target.threadId, onOpen)}
      urgent={
        isActive ? (
          <InlineAction id="routine.stop" target={target} label="action.stop" urgent />
        ) : (
          hasFailed && <InlineAction id="routine.run" target={target} label="routines.action.retry" urgent />
        )
      }
      data={{ 'data-routine': id, 'data-routine-status': isActive ? run!.status : status }}
    >
      {!isActive && !hasFailed && (
        <>
          <InlineAction id="routine.run" target={target} label="routines.action.run_now" />
          {/* One button, so that the focus stays where it was pressed. */}
          <InlineAction
            id={target.paused ? 'routine.resume' : 'routine.pause'}
            target={target}
            label={target.paused ? 'routines.action.resume' : 'routines.action.pause'}
          />
        </>
      )}
      <InlineAction id="routine.history" target={target} label="routines.action.history" />
    </RoutineListRow>
  )
})

/**
 * A pending check-in shows when it is due. After that the task's own status goes first and the
 * check-in's is a fallback: `failed` with a task status of `completed` is shown as completed.
 */
function checkInState({ status, task_status, needs_person, fire_at }: Trigger) {
  if (status === 'pending') return { mark: 'waiting', text: whenText(fire_at) } as const
  // One that needs a person must not pass as merely starting, so it goes on to the run states, as
  // `queued` if its task has no status yet.
  if (status === 'dispatching' && !needs_person) {
    return { mark: 'waiting', text: translate('state.starting') } as const
  }
  const stands = task_status ?? (status === 'failed' ? 'failed' : status === 'dispatching' ? 'queued' : null)
  // It has been handed over, and nothing is known of a task: all that can be said is that a run
  // was requested.
  if (stands === null) return { mark: 'ready', text: translate('routines.run_requested') } as const
  const { mark, word } = runState(stands, needs_person)
  return { mark, text: translate(word) }
}

/**
 * The cancel button is passed whatever the status is; InlineAction leaves it out when the action
 * isn't available for this target.
 */
export const CheckInRow = memo(function CheckInRow({ thing: checkIn, place, onOpen }: RowProps<Trigger>): ReactNode {
  const { trigger_id: id, status, fired_at, error } = checkIn
  const { mark, text } = checkInState(checkIn)
  const threadId = checkIn.thread_id ?? checkIn.destination_thread_id ?? null
  const target: ActionTarget<'check_in'> = { kind: 'check_in', id, pending: status === 'pending', threadId }
  return (
    <RoutineListRow
      mark={mark}
      name={checkIn.message}
      line={joined(place, whenText(fired_at), routineErrorText(error ?? null, false))}
      state={text}
      target={target}
      onOpen={opening(threadId, onOpen)}
      data={{ 'data-check-in': id, 'data-check-in-status': status }}
    >
      <InlineAction id="check_in.cancel" target={target} label="action.cancel" />
    </RoutineListRow>
  )
})

/**
 * `place` is not used for tasks; where one ran is in `execution`, which adds the button that
 * unfolds those facts. The name falls back to the prompt's summary, also when it is an empty text.
 * The line gives the end time, or the creation time as long as there is no end.
 */
export const TaskRow = memo(function TaskRow({ thing: task, onOpen }: RowProps<EngineTask>): ReactNode {
  const { id, status, needs_person, created_at, ended_at, error } = task
  const isRunning = isUnderWay(status)
  const { mark, word } = runState(status, needs_person)
  const threadId = task.thread_id ?? null
  const target: ActionTarget<'task'> = { kind: 'task', id, running: isRunning, threadId }
  return (
    <RoutineListRow
      mark={mark}
      name={task.name || task.prompt_summary || translate('routines.untitled')}
      line={joined(whenText(ended_at ?? created_at), status === 'failed' && routineErrorText(error ?? null, false))}
      state={translate(word)}
      target={target}
      onOpen={opening(threadId, onOpen)}
      urgent={isRunning && <InlineAction id="task.stop" target={target} label="action.stop" urgent />}
      execution={{ location: task.computer_id ?? null, workspace: task.workspace ?? null }}
      data={{ 'data-task': id, 'data-task-status': status }}
    >
      {!isRunning && <InlineAction id="task.done" target={target} label="routines.action.mark_done" />}
    </RoutineListRow>
  )
})
