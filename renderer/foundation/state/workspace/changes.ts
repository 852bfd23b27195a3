/** Reads the changes of a folder: what git can compare, and the files that it doesn't know yet. */
import { threadScope } from '#renderer/foundation/engine/threadReads.ts'
import { ask, type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import { listedChanges, newFileEntry } from './diff.ts'
import type { ChangedFileEntry, WorkspaceChanges, WorkspaceInfo } from './types.ts'

/** Whose folder is read. */
export interface WorkspacePlace {
  folder: string | null
  /** The open conversation, which may work in a copy of the folder. */
  threadId: string | null
}

/** So many new files are read. The others are listed all the same. */
const mostUntracked = 50
const longestDiff = 262_144

/** What a question about the place says of it. */
export const askedOf = async (host: EngineHost, { folder, threadId }: WorkspacePlace) => ({
  query: await threadScope(host, threadId),
  expectedWorkspace: folder,
})
type AskedOf = Awaited<ReturnType<typeof askedOf>>

/** Null when nobody says anything that can be read. */
export async function readStatus(host: EngineHost, place: WorkspacePlace): Promise<WorkspaceInfo | null> {
  const told = await ask(host, 'GET /v1/workspace/status', await askedOf(host, place))
  if (told.answer?.status === 410) return { folder: null, trusted: null, branch: null, repo: false, missing: true }
  if (!told.body) return null
  const { workspace: folder = null, workspace_trusted: trusted = null, branch = null, git_repo } = told.body
  return { folder, trusted, branch, repo: git_repo === true, missing: false }
}

/**
 * Null when there is nothing to list, undefined when nobody could say. `isCurrent` tells whether anybody still wants to
 * know.
 */
export async function readChanges(
  host: EngineHost,
  place: WorkspacePlace,
  isCurrent: () => boolean,
): Promise<WorkspaceChanges | null | undefined> {
  const asked = await askedOf(host, place)
  const told = await ask(host, 'GET /v1/workspace/diff', { ...asked, query: { limit: longestDiff, ...asked.query } })
  if (!isCurrent() || told.kind === 'not_sent' || told.kind === 'unknown') return undefined
  if (told.answer.status === 404) {
    const status = await look(host, 'GET /v1/workspace/status', asked)
    return status?.git_repo === false ? { files: [], truncated: false, repo: false } : null
  }
  const diff = told.body
  if (!diff) return null

  const files = listedChanges(diff)
  const known = new Set(files.map(({ path }) => path))
  const untracked =
    diff.git_repo === false ? { files: [], more: false } : await loadUntrackedFiles(host, asked, known, isCurrent)
  return {
    truncated: diff.truncated === true || untracked.more,
    repo: diff.git_repo ?? null,
    files: [...files, ...untracked.files],
  }
}

async function loadUntrackedFiles(
  host: EngineHost,
  asked: AskedOf,
  known: ReadonlySet<string>,
  isCurrent: () => boolean,
): Promise<{ files: ChangedFileEntry[]; more: boolean }> {
  const changes = await look(host, 'GET /v1/changes', asked)
  const paths = (changes?.files ?? [])
    .filter(({ path, status }) => status === 'untracked' && !path.endsWith('/') && !known.has(path))
    .map(({ path }) => path)
  if (!isCurrent()) return { files: [], more: false }
  const read = await Promise.all(paths.slice(0, mostUntracked).map((path) => readNewFile(host, asked, path)))
  const others = paths.slice(mostUntracked).map(unreadFile)
  return { files: [...read, ...others], more: others.length > 0 }
}

const unreadFile = (path: string): ChangedFileEntry => ({
  ...{ path, added: null, removed: 0, patch: null, revision: null },
})

async function readNewFile(host: EngineHost, asked: AskedOf, path: string): Promise<ChangedFileEntry> {
  const query = { path, ...asked.query }
  const { body: file } = await ask(host, 'GET /v1/workspace/files/read', { ...asked, query })
  if (!file) return unreadFile(path)
  const { truncated, encoding, content, revision = null } = file
  // What is no text has no lines to add.
  if (encoding === 'base64') return { ...unreadFile(path), added: 0, revision }
  return truncated ? { ...unreadFile(path), revision } : newFileEntry(path, content, revision)
}
