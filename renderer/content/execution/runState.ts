import type { RunStatus } from '#core/engine/automations.ts'
import { isUnderWay } from '#renderer/foundation/schedule/snapshot.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

/** The shape in the gutter of a row. */
export type RowMark =
  'running' | 'needs-you' | 'ready' | 'blocked' | 'stopped' | 'waiting' | 'planned' | 'paused' | 'repository'

export interface RunState {
  mark: RowMark
  word: TextKey
}

const states: Record<RunStatus, RunState> = {
  queued: { mark: 'waiting', word: 'fleet.run.queued' },
  running: { mark: 'running', word: 'state.running' },
  completed: { mark: 'ready', word: 'fleet.run.completed' },
  failed: { mark: 'blocked', word: 'state.blocked' },
  canceled: { mark: 'stopped', word: 'state.stopped' },
}

/** How a run or a task stands. One that waits for the person doesn't begin, or works no further. */
export const runState = (status: RunStatus, needsPerson = false): RunState =>
  isUnderWay(status) && needsPerson ? { mark: 'needs-you', word: 'state.needs_you' } : states[status]
