/** In a call: what the person has said last becomes a task, or goes to the one that runs. */
import { type ReactNode, useState } from 'react'
import { longestInstructions } from '#core/engine/automations.ts'
import { useHost, useInViewConversation } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { VoiceTargetRecord } from '#renderer/shell/voice/history.ts'
import { isActive } from './engine.ts'
import { beginTask, correctTask, newVoiceTask } from './handOver.ts'
import { TaskLine } from './TaskLine.tsx'
import { useVoiceTask } from './useVoiceTask.ts'
import styles from './voiceTask.module.css'

export interface Utterance {
  text: string
}

interface VoiceTaskControlsProps {
  /**
   * The thread is required here, since the task is kept and sent by it.
   */
  target: VoiceTargetRecord & { threadId: string }
  /** What the person has said last. */
  utterance: Utterance | null
}

/**
 * "begin" makes a new task, "retry" sends the kept one again under its old key, and "correct"
 * steers the turn that runs.
 */
type Mode = 'begin' | 'retry' | 'correct'
const labels: Record<Mode, TextKey> = {
  begin: 'routines.action.run_now',
  retry: 'routines.action.retry',
  correct: 'composer.steer_now',
}

export function VoiceTaskControls({ target, utterance }: VoiceTaskControlsProps): ReactNode {
  useLocale()
  const { account: person, threadId, callId, workspace } = target
  const place = { person, threadId }
  const api = useHost(({ api }) => api)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  /** Above its own conversation the task shows anyway. */
  const isInView = useInViewConversation() === threadId
  const { task, progress } = useVoiceTask(place)
  /** What they write counts until it is handed over. */
  const [written, setWritten] = useState<string | null>(null)
  // Compared by identity, not by text: the same words said again come as another object and count
  // as new.
  const [handed, setHanded] = useState<Utterance | null>(null)
  const [isBusy, setBusy] = useState(false)
  const [trouble, setTrouble] = useState<string | null>(null)
  // The key of the task last seen active here. It lets a task from an earlier call count as ours
  // after it has ended.
  const [followed, setFollowed] = useState<string | null>(null)
  // Set while rendering, which React allows for a component's own state. The comparison with
  // `task.key` ends the repeated render; without it this would loop.
  if (task && isActive(progress) && followed !== task.key) setFollowed(task.key)

  const mode = modeNow()
  const heard = utterance === handed ? '' : (utterance?.text ?? '')
  // A retry shows the kept brief, as its key stands for those words. Otherwise null in `written`
  // means untouched, while an empty string means that the person cleared the field, so the heard
  // words don't come back.
  const text = mode === 'retry' ? task!.brief : (written ?? heard)
  const words = text.trim()
  const turn = progress?.status === 'running' ? progress.turnId : null
  // Steering needs a running turn and words that are neither the brief nor the last correction, so
  // that one press after another doesn't send the same twice.
  const isNews = turn !== null && words !== task?.brief && words !== task?.correction?.text
  const canRun = isReady && words !== '' && words.length <= longestInstructions && (mode !== 'correct' || isNews)

  function modeNow(): Mode {
    // A forgotten task doesn't hold up a new one, whatever call it came from.
    if (!task || progress?.status === 'forgotten') return 'begin'
    // It was written down, but no trigger id came back, so whether the Engine has it is open.
    if (task.triggerId === null) return 'retry'
    // Words for a task that has just ended are no task of their own.
    const isOurs = task.callId === callId || task.key === followed
    const isOver = progress !== null && !isActive(progress) && progress.status !== 'stopping'
    // A completed task of another call gives "begin", unless it was seen running here. One of this
    // call gives "correct", where `canRun` is false for want of a turn. Unknown progress and
    // "stopping" don't count as over.
    return isOver && !isOurs ? 'begin' : 'correct'
  }

  async function run() {
    // `seen` is fixed at the press, so that `beginTask` can tell if the kept task has changed
    // since.
    const handing = { api, place, workspace, seen: task }
    setBusy(true)
    setTrouble(null)
    const why =
      task && turn && mode === 'correct'
        ? await correctTask(handing, { task, turn, text: words })
        : await beginTask(handing, mode === 'retry' ? task! : newVoiceTask(callId, words))
    setBusy(false)
    setTrouble(why)
    // On trouble the written words stay in the field for another try.
    if (why !== null) return
    setWritten(null)
    // What was said since an earlier try is still to be handed over.
    if (mode !== 'retry' || heard.trim() === words) setHanded(utterance)
  }

  // While a request is under way the doubt isn't shown, because the task is written down
  // unconfirmed before the answer comes.
  const isDoubtful = mode === 'retry' || task?.correction?.isConfirmed === false
  const note = isReady
    ? (trouble ?? (isDoubtful && !isBusy && translate('composer.unconfirmed')))
    : translate('fleet.connection.unavailable')
  return (
    <div className={styles.handing}>
      <textarea
        className={`${fields.box} scroll`}
        dir="auto"
        rows={2}
        aria-label={translate('projects.instructions')}
        placeholder={translate('projects.instructions')}
        value={text}
        readOnly={mode === 'retry'}
        maxLength={longestInstructions}
        data-voice-task-brief=""
        onChange={({ currentTarget }) => setWritten(currentTarget.value)}
      />
      <Button
        disabled={!canRun || isBusy}
        focusableWhenDisabled
        onClick={() => void run()}
        {...{ [mode === 'correct' ? 'data-voice-task-steer' : 'data-voice-task-dispatch']: '' }}
      >
        {translate(labels[mode])}
      </Button>
      {note && <p role="status">{note}</p>}
      {task && !isInView && <TaskLine key={task.key} {...{ place, task, progress }} />}
    </div>
  )
}
