/*
 * Runs the schema steps against real SQLite files, in the situations where several connections or
 * a failure could spoil them. One test lets three started Engines bring a first-generation store
 * up to date while a writer keeps adding events to it. The others call the function directly on a
 * fresh store, with longer or shorter lists of steps, and watch which tables exist afterwards and
 * who had to take the write lock.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { createEngines } from '#engine/testing/engines.ts'
import { prepareTables } from './schema.ts'
import { openSql } from './sql.ts'
import { steps } from './steps.ts'
import { createWriter } from './writer.ts'

/** A store as the first Engines left it, with a conversation. */
const first = `
create table threads (
  id text primary key, json text not null, runner text, turn text, stopping integer not null default 0,
  archived integer not null default 0, words text not null default '', updated_at text not null
);
create index threads_recent on threads (updated_at);
create index threads_running on threads (runner) where runner is not null;
create table turns (n integer primary key, thread text not null, id text not null unique, status text not null, json text not null);
create index turns_of_thread on turns (thread, n);
create table items (
  n integer primary key, thread text not null, turn text not null, id text not null unique, kind text not null,
  status text not null, first_seq integer, size integer not null, json text not null, metadata text, detail text
);
create index items_of_thread on items (thread, n);
create index items_of_turn on items (turn, n);
create index items_open on items (thread) where status in ('queued', 'in_progress');
create table events (thread text not null, seq integer not null, json text not null, primary key (thread, seq)) without rowid;
create table operations (key text primary key, thread text not null, answer text not null) without rowid;
create index operations_of_thread on operations (thread);
create table asks (
  id text primary key, thread text not null, turn text not null, kind text not null, json text not null, answer text
);
create index asks_of_thread on asks (thread);
create table grants (id text primary key, thread text not null, workspace text, key text not null, json text not null);
create index grants_of_thread on grants (thread);
create table engines (id text primary key, pid integer not null, since text not null);
pragma user_version = 1;
insert into threads (id, json, updated_at) values ('thr_a', '{"id":"thr_a","title":"Old","archived":false}', '2026-01-01');
insert into turns (thread, id, status, json) values
  ('thr_a', 'turn_a', 'completed', '{"id":"turn_a","thread_id":"thr_a","status":"completed","item_ids":["item_a"]}');
insert into items (thread, turn, id, kind, status, size, json, detail) values
  ('thr_a', 'turn_a', 'item_a', 'user_message', 'completed', 99,
   '{"id":"item_a","turn_id":"turn_a","kind":"user_message","status":"completed","summary":"Hello"}', 'Hello');
`

/**
 * Patience is 0, so a lock that another connection holds shows at once as an error. `open` gives
 * further connections to the same file.
 */
function openNew() {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-schema-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const open = () => openSql(join(folder, 'store.db'), 0)
  const sql = open()
  sql.exec('pragma journal_mode = wal')
  return { sql, open }
}

it('gets new tables and columns once, from Engines that start together, while an older one goes on writing', async () => {
  // The old store has to lie in the folder before the Engines start, so that they find it there.
  // It has `user_version` 1 and no count, which is read as one step done.
  const engines = await createEngines()
  onTestFinished(engines.end)
  const folder = join(engines.folder, 'runtime')
  mkdirSync(folder)
  const older = openSql(join(folder, 'store.db'), 5)
  older.exec('pragma journal_mode = wal')
  older.exec(first)

  let written = 0
  let over = false
  const { write } = createWriter({ sql: older, clock: systemClock, check: () => {}, tell: () => {} })
  async function work() {
    while (!over) {
      await write((sql) => {
        // The event continues the numbering without a hole: with 4 written, it gets 5 and names 4
        // as the previous one.
        const json = JSON.stringify({ event: 'note', seq: written + 1, previous_seq: written, payload: {} })
        sql.run('insert into events (thread, seq, json) values (?, ?, ?)', 'thr_a', written + 1, json)
        sql.run('update threads set words = ? where id = ?', `${written}`, 'thr_a')
      })
      // Counts up only once the write has come through, so at rest this is the highest number
      // among the events.
      written++
    }
  }
  // Isn't awaited here: the loop has to run while the Engines start.
  const working = work()

  // It takes so long that all of them meet in it.
  const many = 'with recursive n (n) as (select 1 union all select n + 1 from n where n < 500000) select n from n'
  // A second run would fail at `create table added`, as the table would be there already. So all
  // three can start only if one of them does the step and the others skip it.
  const step = `create table added (n integer); insert into added ${many}; alter table threads add column added text default 'x'`
  const started = await Promise.all([1, 2, 3].map(() => engines.start({ TEST_STEPS: JSON.stringify([step]) })))
  const before = written
  // These writes come after the new column is there, so the older connection can still work with
  // the changed table.
  await expect.poll(() => written).toBeGreaterThan(before + 10)
  over = true
  await working

  for (const engine of started) {
    const { thread, items, latest_seq } = await engine.snapshot('thr_a')
    expect([thread.title, items[0]?.detail, latest_seq]).toEqual(['Old', 'Hello', written])
  }
  expect(older.get('select added, (select count(*) from added) as n from threads')).toMatchObject({
    added: 'x',
    n: 500_000,
  })
  // The mark by which older Engines tell whether they can start.
  expect(older.get('pragma user_version')).toMatchObject({ user_version: 1 })
})

// The first count finds 0 steps, then the other connection does them all just before this one gets
// the lock. Only the count taken under the lock shows that nothing is missing; without it, `create
// table threads` would run again and throw.
it('does no step again that another Engine has done while this one waited for the lock', () => {
  const { sql, open } = openNew()
  const other = open()
  const exec = (text: string) => {
    if (text === 'begin immediate') prepareTables(other)
    sql.exec(text)
  }
  prepareTables({ ...sql, exec })
  expect(sql.all('select * from threads')).toEqual([])
})

it('is as it was after a step that fails half-way', () => {
  const { sql } = openNew()
  prepareTables(sql)
  // The last step makes `c` and then fails on `a`. The rollback must take back both tables and
  // leave the count as it was, or the next call would trip over a name that is taken.
  expect(() => prepareTables(sql, [...steps, 'create table a (b)', 'create table c (d); create table a (b)'])).toThrow()
  prepareTables(sql, [...steps, 'create table c (d)', 'create table a (b)'])
  expect(sql.all('select * from a, c')).toEqual([])
})

it('is opened without a write when it has all steps, or more than this program knows', () => {
  const { sql, open } = openNew()
  const more = [...steps, 'create table a (b)']
  prepareTables(sql, more)
  sql.exec('begin immediate')
  // The lock is held by `sql`, so a call that tried to write would throw. Both lists pass, as the
  // store has as many steps as the first and one more than the second.
  for (const known of [more, steps]) prepareTables(open(), known)
  expect(() => prepareTables(open(), [...more, 'create table c (d)'])).toThrow('locked')
  sql.exec('pragma user_version = 2; commit')
  // Refused although no step is missing, because the format is looked at before the count.
  expect(() => prepareTables(open(), more)).toThrow('newer version')
})
