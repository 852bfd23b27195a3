import type { GrantRecord, StandingRule } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import { loadThread } from './threads.ts'

/** What the person has allowed beforehand: in one conversation, or in all that work in one folder. */
export interface Grant {
  thread: string
  /** The folder it holds for; null when it holds for the conversation alone. */
  workspace: string | null
  key: string
  record: GrantRecord
}

export const saveGrant = (sql: Sql, { thread, workspace, key, record }: Grant) =>
  sql.run(
    'insert into grants (id, thread, workspace, key, json) values (?, ?, ?, ?, ?)',
    record.grant_id,
    thread,
    workspace,
    key,
    JSON.stringify(record),
  )

const rowsFor = (sql: Sql, thread: string) =>
  sql.all<{ key: string; json: string }>(
    'select key, json from grants where (thread = ? and workspace is null) or workspace = ? order by rowid',
    thread,
    loadThread(sql, thread)?.workspace ?? null,
  )

export const grantsFor = (sql: Sql, thread: string): GrantRecord[] =>
  rowsFor(sql, thread).map((row) => JSON.parse(row.json))

export const isGranted = (sql: Sql, thread: string, key: string) => rowsFor(sql, thread).some((row) => row.key === key)

/** The grant as it was; null when this conversation has none of that name. */
export function removeGrant(sql: Sql, thread: string, id: string): GrantRecord | null {
  const grant = grantsFor(sql, thread).find((one) => one.grant_id === id)
  if (grant) sql.run('delete from grants where id = ?', id)
  return grant ?? null
}

/** Those that hold for all conversations of a folder. */
export const folderGrants = (sql: Sql, workspace: string): Grant[] =>
  sql
    .all<{ thread: string; key: string; json: string }>(
      'select thread, key, json from grants where workspace = ? order by rowid',
      workspace,
    )
    .map(({ thread, key, json }) => ({ thread, workspace, key, record: JSON.parse(json) }))

/** What a grant allows, as people are shown it. Its key is a verb, and behind that what it is limited to. */
export function ruleOf(tool: string, key: string): StandingRule {
  const [, verb, subject] = /^(\S+) (.+)$/s.exec(key) ?? []
  if (!subject) return { tool }
  return verb === 'run' ? { tool, command: subject, command_exact: true } : { tool, path: subject }
}
