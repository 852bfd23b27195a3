/** Each time that a computer was set up, or tried: how it went, and what it wrote. */
import { randomUUID } from 'node:crypto'
import type { Environment } from '#platform/environments/environments.ts'
import type { Store } from '#platform/store/store.ts'
import type { Line } from './log.ts'

/**
 * Stored whole as JSON. The state has a column of its own besides, by which unfinished runs are
 * found.
 */
export interface SetupRun {
  id: string
  environmentId: string
  /** Of the environment, as it was then. */
  revision: number
  state: 'running' | 'succeeded' | 'failed' | 'timed_out'
  /** What went wrong, in words. */
  reason: string | null
  /**
   * Null while it runs, and it stays null for a run that is closed at the next start of the
   * platform.
   */
  durationMs: number | null
  /**
   * Begins with `repositories` and moves on just before the script starts, so a failed run shows
   * how far it came.
   */
  phase: 'repositories' | 'setup_script'
  exitCode: number | null
  code: string | null
  startedAt: string
  finishedAt: string | null
}

export type Runs = ReturnType<typeof createRuns>

/** So many are listed, and keep what they wrote. */
const most = 20
/**
 * A reader of a longer log asks again with the last number that it got.
 */
const linesAPage = 500

export function createRuns({ store, now }: { store: Store; now(): string }) {
  const read = (row: { json: string } | undefined) => (row ? (JSON.parse(row.json) as SetupRun) : null)

  const load = (environment: string, id: string) =>
    read(store.get('select json from setup_runs where environment = ? and id = ?', environment, id))

  // Changes the object of the caller as well as the row, so whoever holds the run sees its new
  // state. Column and JSON are written together, or `left` would find runs that have ended.
  function change(run: SetupRun, fields: Partial<SetupRun>) {
    Object.assign(run, fields)
    store.run('update setup_runs set state = ?, json = ? where id = ?', run.state, JSON.stringify(run), run.id)
  }

  return {
    load,
    change,
    // Newest first, so the first entry is the latest run.
    of: (environment: string): SetupRun[] =>
      store
        .all<{ json: string }>(
          'select json from setup_runs where environment = ? order by n desc limit ?',
          environment,
          most,
        )
        .map((row) => read(row)!),
    /** The one that was begun under a key, however long ago. */
    underKey: (environment: string, key: string) =>
      read(store.get('select json from setup_runs where environment = ? and key = ?', environment, key)),
    // A run is inserted before old lines are cleared, so that it counts among the newest twenty
    // itself.
    add(environmentId: string, revision: number, key: string | null = null): SetupRun {
      const run: SetupRun = {
        ...{ id: randomUUID(), environmentId, revision, state: 'running', reason: null, durationMs: null },
        ...{ phase: 'repositories', exitCode: null, code: null, startedAt: now(), finishedAt: null },
      }
      store.run(
        'insert into setup_runs (id, environment, key, state, json) values (?, ?, ?, ?, ?)',
        ...[run.id, environmentId, key, run.state, JSON.stringify(run)],
      )
      // Only the lines go; the row of the run stays, and `underKey` still finds it. With the 21st
      // run, the first loses what it wrote. In SQLite `limit -1` means no limit, which `offset`
      // needs in front of it.
      store.run(
        `delete from setup_lines where run in (select id from setup_runs where environment = ? order by n desc limit -1 offset ?)`,
        ...[environmentId, most],
      )
      return run
    },
    keep: ({ id }: SetupRun, lines: readonly Line[]) =>
      store.write(() => {
        // An environment can be deleted while its script still writes. Lines that come after that
        // are dropped, or they would stay without a run.
        if (!store.get('select 1 as some from setup_runs where id = ?', id)) return
        const { last } = store.get<{ last: number }>(
          'select coalesce(max(n), 0) as last from setup_lines where run = ?',
          id,
        )!
        for (const [at, { text, stream }] of lines.entries())
          store.run('insert into setup_lines values (?, ?, ?, ?)', id, last + at + 1, stream, text)
      }),
    /** What it wrote after a line. */
    lines: ({ id }: SetupRun, after: number) =>
      store.all<Line & { n: number }>(
        'select n, text, stream from setup_lines where run = ? and n > ? order by n limit ?',
        ...[id, after, linesAPage],
      ),
    // Lines go first, because they are found through the rows of their runs.
    removeAllOf({ id }: Pick<Environment, 'id'>) {
      store.run('delete from setup_lines where run in (select id from setup_runs where environment = ?)', id)
      store.run('delete from setup_runs where environment = ?', id)
    },
    /** Those that the platform left unfinished when it ended. */
    left: () =>
      store.all<{ json: string }>("select json from setup_runs where state = 'running'").map((row) => read(row)!),
  }
}
