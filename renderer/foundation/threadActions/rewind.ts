/** Going back to before a turn, together with what the agent has done to the files since. */
import type { FileRewindPreview } from '#core/engine/copies.ts'
import { read, record, words } from '#core/records/open.ts'
import { readCapabilities } from '#renderer/foundation/engine/capabilities.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { type Answer, isDone } from '#renderer/foundation/failure/failure.ts'
import { type NewThreadRef, newThreadOf } from './newThreads.ts'

/**
 * What a preview or a rewind comes to. `previewFileRewind` never answers 'done' and `rewindFiles`
 * never 'ready'; the last three kinds carry the same fields, so a caller can read `message` and
 * `code` from any of them.
 */
export type FileRewindOutcome =
  | { kind: 'ready'; preview: FileRewindPreview }
  | { kind: 'done'; forked: NewThreadRef; summary: string | null }
  /** Uncertain: it may have been done. */
  | { kind: 'refused' | 'uncertain'; message: string | null; code: string | null }
  | { kind: 'unavailable'; message: null; code: null }

const unavailable: FileRewindOutcome = { kind: 'unavailable', message: null, code: null }

const EngineError = record(() => ({ error: record(() => ({ code: words.optional(), message: words })) }))

/** Asked anew each time: an Engine that doesn't know of turns would take back another one. */
const supportsFileRewind = async (api: EngineHost): Promise<boolean> =>
  (await readCapabilities(api))?.thread_patch_undo_turn_id === true

/**
 * Takes the Engine's own words from the answer's body when it has the shape of `EngineError`.
 * Without an answer, or with a body of another shape, both are null.
 */
function failure(kind: 'refused' | 'uncertain', answer: Answer): FileRewindOutcome {
  const error = read(EngineError, answer?.body)?.error
  return { kind, message: error?.message ?? null, code: error?.code ?? null }
}

export async function previewFileRewind(api: EngineHost, id: string, turn: string): Promise<FileRewindOutcome> {
  if (!(await supportsFileRewind(api))) return unavailable
  const asked = { params: { id }, query: { turn_id: turn } }
  const told = await ask(api, 'GET /v1/threads/{id}/patch-undo', asked)
  const preview = told.kind === 'done' ? told.body : null
  // A preview counts only if its first turn is the one asked for: asked for 't', one that lists
  // ['u'] ends as 'refused'.
  return preview?.turn_ids[0] === turn ? { kind: 'ready', preview } : failure('refused', told.answer)
}

/** Without a preview the files stay as they are. */
export async function rewindFiles(
  api: EngineHost,
  id: string,
  turn: string,
  preview: FileRewindPreview | null,
  isStillWanted: () => boolean,
): Promise<FileRewindOutcome> {
  // `isStillWanted` is called after the capabilities are back, since the person may have changed
  // their mind during that wait. Past this line the request goes out.
  if (!(await supportsFileRewind(api)) || !isStillWanted()) return unavailable
  const params = { id }
  // The turns and paths of the preview go along as what is expected, so the request names just
  // what was shown.
  const told = preview
    ? await ask(api, 'POST /v1/threads/{id}/patch-undo', {
        params,
        body: { turn_id: turn, expected_turn_ids: preview.turn_ids, expected_paths: preview.paths },
      })
    : await ask(api, 'POST /v1/threads/{id}/undo', { params, body: { turn_id: turn } })
  const forked = newThreadOf(told)
  const files = preview && told.kind === 'done' ? told.body?.patch_result : null
  // With a preview, a new conversation alone isn't enough: the answer must hold a `patch_result`
  // too.
  if (forked && (files || !preview)) return { kind: 'done', forked, summary: files?.summary ?? null }
  const { answer } = told
  // A 409 is a plain no. No answer, a 500 or a yes that lacks what was expected leaves open
  // whether anything changed.
  return failure(!answer || answer.status >= 500 || isDone(answer) ? 'uncertain' : 'refused', answer)
}
