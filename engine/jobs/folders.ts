/** Who is at work in a folder, asked before it goes. */
import { isInside } from '#engine/run/sandbox.ts'
import type { Sql } from '#engine/store/sql.ts'

export type Occupant = 'turn' | 'job' | 'conversation'

/** The first that must not lose it; null when nobody is there. `except` is the conversation that gives it up. */
export function occupantOf(sql: Sql, folder: string, except: string | null): Occupant | null {
  const workspace = "iif(json_valid(json), json_extract(json, '$.workspace'), null)"
  const threads = sql
    .all<{ id: string; folder: string; runner: string | null }>(
      `select id, ${workspace} as folder, runner from threads
       where ${workspace} is not null and (archived = 0 or runner is not null)`,
    )
    .filter((thread) => isInside(thread.folder, folder))
  if (threads.some(({ runner }) => runner)) return 'turn'
  // Pages look things up with short commands, at any moment. None of these needs its folder to the end.
  const lasting = "select workspace as folder from jobs where runner is not null and purpose <> 'command'"
  const jobs = sql.all<{ folder: string }>(lasting)
  if (jobs.some((job) => isInside(job.folder, folder))) return 'job'
  return threads.some(({ id }) => id !== except) ? 'conversation' : null
}
