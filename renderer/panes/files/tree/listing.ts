/** What a folder holds, as the tree shows it. */
import type { FolderFiles } from '#core/engine/workspace.ts'
import { threadScope } from '#renderer/foundation/engine/threadReads.ts'
import { ask } from '#renderer/foundation/failure/ask.ts'
import type { EditorPlace } from '#renderer/panes/editor/place.ts'

export interface FileEntry {
  name: string
  /** From the folder in which the conversation works, with "/". */
  path: string
  dir: boolean
}

export interface FileListing {
  entries: readonly FileEntry[]
  /** There is more than is listed. */
  truncated: boolean
}

export const fileName = (path: string): string => path.slice(path.lastIndexOf('/') + 1)
/** Empty for what lies at the top. */
export const folderOf = (path: string): string => path.slice(0, Math.max(0, path.lastIndexOf('/')))

/** All folders around it, the outermost first. */
export const foldersAround = (path: string): string[] =>
  [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index))

export const byName = new Intl.Collator(undefined, { numeric: true }).compare

export function parseFileListing({ entries, truncated }: FolderFiles): FileListing {
  const read = entries.map(({ path, kind }) => ({ name: fileName(path), path, dir: kind === 'directory' }))
  return {
    entries: read.sort((one, other) => Number(other.dir) - Number(one.dir) || byName(one.name, other.name)),
    truncated: truncated === true,
  }
}

/** "away": nobody answers now, which says nothing about the folder. */
export async function readListing(
  { api, workspace, readThread }: EditorPlace,
  folder: string,
): Promise<FileListing | 'failed' | 'away'> {
  const query = { path: folder || null, ...(await threadScope(api, readThread)) }
  const told = await ask(api, 'GET /v1/workspace/files', { query, expectedWorkspace: workspace })
  if (told.kind === 'not_sent' || told.kind === 'unknown') return 'away'
  return told.body ? parseFileListing(told.body) : 'failed'
}
