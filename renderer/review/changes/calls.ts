/** What the calls of a conversation have done to its files, put together. */
import type { CallChanges } from '#core/engine/git.ts'
import { record, words, someWords } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import { workspaceRelativePath } from '#renderer/foundation/page/workspaceRelativePath.ts'
import { byOutline } from '#renderer/foundation/thread/entryList.ts'
import { isDenied, isLive, mayChangeFiles, toolCategory, toolUseId } from '#renderer/foundation/thread/tools.ts'
import type { AgentView, ToolEntry } from '#renderer/foundation/thread/types.ts'
import { composePatches } from '#renderer/foundation/workspace/composePatches.ts'
import type { ReviewFile } from './types.ts'

export interface ChangeCall {
  turn: string
  call: string
  isWrite: boolean
  /** Where another program's agent said it had written; null for the Engine's own tools. */
  reported: readonly string[] | null
}

const Reported = record(() => ({
  tool_call_id: someWords,
  locations: z.array(record(() => ({ path: words }))).catch([]),
}))

export function changeCallOf({ item, turnId }: Pick<ToolEntry, 'item' | 'turnId'>): ChangeCall | null {
  if (!mayChangeFiles(item) || isLive(item) || isDenied(item)) return null
  const isReport = item.kind === 'file_change' && item.status === 'completed'
  const told = isReport ? Reported.safeParse(item.metadata?.external_agent).data : undefined
  const call = toolUseId(item) ?? told?.tool_call_id
  if (!call) return null
  const reported = told?.locations.map(({ path }) => path) ?? null
  return { turn: turnId, call, isWrite: toolCategory(item) === 'write', reported }
}

/** The calls that are over and may have changed something. The same list while no other call is. */
export const changeCallsOf = byOutline((entries): readonly ChangeCall[] =>
  entries.flatMap((entry) => (entry.kind === 'tool' ? (changeCallOf(entry) ?? []) : [])),
)

const sum = (a: number | null, b: number | null) => (a === null || b === null ? null : a + b)

/** Each file once, with all that happened to it. What was done and undone again is no change. */
export function mergeCallChanges(changes: readonly CallChanges[]): ReviewFile[] {
  const files = new Map<string, ReviewFile & { isWhole: boolean }>()
  for (const { path, added = null, removed = null, diff, diff_truncated, revision } of changes.flatMap(
    ({ files }) => files,
  )) {
    const before = files.get(path)
    files.set(path, {
      ...{ path, oldPath: null, status: null, revision: revision ?? null },
      added: before ? sum(before.added, added) : added,
      removed: before ? sum(before.removed, removed) : removed,
      patches: [...(before?.patches ?? []), ...(diff ? [diff] : [])],
      truncated: before?.truncated === true || diff_truncated === true,
      isWhole: before?.isWhole !== false && Boolean(diff),
    })
  }
  return [...files.values()].flatMap(({ isWhole, ...file }) => {
    const patches = file.patches ?? []
    const composed = isWhole && !file.truncated && patches.length > 1 ? composePatches(patches) : null
    if (!composed) return file
    const { patch, added, removed } = composed
    return added + removed > 0 ? { ...file, patches: [patch], added, removed } : []
  })
}

/**
 * With what agents have done in the same folder. How is known of none of those files: whoever wants to see it reads the
 * folder, which also has what others did to them.
 */
export function withAgentChanges(
  files: readonly ReviewFile[],
  agents: readonly Pick<AgentView, 'changes' | 'cloud'>[],
): readonly ReviewFile[] {
  const merged = new Map(files.map((file) => [file.path, file]))
  for (const { path, added = null, removed = null } of agents.flatMap(({ cloud, changes }) => (cloud ? [] : changes))) {
    const isAlone = !merged.has(path)
    merged.set(path, {
      ...{ path, oldPath: null, status: null, revision: null, patches: null, truncated: false },
      ...{ added: isAlone ? added : null, removed: isAlone ? removed : null },
    })
  }
  return merged.size > files.length || files.some((file) => merged.get(file.path) !== file)
    ? [...merged.values()]
    : files
}

export const reportedEditPaths = (calls: readonly ChangeCall[], folder: string | null): string[] => [
  ...new Set(
    calls.flatMap(({ reported }) => (reported ?? []).flatMap((path) => workspaceRelativePath(path, folder) ?? [])),
  ),
]
