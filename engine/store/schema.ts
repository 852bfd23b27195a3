import type { Sql } from './sql.ts'

const version = 1

/**
 * What all Engines of this computer share.
 *
 * threads     `json` is the record that lists show. `runner` is the Engine that works on `turn`; both are null at rest.
 * items       `detail` and `metadata` stand apart from `json`, so that a long conversation can be read with them cut.
 *             While a reply is being written, its text is `detail` and then the deltas from `first_seq` on.
 * events      numbered by conversation without holes. Old ones go, from the front.
 * operations  what a key of a caller has led to, so that a repeat does nothing twice.
 * asks        approvals and questions. The first answer counts.
 * engines     whoever runs turns. Whether one lives is told by its lock alone, see alive.ts.
 */
const tables = `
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
`

/** Writes nothing when the tables are there: on a full disk an Engine must still be able to start and to read. */
export function prepareTables(sql: Sql) {
  const current = () => sql.get<{ user_version: number }>('pragma user_version')?.user_version ?? 0
  if (current() > version) throw new Error('The store was written by a newer version of Ridavuz.')
  if (current() === version) return
  sql.exec('begin immediate')
  try {
    // Another Engine may have made them while this one waited.
    if (current() === 0) sql.exec(`${tables} pragma user_version = ${version};`)
    sql.exec('commit')
  } catch (error) {
    if (sql.inTransaction()) sql.exec('rollback')
    throw error
  }
}
