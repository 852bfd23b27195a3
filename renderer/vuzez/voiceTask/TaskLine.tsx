/** A task as one line: what it is, how it stands, and the way to stop it. */
import { type ReactNode, useState } from 'react'
import { ExecutionFacts } from '#renderer/content/execution/ExecutionFacts.tsx'
import { RunMark } from '#renderer/content/execution/RunMark.tsx'
import { type RunState, runState } from '#renderer/content/execution/runState.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { useThreadFolder } from '#renderer/foundation/state/useThreadFolder.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { handsFocusOn } from '#renderer/shell/stores/focus.ts'
import { isActive, stopTask, type TaskProgress } from './engine.ts'
import type { TaskPlace, VoiceTask } from './task.ts'
import type { KnownTask } from './useVoiceTask.ts'
import styles from './voiceTask.module.css'

/**
 * Progress that is missing still gets a mark and a word, so the line can be shown before the
 * Engine has answered. "stopping" is no `RunStatus` and has to be sorted out before `runState` is
 * asked.
 */
function stateOf(progress: TaskProgress | null): RunState {
  if (!progress || progress.status === 'forgotten') return { mark: 'waiting', word: 'work.job_unknown' }
  const { status, needsPerson } = progress
  return status === 'stopping' ? { mark: 'running', word: 'state.stopping' } : runState(status, needsPerson)
}

interface TaskLineProps {
  place: TaskPlace
  task: VoiceTask
  /**
   * Null while it isn't known how the task stands. The line is then shown without a stop button
   * and without its access.
   */
  progress: KnownTask['progress']
}

export function TaskLine({ place, task, progress }: TaskLineProps): ReactNode {
  useLocale()
  const folder = useThreadFolder(place.threadId)
  // Stands below the hooks, because React needs the same hooks in the same order at each render,
  // also when a task turns into a forgotten one.
  if (progress?.status === 'forgotten') return null
  const { brief, correction, access } = task
  const { mark, word } = stateOf(progress)
  // A correction that isn't confirmed gets a second part, so "Only June" is shown as "Only June ·
  // " and the translated remark. A confirmed one stands alone. Without a correction the list isn't
  // rendered.
  const said =
    correction?.isConfirmed === false ? [correction.text, translate('composer.unconfirmed')] : [correction?.text]
  return (
    <section
      className={styles.task}
      aria-label={translate('routines.tasks')}
      data-voice-task-card=""
      data-voice-task-id={progress?.taskId ?? undefined}
    >
      <RunMark mark={mark} />
      <p className={styles.words}>
        <strong className="cut" dir="auto" title={brief}>
          {brief}
        </strong>
        <span>{` · ${translate(word)}`}</span>
      </p>
      {isActive(progress) && <StopButton key={task.key} {...{ place, task }} />}
      {correction && (
        <p className={styles.note} dir="auto">
          {said.join(' · ')}
        </p>
      )}
      <div className={styles.where}>
        <ExecutionFacts
          location={translate('settings.row.this_computer')}
          workspace={folder}
          access={(progress && access) ?? {}}
        />
      </div>
    </section>
  )
}

/**
 * Keeps its own state for the request. The caller keys it by the task, so a failure shown for one
 * task doesn't stay for the next.
 */
function StopButton({ place, task }: Pick<TaskLineProps, 'place' | 'task'>) {
  const api = useHost(({ api }) => api)
  const [state, setState] = useState<'idle' | 'busy' | 'failed'>('idle')
  const { brief, triggerId } = task

  async function stop() {
    // Without a trigger id there is nothing by which the Engine could be asked to cancel.
    if (!triggerId) return
    setState('busy')
    // "idle" doesn't mean that the task has ended, only that `stopTask` found it ended, stopping
    // or forgotten. The button goes once the progress passed in is no longer active. With "failed"
    // it can be pressed again, and the person is told that the stop isn't confirmed.
    setState((await stopTask(api, { threadId: place.threadId, triggerId, brief })) ? 'idle' : 'failed')
  }

  return (
    <>
      <Button
        ref={handsFocusOn}
        variant="ghost"
        data-size="compact"
        disabled={state === 'busy'}
        focusableWhenDisabled
        data-voice-task-stop=""
        onClick={() => void stop()}
      >
        {translate('action.stop')}
      </Button>
      {state === 'failed' && (
        <p role="status" className={styles.note}>
          {translate('env.stop_unconfirmed', { name: brief })}
        </p>
      )}
    </>
  )
}
