import { artifactKindForPath } from '#core/files/artifactKinds.ts'
import { workspaceRelativePath } from '#renderer/foundation/page/workspaceRelativePath.ts'
import { changedFilePath, fileBaseName } from '#renderer/foundation/thread/tools.ts'
import type { ToolEntry } from '#renderer/foundation/thread/types.ts'
import type { StripArtifact } from '#renderer/transcript/slots.ts'

interface Paths {
  /** Written by the call. */
  changed: string | null
  /** All that it says it is about. */
  named: readonly string[]
}

const known = new WeakMap<ToolEntry['item'], Paths>()

/** Read once: what a call was given may hold whole files, and is never another. */
export function pathsOf({ item }: ToolEntry): Paths {
  const before = known.get(item)
  if (before) return before
  const changed = changedFilePath(item)
  const paths = { changed, named: [...(changed ? [changed] : []), ...(item.artifact_refs ?? [])] }
  known.set(item, paths)
  return paths
}

/** What one turn has made for people to look at. */
export function turnStripArtifacts(
  calls: readonly ToolEntry[],
  turnId: string,
  folder: string | null,
): readonly StripArtifact[] {
  const found = new Map<string, StripArtifact>()
  for (const call of calls) {
    if (call.turnId !== turnId || call.item.status !== 'completed') continue
    for (const named of pathsOf(call).named) {
      const path = workspaceRelativePath(named, folder)
      const kind = path && artifactKindForPath(path)
      if (!kind || found.has(path)) continue
      found.set(path, { path, name: fileBaseName(path), dir: path.slice(0, Math.max(0, path.lastIndexOf('/'))), kind })
    }
  }
  return [...found.values()]
}
