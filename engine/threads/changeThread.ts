import type { ThreadSummary } from '#engine/records.ts'
import type { Writing } from '#engine/store/writer.ts'
import { addEvents } from './events.ts'
import { saveThread } from './threads.ts'

/** Sets a conversation up anew and tells its readers. What is undefined in `settings` is cleared. */
export function changeThread(sql: Writing, thread: ThreadSummary, settings: object, at: string): ThreadSummary {
  const changed: ThreadSummary = { ...thread, ...settings }
  if ('title' in settings) delete changed.title_found
  saveThread(sql, changed)
  // A cleared setting goes out as an empty text: readers take a missing one for "as before".
  const changes = Object.fromEntries(Object.entries(settings).map(([name, value]) => [name, value ?? '']))
  const whole = { ...changed, ...changes }
  addEvents(sql, thread.id, [{ event: 'thread.updated', payload: { thread: whole, changes } }], at)
  return changed
}
