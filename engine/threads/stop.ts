import type { Writing } from '#engine/store/writer.ts'
import { addEvents } from './events.ts'
import { runningIn, setRunning } from './threads.ts'

/** Whoever works on the turn reads that the person wants it to end. False when nobody does any more. */
export function requestStop(sql: Writing, thread: string, turn: string, at: string): boolean {
  const running = runningIn(sql, thread)
  if (running?.turn !== turn) return false
  if (!running.stopping) {
    setRunning(sql, thread, { ...running, stopping: true })
    addEvents(sql, thread, [{ event: 'turn.interrupt_requested', turn_id: turn, payload: {} }], at)
  }
  return true
}
