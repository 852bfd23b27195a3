/** Reading what git tells of a folder's changes. */
import type { ChangedFileEntry } from './types.ts'

/** The pieces of a diff by the file that they are about, each with its header. */
export function splitDiffByFile(diff: string): Map<string, string> {
  const pieces = diff.split(/^(?=diff --git )/m).flatMap((piece): [string, string][] => {
    const path = pathOf(piece)
    return path ? [[path, piece]] : []
  })
  return new Map(pieces)
}

/** A deleted file has no new name; then the header tells it. */
const pathOf = (piece: string) =>
  /^\+\+\+ b\/(.+?)\t?$/m.exec(piece)?.[1] ?? /^diff --git a\/.*? b\/(.+)$/m.exec(piece)?.[1]

/** A file that git doesn't know yet, as if all of it had been added. */
export function newFileEntry(path: string, content: string): ChangedFileEntry {
  const lines = content.split('\n')
  if (lines.at(-1) === '') lines.pop()
  const patch = [`@@ -0,0 +1,${lines.length} @@`, ...lines.map((line) => `+${line}`)].join('\n')
  return { path, added: lines.length, removed: 0, patch: lines.length > 0 ? patch : null }
}
