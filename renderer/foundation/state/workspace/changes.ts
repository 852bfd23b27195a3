/** Reads the changes of a folder: what git can compare, and the files that it doesn't know yet. */
import { z } from '#core/schema.ts'
import { type EngineHost, getEngine } from '#renderer/foundation/engine/requests.ts'
import { isTemporary } from '#renderer/foundation/failure/failure.ts'
import { threadScopedPath } from '#renderer/foundation/engine/threadReads.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { count, orAbsent, orNull, read, record, someWords, words } from '#renderer/foundation/wire/fields.ts'
import { newFileEntry, splitDiffByFile } from './diff.ts'
import type { ChangedFileEntry, WorkspaceChanges, WorkspaceInfo } from './types.ts'

/** Whose folder is read. */
export interface WorkspacePlace {
  folder: string | null
  /** The open conversation, which may work in a copy of the folder. */
  threadId: string | null
}

const mostUntracked = 50
const longestDiff = 262_144

const Status = record(() => ({
  workspace: orAbsent(someWords),
  workspace_trusted: z.boolean().optional(),
  branch: words.optional(),
  git_repo: z.boolean().optional(),
}))

const Diff = record(() => ({
  git_repo: z.boolean().nullish(),
  truncated: z.boolean().nullish(),
  diff: words.nullish(),
  files: z.array(record(() => ({ path: someWords, added: orNull(count), deleted: orNull(count) }))).default([]),
}))

const Changes = record(() => ({ files: z.array(record(() => ({ path: someWords, status: words }))).default([]) }))

const FileContent = record(() => ({ content: words, truncated: z.boolean().nullish(), encoding: words.nullish() }))

export async function getForPlace(host: EngineHost, { folder, threadId }: WorkspacePlace, path: string) {
  return getEngine(host, await threadScopedPath(host, path, threadId), folder)
}

async function readAs<Schema extends z.ZodType>(host: EngineHost, place: WorkspacePlace, path: string, schema: Schema) {
  const answer = await getForPlace(host, place, path)
  return answer?.status === 200 ? read(schema, answer.body) : null
}

/** Null when nobody says anything that can be read. */
export async function readStatus(host: EngineHost, place: WorkspacePlace): Promise<WorkspaceInfo | null> {
  const answer = await getForPlace(host, place, '/v1/workspace/status')
  if (answer?.status === 410) return { folder: null, trusted: null, branch: null, repo: false, missing: true }
  const status = answer?.status === 200 ? read(Status, answer.body) : null
  if (!status) return null
  const { workspace: folder = null, workspace_trusted: trusted = null, branch = null, git_repo } = status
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
  const answer = await getForPlace(host, place, `/v1/workspace/diff?limit=${longestDiff}`)
  if (!isCurrent() || !answer || isTemporary(answer)) return undefined
  if (answer.status === 404) {
    const status = await readAs(host, place, '/v1/workspace/status', Status)
    return status?.git_repo === false ? { files: [], truncated: false, repo: false } : null
  }
  const diff = answer.status === 200 ? read(Diff, answer.body) : null
  if (!diff) return null

  const patches = splitDiffByFile(diff.diff ?? '')
  const files = diff.files.map(({ path, added, deleted }) => ({
    ...{ path, added: added ?? null, removed: deleted ?? null },
    patch: patches.get(path) ?? null,
  }))
  const known = new Set(files.map(({ path }) => path))
  const untracked =
    diff.git_repo === false ? { files: [], more: false } : await loadUntrackedFiles(host, place, known, isCurrent)
  return {
    truncated: diff.truncated === true || untracked.more,
    repo: diff.git_repo ?? null,
    files: [...files, ...untracked.files],
  }
}

async function loadUntrackedFiles(
  host: EngineHost,
  place: WorkspacePlace,
  known: ReadonlySet<string>,
  isCurrent: () => boolean,
): Promise<{ files: ChangedFileEntry[]; more: boolean }> {
  const changes = await readAs(host, place, '/v1/changes', Changes)
  const paths = (changes?.files ?? [])
    .filter(({ path, status }) => status === 'untracked' && !path.endsWith('/') && !known.has(path))
    .map(({ path }) => path)
  if (!isCurrent()) return { files: [], more: false }
  return {
    files: await Promise.all(paths.slice(0, mostUntracked).map((path) => readNewFile(host, place, path))),
    more: paths.length > mostUntracked,
  }
}

async function readNewFile(host: EngineHost, place: WorkspacePlace, path: string): Promise<ChangedFileEntry> {
  const file = await readAs(host, place, `/v1/workspace/files/read?path=${encodePathSegment(path)}`, FileContent)
  const isText = file && !file.truncated && file.encoding !== 'base64'
  return isText ? newFileEntry(path, file.content) : { path, added: null, removed: 0, patch: null }
}
