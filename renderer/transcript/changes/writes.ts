/** What the writing tools of a turn say of themselves. */
import type { EngineItem } from '#core/engine/conversation.ts'
import { workspaceRelativePath } from '#renderer/foundation/page/workspaceRelativePath.ts'
import { itemPath, toolCategory, toolUseId } from '#renderer/foundation/thread/tools.ts'
import { toolLineCounts } from '#renderer/transcript/toolFacts/lineCounts.ts'

export interface ChangedFile {
  /** As it is shown. */
  path: string
  /** Null for a file outside the conversation's folder. */
  workspacePath: string | null
  /** Null where nobody can tell. */
  added: number | null
  removed: number | null
  patch: string | null
}

/** Each file once. What was written twice has no counts: the second write may have undone the first. */
export function summarizeTurnWrites(items: readonly EngineItem[], folder: string | null): ChangedFile[] {
  const files = new Map<string, ChangedFile>()
  const seen = new Set<string>()
  for (const item of items) {
    const path = itemPath(item)
    const call = toolUseId(item) ?? item.id
    if (toolCategory(item) !== 'write' || item.status !== 'completed' || !path || seen.has(call)) continue
    seen.add(call)
    const workspacePath = workspaceRelativePath(path, folder)
    const name = workspacePath ?? path.replaceAll('\\', '/')
    const counts = files.has(name) ? null : toolLineCounts(item, item.detail ?? null)
    const { added = null, removed = null } = counts ?? {}
    files.set(name, { path: name, workspacePath, added, removed, patch: null })
  }
  return [...files.values()]
}

type Side = 'added' | 'removed'

/** Unknown as soon as one of them is. */
export function totalsOf(files: readonly Pick<ChangedFile, Side>[]): Record<Side, number | null> {
  const total = (side: Side) =>
    files.reduce<number | null>((sum, file) => (sum === null || file[side] === null ? null : sum + file[side]), 0)
  return { added: total('added'), removed: total('removed') }
}
