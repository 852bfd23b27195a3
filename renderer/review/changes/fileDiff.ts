/** Reads what has changed in one file, when it is opened and the list didn't bring it, or not all of it. */
import { threadScope } from '#renderer/foundation/engine/threadReads.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { splitDiffByFile } from '#renderer/foundation/state/workspace/diff.ts'
import { newFileDiffDocument } from '#renderer/foundation/workspace/diffDocument.ts'
import { parseUnifiedHunks } from '#renderer/foundation/workspace/hunks.ts'

/** Where the file lies, and what it is compared with. */
export interface FilePlace {
  threadId: string | null
  folder: string | null
  /** Null: the last commit. */
  base: string | null
  ignoreWhitespace: boolean
}

export type FileDiff =
  | { kind: 'patch'; patch: string; truncated: boolean }
  /** Nothing of it can be shown as text. `binary`: because it is none. */
  | { kind: 'empty'; binary: boolean }
  | { kind: 'unavailable' }

const isBinary = (diff: string) => /^(?:Binary files .* differ|GIT binary patch)$/m.test(diff)

export async function loadFileDiff(host: EngineHost, path: string, place: FilePlace): Promise<FileDiff> {
  const { threadId, folder, base, ignoreWhitespace } = place
  const query = { path, base, ignore_whitespace: ignoreWhitespace || null, ...(await threadScope(host, threadId)) }
  const { body } = await ask(host, 'GET /v1/diff', { query, expectedWorkspace: folder })
  if (!body) return { kind: 'unavailable' }
  const patch = splitDiffByFile(body.diff).get(path) ?? body.diff
  const truncated = body.truncated === true
  if (parseUnifiedHunks(patch).length > 0) return { kind: 'patch', patch, truncated }
  if (body.untracked !== true) return { kind: 'empty', binary: isBinary(patch) }
  // Git has nothing to compare it with: all of it is new.
  const file = await readFile(host, path, place)
  if (!file) return { kind: 'unavailable' }
  if (file.text === null) return { kind: 'empty', binary: true }
  return { kind: 'patch', patch: newFileDiffDocument(file.text).hunks[0]!.patch, truncated: false }
}

/** `text` is null for what is none, or too long to show. */
async function readFile(host: EngineHost, path: string, { threadId, folder }: FilePlace) {
  const query = { path, ...(await threadScope(host, threadId)) }
  const { body } = await ask(host, 'GET /v1/workspace/files/read', { query, expectedWorkspace: folder })
  const isText = body && !body.truncated && body.encoding !== 'base64'
  return body && { text: isText ? body.content : null }
}

export const readReviewFileText = async (host: EngineHost, path: string, place: FilePlace): Promise<string | null> =>
  (await readFile(host, path, place))?.text ?? null
