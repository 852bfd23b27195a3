/** Makes files and folders. What is there already stays as it is. */
import { threadScope } from '#renderer/foundation/engine/threadReads.ts'
import { ask } from '#renderer/foundation/failure/ask.ts'
import { codeOf } from '#renderer/foundation/failure/failure.ts'
import { workspaceFileWriteQuery } from '#renderer/foundation/workspace/files.ts'
import type { EditorPlace } from '#renderer/panes/editor/place.ts'

export type NewPath = { ok: true; path: string } | { ok: false; reason: 'empty' | 'invalid' }

/**
 * Joins what is typed to the folder: `docs` and ` a/b.md/ ` give `docs/a/b.md`. Slashes at the end
 * are dropped first, so a lone "/" counts as empty, not invalid.
 */
export function validateNewEntryPath(folder: string, text: string): NewPath {
  const typed = text.trim().replace(/\/+$/, '')
  if (!typed) return { ok: false, reason: 'empty' }
  const path = folder ? `${folder}/${typed}` : typed
  // Checks the folder's parts along with the typed ones. `a//b` fails for its empty part and
  // `.GIT` in any case, while `.gitignore` passes because the pattern must match a whole part.
  const isInvalid = /[\0\\]|^\//.test(typed) || path.split('/').some((part) => /^(?:|\.|\.\.|\.git)$/i.test(part))
  return isInvalid ? { ok: false, reason: 'invalid' } : { ok: true, path }
}

export type Created = 'created' | 'exists' | 'forbidden' | 'failed'

/**
 * Looks at the path first and writes only if that look gives null; any other result is the answer.
 * A 409 from the write also ends as `exists`.
 */
export async function createWorkspaceEntry(
  place: EditorPlace,
  path: string,
  kind: 'file' | 'folder',
): Promise<Created> {
  const { api, workspace } = place
  const query = workspaceFileWriteQuery(place)
  // Without a write query or a workspace, no request is sent at all.
  if (!query || !workspace) return 'forbidden'
  const before = await standingAt(place, path, kind)
  if (before !== null) return before
  // Only a file can be written, so an empty one keeps the folder.
  const body = { path: kind === 'file' ? path : `${path}/.gitkeep`, content: '', encoding: 'utf-8' } as const
  const told = await ask(api, 'PUT /v1/workspace/files', { query, body, expectedWorkspace: workspace })
  if (told.kind === 'done') return 'created'
  // No answer counts as status 0, which the table doesn't hold, so it becomes `failed`.
  return outcomes[told.answer?.status ?? 0] ?? 'failed'
}

const outcomes: Readonly<Record<number, Created>> = { 403: 'forbidden', 409: 'exists' }

/** Null when nothing stands there. Not every Engine looks itself before it writes an empty file over one with text. */
async function standingAt(
  { api, workspace, readThread }: EditorPlace,
  path: string,
  kind: 'file' | 'folder',
): Promise<Created | null> {
  const asked = {
    query: { path, limit: 1, ...(await threadScope(api, readThread)) },
    expectedWorkspace: workspace,
  }
  // Asks as the kind that is wanted. If the other kind stands there, the error code says so, and
  // that counts as `exists` too.
  const { kind: outcome, answer } = await (kind === 'file'
    ? ask(api, 'GET /v1/workspace/files/read', asked)
    : ask(api, 'GET /v1/workspace/files', asked))
  // Only a 404 proves the place free; every other failure stops the write.
  if (answer?.status === 404) return null
  const isOther = answer !== null && ['not_a_file', 'not_a_folder'].includes(codeOf(answer) ?? '')
  if (outcome === 'done' || isOther) return 'exists'
  // Of the table only `forbidden` is taken over here, so a 409 to this read becomes `failed`.
  return outcomes[answer?.status ?? 0] === 'forbidden' ? 'forbidden' : 'failed'
}
