/**
 * Whether a conversation has read what strangers may have written. From then on nobody can tell whose wish it is when the
 * model remembers something.
 */
import type { Sql } from '#engine/store/sql.ts'

/** These bring nothing but what lies in the folder, or what the person has said. Others may bring anything. */
const ownTools = new Set([
  'create_routine',
  'edit_file',
  'exec_shell',
  'forget',
  'git_changes',
  'git_history',
  'grep_files',
  'list_dir',
  'read_file',
  'read_skill',
  'remember',
  'request_user_input',
  'todo_write',
  'tool_search',
  'write_file',
])

/** A command that names an address, or a program that is there to fetch texts from elsewhere. */
const reachesOut = /https?:|(?<![\w.-])(?:curl|wget|gh|glab|ssh|lynx|w3m)(?![\w.-])/i

interface Call {
  name: string | null
  input: string | null
}

/** It counts for a copy of the conversation too, and after a summary. */
export const hasReadStrangers = (sql: Sql, thread: string): boolean =>
  sql
    .all<Call>(
      `select json_extract(known, '$.tool_name') as name, json_extract(known, '$.tool_input') as input from (
         select iif(json_valid(metadata), metadata, '{}') as known from items
         where thread = ? and kind in ('tool_call', 'file_change', 'command_execution')
       ) where json_extract(known, '$.executed') is not 0`,
      thread,
    )
    .some(({ name, input }) => !ownTools.has(name ?? '') || (name === 'exec_shell' && reachesOut.test(input ?? '')))
