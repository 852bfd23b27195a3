import type { GrantRecord, StandingRule } from '#engine/records.ts'
import { readKept } from '#engine/store/kept.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Writing } from '#engine/store/writer.ts'
import { beginningOf } from './beginnings.ts'
import { addEvents } from './events.ts'
import { leaderOf } from './helpers.ts'
import { loadThread } from './threads.ts'

/** What the person has allowed beforehand: in one conversation, or in all that work in one folder. */
export interface Grant {
  thread: string
  /** The folder it holds for; null when it holds for the conversation alone. */
  workspace: string | null
  key: string
  record: GrantRecord
}

export function addGrant(sql: Writing, grant: Grant, at: string) {
  const { thread, workspace, key, record } = grant
  sql.run(
    'insert into grants (id, thread, workspace, key, json) values (?, ?, ?, ?, ?)',
    record.grant_id,
    thread,
    workspace,
    key,
    JSON.stringify(record),
  )
  tellHolders(sql, grant, 'approval.grant_added', at)
}

export function removeGrant(sql: Writing, grant: Grant, at: string) {
  sql.run('delete from grants where id = ?', grant.record.grant_id)
  tellHolders(sql, grant, 'approval.grant_revoked', at)
}

/**
 * A conversation lists what holds in it, and that may change only with the number of its last event. So all of the folder
 * are told, open or not: 1,000 of them take some 30 ms.
 */
function tellHolders(sql: Writing, { thread, workspace, record }: Grant, event: string, at: string) {
  const holders =
    workspace === null
      ? [thread]
      : sql
          .all<{ id: string }>(
            "select id from threads where iif(json_valid(json), json_extract(json, '$.workspace'), null) = ?",
            workspace,
          )
          .map(({ id }) => id)
  for (const id of holders) addEvents(sql, id, [{ event, payload: { grant: record } }], at)
}

interface Row {
  id: string
  thread: string
  workspace: string | null
  key: string
  json: string
}

/** None when it is damaged: the person is asked again. */
function read({ id, json, ...grant }: Row): Grant[] {
  const record = readKept<GrantRecord>(json)
  return record ? [{ ...grant, record: { ...record, grant_id: id } }] : []
}

/** All that hold in a conversation. */
export const grantsFor = (sql: Sql, thread: string): Grant[] =>
  sql
    .all<Row>(
      `select id, thread, workspace, key, json from grants
       where (thread = ? and workspace is null) or workspace = ? order by rowid`,
      leaderOf(sql, thread),
      loadThread(sql, thread)?.workspace ?? null,
    )
    .flatMap(read)

export function isGranted(sql: Sql, thread: string, key: string): boolean {
  const keys = [key, wider(key)?.key]
  return grantsFor(sql, thread).some((one) => keys.includes(one.key))
}

/** "run* node --test" for "run node --test a.js". No command line has such a key. */
function wider(key: string) {
  const [, reach = '', line = ''] = /^run(@:\S+)? (.+)$/s.exec(key) ?? []
  const beginning = beginningOf(line)
  return beginning === null ? null : { key: `run*${reach} ${beginning}`, isLonger: line !== beginning }
}

/** What "always" allows. Of a command that has no more than its beginning, nobody asks for more. */
export function lastingKey(key: string): string {
  const found = wider(key)
  return found?.isLonger ? found.key : key
}

/** Those that hold for all conversations of a folder. */
export const folderGrants = (sql: Sql, workspace: string): Grant[] =>
  sql
    .all<Row>('select id, thread, workspace, key, json from grants where workspace = ? order by rowid', workspace)
    .flatMap(read)

/**
 * What a grant allows, as people are shown it. Its key is a verb, and behind that what it is limited to. An agent program
 * runs commands without our fence, so what it may run is a grant of its own: "run@ID". A star stands behind "run" where only
 * the beginning of the command counts.
 */
export function ruleOf(tool: string, key: string): StandingRule {
  const [, verb, subject] = /^(\S+) (.+)$/s.exec(key) ?? []
  if (!subject) return { tool }
  if (verb!.startsWith('run*')) return { tool, command: subject }
  return /^run(@|$)/.test(verb!) ? { tool, command: subject, command_exact: true } : { tool, path: subject }
}

/** The same, with all of it in the command's text. */
export function ruleInWords(tool: string, key: string): Omit<StandingRule, 'command_exact'> {
  const { command, command_exact: isExact, ...rule } = ruleOf(tool, key)
  return { ...rule, ...(command && { command: isExact ? command : `${command} *` }) }
}
