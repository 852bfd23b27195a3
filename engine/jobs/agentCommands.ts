/** Commands that the agent runs just now. They are read from its conversation, so every Engine knows of them. */
import type { Job } from '#core/engine/jobs.ts'
import type { Sql } from '#engine/store/sql.ts'
import { readKept } from '#engine/store/kept.ts'
import { type ItemRow, readItem } from '#engine/threads/items.ts'
import { loadThread } from '#engine/threads/threads.ts'
import { lastOf } from './kept.ts'

/** One that still waits for the person's word has not begun. */
const underWay = `
  select items.n, items.first_seq, items.json, items.metadata, items.detail, threads.id as thread, threads.runner
  from threads join items on items.thread = threads.id and items.turn = threads.turn
  where threads.runner is not null and items.status = 'in_progress' and items.kind = 'command_execution'
  and (? is null or threads.id = ?) and not exists (
    select 1 from asks where asks.thread = threads.id and asks.turn = threads.turn and asks.answer is null
    and iif(json_valid(asks.json), json_extract(asks.json, '$.record.tool_call_id'), null) = items.id
  ) order by items.n`

/**
 * Each row of the query becomes one job. `thread` is bound twice, once for the test on null and
 * once for the comparison, so null asks for all conversations. `engine` decides nothing but
 * `here`: a command that another Engine runs is listed as well.
 */
export const agentCommands = (sql: Sql, thread: string | null, now: number, engine: string): Job[] =>
  sql.all<ItemRow & { thread: string; runner: string }>(underWay, thread, thread).map((row) => {
    // `started_at` may be missing: `Date.parse('')` is NaN, `Math.max` passes that on, and `|| 0`
    // makes it 0. A start later than `now` gives 0 too.
    const item = readItem(sql, row)
    // The summary of the row stands in when no `command` can be had from the kept input.
    const { command } = readKept<{ command?: string }>(item.metadata?.tool_input ?? '') ?? {}
    return {
      job_id: item.id,
      thread_id: row.thread,
      command: command ?? item.summary,
      status: 'Running',
      background: false,
      stale: false,
      cwd: loadThread(sql, row.thread)?.workspace ?? null,
      owner: 'agent',
      here: row.runner === engine,
      exit_code: null,
      elapsed_ms: Math.max(0, now - Date.parse(item.started_at ?? '')) || 0,
      stdout_tail: lastOf(item.detail ?? ''),
      stderr_tail: null,
    }
  })
