/** The changes in a folder, as the window knows them and as git tells more of them. */
import type { GitStatus } from '#core/engine/git.ts'
import { gitUnquoted } from '#core/git/names.ts'
import type { ChangedFileEntry, WorkspaceChanges } from '#renderer/foundation/state/workspace/types.ts'
import { readPatch } from '#renderer/foundation/thread/patch.ts'
import { noChanges, type ChangeSource, type ReviewFile } from './types.ts'

/** All the patches of a folder come cut at a length, so that most of a long list has none. Such a file is read by itself. */
function isCut({ patch, added, removed }: ChangedFileEntry): boolean {
  if (patch === null) return true
  const has = readPatch(patch)
  return has.added !== (added ?? has.added) || has.removed !== (removed ?? has.removed)
}

function oldNameIn(patch: string | null): string | null {
  const name = /^rename from (.+)$/m.exec(patch ?? '')?.[1]
  return name ? gitUnquoted(name) : null
}

const listed =
  (isListCut: boolean) =>
  (entry: ChangedFileEntry): ReviewFile => {
    const { patch, ...file } = entry
    const truncated = isListCut && isCut(entry)
    // What has no lines has neither lost nor gained any.
    const isBinary = entry.added === null && entry.removed === null
    const counts = isBinary ? { added: 0, removed: 0 } : {}
    return {
      ...file,
      ...counts,
      oldPath: oldNameIn(patch),
      status: null,
      patches: patch === null || truncated ? null : [patch],
      truncated,
    }
  }

export function workspaceChangeSource(changes: WorkspaceChanges | null, retry: () => void): ChangeSource {
  if (!changes) return { ...noChanges, unavailable: true, retry }
  return { ...noChanges, files: changes.files.map(listed(changes.truncated)), retry }
}

/** With what git calls each change. `adds`: also the files that are in its status alone. */
export function withStatus(
  files: readonly ReviewFile[],
  status: GitStatus | null,
  adds: boolean,
): readonly ReviewFile[] {
  if (!status) return files
  const rows = new Map(status.files.map((row) => [row.path, row]))
  const known = files.map((file): ReviewFile => {
    const row = rows.get(file.path)
    rows.delete(file.path)
    if (!row) return file
    const { status, old_path: oldPath, rev = null } = row
    return { ...file, status, oldPath: oldPath ?? file.oldPath, revision: file.revision ?? rev }
  })
  const more = [...rows.values()].map(
    ({ path, status, old_path, rev }): ReviewFile => ({
      ...{ path, status, oldPath: old_path ?? null, revision: rev ?? null },
      ...{ added: null, removed: null, patches: null, truncated: true },
    }),
  )
  return adds ? [...known, ...more] : known
}
