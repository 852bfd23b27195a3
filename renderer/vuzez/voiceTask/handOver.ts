/** Hands a task to the Engine, and tells it more while it runs. Each answers null once that is done, else what to say. */
import { read } from '#core/records/open.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { engineErrorText } from '#renderer/foundation/schedule/client.ts'
import { bumpRoutinesVersion } from '#renderer/foundation/schedule/version.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import { changeMark, holdMark } from '#renderer/foundation/workspace/marks/marks.ts'
import { readAccess } from './engine.ts'
import { markOf, type TaskPlace, VoiceTask } from './task.ts'

/** So long the person can think better of it. */
const graceMs = 5000

export const newVoiceTask = (callId: string, brief: string): VoiceTask => ({
  ...{ key: newOperationKey(), callId, brief, fireAt: new Date(Date.now() + graceMs).toISOString() },
  ...{ triggerId: null, access: null, correction: null },
})

interface Handing {
  api: EngineHost
  place: TaskPlace
  /** The window's. It may show another one by the time that this is sent. */
  workspace: string | null
  /** The task that was known when the person pressed. What another window has done since stays. */
  seen: VoiceTask | null
}

const isSame = (there: unknown, seen: VoiceTask | null) =>
  JSON.stringify(read(VoiceTask, there)) === JSON.stringify(seen)

const change = (place: TaskPlace, { key }: VoiceTask, next: (there: VoiceTask) => VoiceTask | null) =>
  changeMark(markOf(place), (value) => {
    const there = read(VoiceTask, value)
    return there?.key === key ? next(there) : undefined
  })

/** `task` is a new one, or `seen` once more. */
export async function beginTask({ api, place, workspace, seen }: Handing, task: VoiceTask): Promise<string | null> {
  const { threadId } = place
  const told = await holdMark(markOf(place), async () => {
    const access = task.access ?? (await readAccess(api, threadId))
    let isOvertaken = false
    const isKept = await changeMark(markOf(place), (there) => {
      isOvertaken = !isSame(there, seen)
      return isOvertaken ? undefined : { ...task, access }
    })
    if (!isKept) return translate(isOvertaken ? 'actions.not_done' : 'work.job_not_started')

    const answer = await ask(api, 'POST /v1/triggers', {
      body: { thread_id: threadId, fire_at: task.fireAt, message: task.brief },
      operationKey: task.key,
      expectedWorkspace: workspace,
    })
    const { kind, body } = answer
    if (body?.destination_thread_id === threadId && body.message === task.brief) {
      await change(place, task, (there) => ({ ...there, triggerId: body.trigger_id }))
      bumpRoutinesVersion()
      return null
    }
    const isNew = task.key !== seen?.key
    // An earlier try may have reached it all the same.
    if (kind !== 'refused' && !(kind === 'not_sent' && isNew)) return translate('composer.unconfirmed')
    await change(place, task, () => (isNew ? seen : null))
    return engineErrorText(answer) || translate('work.job_not_started')
  })
  return told.held ? told.value : translate('actions.not_done')
}

export async function correctTask(
  { api, place, workspace }: Handing,
  { task, turn, text }: { task: VoiceTask; turn: string; text: string },
): Promise<string | null> {
  const keep = (correction: VoiceTask['correction']) => change(place, task, (there) => ({ ...there, correction }))
  if (!(await keep({ text, isConfirmed: false }))) return translate('actions.not_done')
  const { kind, body } = await ask(api, 'POST /v1/threads/{id}/turns/{turn}/steer', {
    params: { id: place.threadId, turn },
    body: { prompt: text, client: 'desktop' },
    expectedWorkspace: workspace,
  })
  if (body?.id === turn) {
    await keep({ text, isConfirmed: true })
    return null
  }
  if (kind !== 'refused' && kind !== 'not_sent') return translate('composer.unconfirmed')
  await keep(task.correction ?? null)
  return translate('actions.not_done')
}
