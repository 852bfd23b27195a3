/** What a worker has changed, and whether what it calls proof is one. */
import type { FileChange } from '#core/engine/agentRuns.ts'
import { callsOf } from '#engine/changes/calls.ts'
import { isTold, loadCall } from '#engine/changes/records.ts'
import { joinSteps } from '#engine/changes/steps.ts'
import type { Sql } from '#engine/store/sql.ts'
import { cut } from '#engine/threads/cut.ts'
import { itemIdsOf, loadItem } from '#engine/threads/items.ts'
import type { Check, Report } from './kept.ts'

const longestOutput = 20_000

const commandIn = (input: unknown) => {
  try {
    return String(JSON.parse(String(input)).command ?? '').trim()
  } catch {
    return ''
  }
}

const mostFiles = 300

/** The files that an attempt has changed, each once. */
export const changesIn = (sql: Sql, thread: string, turn: string): FileChange[] =>
  joinSteps(
    callsOf(sql, thread, turn)
      .flatMap(({ id }) => loadCall(sql, id) ?? [])
      .toSorted((a, b) => (a.ended ?? a.began) - (b.ended ?? b.began))
      .flatMap(({ files }) => files?.filter(isTold) ?? []),
  )
    .slice(0, mostFiles)
    .map(({ path, added, removed }) => ({ path, added, removed }))

/** It counts only if that very command ran after the last change and exited with 0. Undefined where it never ran. */
export function findCheck(sql: Sql, turn: string, { check }: Report): Check | undefined {
  const wanted = check?.trim()
  if (!wanted) return undefined
  const items = itemIdsOf(sql, turn).flatMap((id) => loadItem(sql, id) ?? [])
  const at = items.findLastIndex(
    ({ kind, metadata }) =>
      kind === 'command_execution' && metadata?.executed !== false && commandIn(metadata?.tool_input) === wanted,
  )
  const item = items[at]
  if (!item) return undefined
  const changedSince = items.slice(at + 1).some(({ id, kind, status, metadata }) => {
    if (metadata?.executed === false) return false
    const call = loadCall(sql, id)
    return (kind === 'file_change' && status === 'completed') || (call !== null && (call.files?.some(isTold) ?? true))
  })
  const { exit_code: code = null } = item.metadata ?? {}
  return {
    command: wanted,
    exit_code: code,
    output: cut(item.detail ?? '', longestOutput),
    passed: code === 0 && !changedSince,
  }
}
