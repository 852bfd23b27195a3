/** Where the files of a conversation are written. Reading them is `GET /v1/workspace/files/read` with `threadScope`. */
import { supports } from '#renderer/foundation/engine/capabilities.ts'
import { type Asked, ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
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

export interface FolderText {
  /** Null: something is there, and nobody can say what. */
  content: string | null
  revision: string | null
}

/** A file of the folder that the page reads whole, to change it. Null where there is none. */
export async function readFolderText(api: EngineHost, folder: string, path: string): Promise<FolderText | null> {
  const asked = { query: { path }, expectedWorkspace: folder }
  const { answer, body } = await ask(api, 'GET /v1/workspace/files/read', asked)
  if (answer?.status === 404) return null
  const isWhole = body && !body.truncated && (body.encoding ?? 'utf-8') === 'utf-8'
  return { content: isWhole ? body.content : null, revision: body?.revision ?? null }
}
