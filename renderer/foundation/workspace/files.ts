/** Where the files of a conversation are written. Reading them is `GET /v1/workspace/files/read` with `threadScope`. */
import type { Asked } from '#renderer/foundation/failure/ask.ts'
import { supports } from '#renderer/foundation/engine/capabilities.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { samePath } from '#renderer/foundation/page/paths.ts'

/** Whether the Engine writes into the folder of a conversation that has its own. */
export const threadScopedWritesCapability = (host: EngineHost): Promise<boolean> =>
  supports(host, 'thread_scoped_file_writes')

export interface FilesPlace {
  /** The window's folder. */
  workspace: string | null
  readThread: string | null
  /** Where that conversation works. */
  threadFolder: string | null
  threadScopedWrites: boolean
}

/** The query of `PUT /v1/workspace/files`. Null: nothing can be written there. */
export function workspaceFileWriteQuery(place: FilesPlace): Asked<'PUT /v1/workspace/files'>['query'] | null {
  const { workspace, readThread, threadFolder, threadScopedWrites } = place
  if (!readThread) return {}
  if (!workspace || !threadFolder?.trim()) return null
  if (threadScopedWrites) return { thread_id: readThread }
  return samePath(threadFolder, workspace) ? {} : null
}

/** Files of shared conversations aren't on this computer. */
export const canWriteWorkspaceFiles = ({ isShared, ...place }: FilesPlace & { isShared: boolean }): boolean =>
  !isShared && !!place.workspace && workspaceFileWriteQuery(place) !== null
