/** How far a list of tasks has got. */
import { translate } from '#renderer/foundation/texts/texts.ts'

export interface TaskItem {
  content: string
  status: string
}

const words = {
  done: 'work.task_checked',
  in_progress: 'work.task_now',
  pending: 'work.task_next',
  skipped: 'work.task_dropped',
  failed: 'fleet.run.failed',
} as const

export type Step = keyof typeof words

/**
 * Two spellings of done and two of skipped become one step each. A status that isn't known here,
 * an empty one included, counts as pending.
 */
export function stepOf({ status }: TaskItem): Step {
  if (status === 'completed' || status === 'done') return 'done'
  if (status === 'cancelled' || status === 'skipped') return 'skipped'
  return status === 'in_progress' || status === 'failed' ? status : 'pending'
}

export const taskStatusLabel = (step: Step): string => translate(words[step])

export function taskProgress(items: readonly TaskItem[]) {
  const steps = items.map(stepOf)
  // The order of this list is the rank: a running task wins over a failed one, and that over a
  // pending one, wherever they stand. For done, pending, in_progress the answer is 2, not 1.
  const current = (['in_progress', 'failed', 'pending'] as const)
    .map((step) => steps.indexOf(step))
    .find((at) => at >= 0)
  return {
    done: steps.filter((step) => step === 'done').length,
    /** The place of the step that the work stands at. */
    current: current ?? null,
    finished: items.length > 0 && current === undefined,
  }
}
