/** What the status line says of the work. */
import { translate } from '#renderer/foundation/texts/texts.ts'

/** In percent of the context: from when it is shown, and from when it asks for room. */
export const CONTEXT_SHOWN = 65
export const CONTEXT_TIGHT = 80

/** For so long after its end the line still stands for a turn. */
export const JUST_FINISHED_MS = 1400

const longestFocus = 72

/** At most so many characters, the last of them "…" where some are missing. */
export function cutAt(text: string, most: number): string {
  const letters = [...text]
  if (letters.length <= most) return text
  const kept = letters.slice(0, most - 1).join('')
  return `${kept.trimEnd()}…`
}

const oneLine = (text: string | null | undefined) => cutAt((text ?? '').replace(/\s+/g, ' ').trim(), longestFocus)

/** The first of `tasks` that says more than the step under way; else that step, if it says more than "Running". */
export function focusText(activity: string | null, tasks: readonly (string | null | undefined)[]): string | null {
  const step = oneLine(activity)
  const task = tasks.map(oneLine).find((text) => text && text.toLowerCase() !== step.toLowerCase())
  return task ?? (step && step !== translate('state.running') ? step : null)
}

/** The time that a turn has spent waiting for the person doesn't count as work. */
export interface Waiting {
  turn: string | null
  /** The beginning of the wait that goes on. */
  since: number | null
  total: number
}

export const noWaiting: Waiting = { turn: null, since: null, total: 0 }

export function nextWaiting(before: Waiting, turn: string | null, isNeeded: boolean, now: number): Waiting {
  const { since, total } = before.turn === turn ? before : noWaiting
  if (isNeeded) return { turn, since: since ?? now, total }
  return { turn, since: null, total: since === null ? total : total + now - since }
}

export const workingTime = (startedAt: number, waiting: Waiting, now: number): number =>
  Math.max(0, (waiting.since ?? now) - startedAt - waiting.total)
