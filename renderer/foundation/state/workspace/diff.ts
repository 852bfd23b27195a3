/** Reading what git tells of a folder's changes. */
import type { Read } from '#core/engine/line.ts'
import type { EngineLines } from '#core/engine/table.ts'
import { gitUnquoted } from '#core/git/names.ts'
import type { ChangedFileEntry } from './types.ts'

/** The pieces of a diff by the file that they are about, each with its header. */
export function splitDiffByFile(diff: string): Map<string, string> {
  const pieces = diff.split(/^(?=diff --git )/m).flatMap((piece): [string, string][] => {
    const path = pathOf(piece)
    return path ? [[path, piece]] : []
  })
  return new Map(pieces)
}

/** The files of an answer, each with its own patch. */
export function listedChanges({ files, diff }: Read<EngineLines['GET /v1/workspace/diff']>): ChangedFileEntry[] {
  const patches = splitDiffByFile(diff ?? '')
  return files.map(({ path, added, deleted, revision }) => ({
    ...{ path, added: added ?? null, removed: deleted ?? null, revision: revision ?? null },
    patch: patches.get(path) ?? null,
  }))
}

/** A deleted file has no new name; then the header tells it. */
function pathOf(piece: string): string | undefined {
  const head = /^\+\+\+ ("?b\/.+?)\t?$/m.exec(piece) ?? /^diff --git "?a\/.*? ("?b\/.+)$/m.exec(piece)
  return head ? gitUnquoted(head[1]!).slice(2) : undefined
}

/** A file that git doesn't know yet, as if all of it had been added. */
export function newFileEntry(path: string, content: string, revision: string | null = null): ChangedFileEntry {
  const lines = content.split('\n')
  if (lines.at(-1) === '') lines.pop()
  const patch = [`@@ -0,0 +1,${lines.length} @@`, ...lines.map((line) => `+${line}`)].join('\n')
  return { path, added: lines.length, removed: 0, patch: lines.length > 0 ? patch : null, revision }
}
