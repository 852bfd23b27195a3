/** What a turn has changed, put together from the records of its calls. */
import type { CallChanges } from '#core/engine/git.ts'
import { workspaceRelativePath } from '#renderer/foundation/page/workspaceRelativePath.ts'
import { isUnread } from './captures.ts'
import type { TurnCalls } from './turnCalls.ts'
import type { ChangedFile } from './writes.ts'

export interface TurnChanges {
  files: readonly ChangedFile[]
  /** Some calls are still being looked at. */
  pending: boolean
  /** Files may be missing that should be here. */
  incomplete: boolean
  /** It may not be all, so there are no numbers. */
  uncertain: boolean
  canRetry: boolean
}

const sum = (a: number | null, b: number | null) => (a === null || b === null ? null : a + b)

/** Each file once, in the order in which they were first changed. */
export function mergeChangedFiles(lists: readonly CallChanges['files'][], folder: string | null): ChangedFile[] {
  const files = new Map<string, ChangedFile>()
  for (const { path, added = null, removed = null, diff = null } of lists.flat()) {
    const before = files.get(path)
    files.set(path, {
      ...(before ?? { path, workspacePath: workspaceRelativePath(path, folder) }),
      added: before ? sum(before.added, added) : added,
      removed: before ? sum(before.removed, removed) : removed,
      patch: before?.patch && diff ? `${before.patch}\n${diff}` : (before?.patch ?? diff),
    })
  }
  return [...files.values()]
}

/** `changes` are those of the calls, in their order. */
export function turnChangesOf(
  { calls, hasOthers, missesWrite }: TurnCalls,
  changes: readonly (CallChanges | null)[],
  folder: string | null,
): TurnChanges {
  const known = changes.filter((one) => one !== null)
  const isUnbounded = ({ state, reason }: CallChanges) => state === 'unavailable' && reason === 'call_not_bounded'
  // Nobody can always tell what a command has done. Of a tool that writes one can.
  const isMissing = changes.some(
    (one, at) => one?.state === 'unavailable' && !(isUnbounded(one) && !calls[at]!.isWrite),
  )
  const pending = changes.some((one) => one === null || one.state === 'pending')
  const incomplete = missesWrite || isMissing || known.some(({ truncated }) => truncated === true)
  return {
    files: mergeChangedFiles(
      known.map(({ files }) => files),
      folder,
    ),
    pending,
    incomplete,
    uncertain: pending || incomplete || hasOthers || known.some(isUnbounded),
    canRetry: known.some((one) => one.state === 'pending' || isUnread(one)),
  }
}
